namespace Velmora.Client.Rewards;

/// <summary>
/// The daily sign-in rewards, in rounds of seven days. A tap claims today's. In the first week of an account there are heroes and skins among them.
/// </summary>
public sealed class SignInView()
    : Panel("signin", "content", opens: static sounds => sounds.PlayActivityEntranceSound(), closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Node content = null!;
    [Id] readonly Widget[] signInItems = null!;
    FirstWeekRewardsView firstWeek = null!;
    SignInDays days = null!;
    bool isClaiming;

    /// <summary>Returns null if the server doesn't answer.</summary>
    /// <param name="isFresh">whether to ask the server, because the reward may have been claimed on another device</param>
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

    /// <summary>Today's reward may have been claimed on another device, or the next day may have begun.</summary>
    protected override void OnNews() => _ = Cloud.Alone(async () =>
    {
        if (await Read(isFresh: false) is { } days && IsOpen) Show(days);
    });

    public void Show(SignInDays days)
    {
        // Players get no rewards before they have completed the tutorial match.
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

    /// <param name="from">the widget of the reward</param>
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
