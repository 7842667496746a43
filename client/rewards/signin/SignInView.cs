namespace Velmora.Client.Rewards;

/// <summary>
/// The window with the daily rewards, in rounds of seven days. A tap claims today's reward. In the first week of an
/// account, some rewards are heroes and skins.
/// </summary>
public sealed class SignInView()
    : Panel("signin", "content", opens: static sounds => sounds.PlayActivityEntranceSound(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Node content = null!;
    [Id] readonly Widget[] signInItems = null!;
    FirstWeekRewardsView firstWeek = null!;
    SignInProgress days = null!;
    bool isClaiming;

    /// <summary>The player's progress; null until the account has loaded.</summary>
    public static SignInProgress? Days =>
        TapDataStorage.Instance is var store && store.GetOwn(Account.Class) is { } account
            && store.IsKnown<SignInRewards>()
        ? new(account.As<Account>(), account.CreatedAt, store.GetOwn<SignInRewards>(), DateTimeUtil.GetBeiJingTime())
        : null;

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

    /// <summary>
    /// Updates the rewards. The player may have claimed today's reward on another device, or a new day may have begun.
    /// </summary>
    protected override void OnDataChanged()
    {
        if (IsOpen) Open();
    }

    public void Show(SignInProgress days)
    {
        // Players get no rewards before they have completed the tutorial match.
        if (IsDestroyed || !NoviceGuidanceView.AllowsPopUps) return;
        this.days = days;
        (content.Visible, firstWeek.IsShown) = (!days.IsFirstWeek, days.IsFirstWeek);
        if (days.IsFirstWeek) firstWeek.Show(days);
        else for (int i = 0; i < signInItems.Length; i++) ShowDay(signInItems[i], days, i);
        base.Open();
    }

    static void ShowDay(Widget tile, SignInProgress days, int day)
    {
        bool isClaimed = day < days.ClaimedCount, isToday = day == days.NextReward;
        tile.Find<Widget>("valueTxt").Text = Numbers.Format(days.GetReward(day)!.Count);
        tile.Find("mask").Visible = isClaimed;
        tile.Find("done").Visible = isClaimed;
        tile.Find("tips").Visible = isToday;
        tile.Find<Widget>("face").Look = isToday ? "row_own" : "row";
    }

    /// <param name="rewardWidget">the widget of the reward</param>
    void Claim(Widget rewardWidget) => _ = PressHandler.Run(rewardWidget, async () =>
    {
        if (isClaiming || days.NextReward is not { } day) return;
        isClaiming = true;
        try
        {
            var expected = days.GetReward(day);
            var (outcome, reward) =
                await LoadingOverlay.ShowWhile(Node, TapDataStorage.Instance.Execute(new ClaimSignInReward(day)));
            if (IsDestroyed) return;
            if (outcome is not (Outcome.Done or Outcome.AlreadyDone))
            {
                ShowToast(outcome.GetFailureText(FailureTexts.Reward));
                return;
            }
            Widgets.Visible = false;
            if (reward == null) ShowToast("已领取");
            else Celebrate(rewardWidget, RewardInfo.Of(expected!), RewardInfo.Of(reward));
        }
        finally { isClaiming = false; }
    });

    void Celebrate(Widget rewardWidget, RewardInfo expected, RewardInfo reward)
    {
        if (reward is RewardHeroInfo look) GetOrCreate<ClaimRewardsView>(Scene).ShowNew(look);
        else
        {
            ShowToast(RewardTexts.GetMessage(expected, reward));
            RewardFlight.Unwrap(Scene, reward, rewardWidget.Bounds.Middle);
        }
    }
}
