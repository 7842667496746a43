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

    /// <summary>Null before the player has come in.</summary>
    public static SignInDays? Days => TapDataStorage.Instance is var store && store.Own(Account.Class) is { } account && store.IsKnown<SignInRewards>()
        ? new(account.As<Account>(), account.CreatedAt, store.Own<SignInRewards>(), DateTimeUtil.GetBeiJingTime()) : null;

    protected override void OnCreate()
    {
        firstWeek = new(Widgets.Find("firstWeekRewardsView"), Close, Claim);
        for (int i = 0; i < signInItems.Length; i++)
        {
            var tile = signInItems[i];
            tile.Find<Widget>("face").Clicked += () => { if (tile.Find("tips").Visible) Claim(tile); };
        }
    }

    public override void Open()
    {
        if (Days is { } days) Show(days);
    }

    /// <summary>Another device may have claimed today's present, or the next day has begun.</summary>
    protected override void OnNews()
    {
        if (IsOpen) Open();
    }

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
