namespace Velmora.Client.Rewards;

/// <summary>Seven days, seven pawprints: today's glows, and a tap takes it. In an account's first week there are cats and clothes here.</summary>
public sealed class SignInView()
    : Panel("signin", "content", opens: static sounds => sounds.PlayActivityEntranceSound(), closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Node content = null!;
    [Id] readonly Widget[] signInItems = null!;
    FirstWeekRewardsView firstWeek = null!;
    SignInDays days = null!;
    bool isClaiming;

    /// <summary>Null: nobody knows.</summary>
    /// <param name="isFresh">asks the server, as another device may have been quicker</param>
    public static async Task<SignInDays?> Read(bool isFresh)
    {
        var account = await TapDataStorage.Instance.GetUserData(userId: isFresh ? null : UserManager.Instance.ObjectId);
        var rewards = await Cloud.OrNone(TapDataStorage.Instance.GetSignInData);
        return account == null || rewards == null ? null : new(account.As<Account>(), account.CreatedAt, rewards, DateTimeUtil.GetBeiJingTime());
    }

    protected override void OnCreate()
    {
        firstWeek = new(Widgets.Find("firstWeekRewardsView"), Close, Claim);
        for (int i = 0; i < signInItems.Length; i++)
        {
            var tile = signInItems[i];
            tile.Find<Widget>("face").Clicked += () => { if (tile.Find("tips").Visible) Claim(tile); };
        }
    }

    public override void Open() => _ = Cloud.Alone(async () =>
    {
        if (await Read(isFresh: false) is { } days) Show(days);
    });

    /// <summary>Another device may have taken today's, or the next day has begun.</summary>
    protected override void OnNews() => _ = Cloud.Alone(async () =>
    {
        if (await Read(isFresh: false) is { } days && IsOpen) Show(days);
    });

    public void Show(SignInDays days)
    {
        // Whoever has to learn to play first gets no presents.
        if (IsDestroyed || !NoviceGuidanceView.LeavesHimAlone) return;
        this.days = days;
        (content.Visible, firstWeek.IsShown) = (!days.IsFirstWeek, days.IsFirstWeek);
        if (days.IsFirstWeek) firstWeek.Show(days);
        else for (int i = 0; i < signInItems.Length; i++) ShowDay(signInItems[i], days, i);
        base.Open();
    }

    static void ShowDay(Widget tile, SignInDays days, int day)
    {
        bool isClaimed = day < days.Claimed, isToday = day == days.Next;
        tile.Find<Widget>("valueTxt").Text = Numbers.Of(days.GiftOf(day)!.Count);
        (tile.Find("mask").Visible, tile.Find("done").Visible, tile.Find("tips").Visible) = (isClaimed, isClaimed, isToday);
        tile.Find<Widget>("face").Look = isToday ? "row_own" : "row";
    }

    /// <param name="from">where the present lies</param>
    void Claim(Widget from) => _ = Press.Run(from, async () =>
    {
        if (isClaiming || days.Next is not { } day) return;
        isClaiming = true;
        try
        {
            var wanted = days.GiftOf(day);
            var (outcome, got) = await Waiting.For(Node, TapDataStorage.Instance.Do(new ClaimDay(day)));
            if (IsDestroyed) return;
            if (outcome is not (Outcome.Done or Outcome.Already))
            {
                Say(outcome.Why(Wanted.Reward));
                return;
            }
            Widgets.Visible = false;
            if (got == null) Say("已领取");
            else Celebrate(from, RewardInfo.Of(wanted!), RewardInfo.Of(got));
        }
        finally { isClaiming = false; }
    });

    void Celebrate(Widget from, RewardInfo wanted, RewardInfo got)
    {
        if (got is RewardHeroInfo look) Of<ClaimRewardsView>(Scene).ShowNew(look);
        else
        {
            Say(Present.Says(wanted, got));
            Flight.Unwrap(Scene, got, from.Place.Middle);
        }
    }
}
