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
    DailyRewardProgress progress = null!;
    bool isClaiming;

    /// <summary>The player's progress; null until the account has loaded.</summary>
    public static DailyRewardProgress? Progress
    {
        get
        {
            var store = TapDataStorage.Instance;
            if (store.GetOwn(Account.Class) is not { } account || !store.IsKnown<SignInRewards>()) return null;
            return new(account.As<Account>(), account.CreatedAt, store.GetOwn<SignInRewards>(),
                DateTimeUtil.GetBeiJingTime());
        }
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

    public override void Open()
    {
        if (Progress is { } progress) Show(progress);
    }

    /// <summary>
    /// Updates the rewards. The player may have claimed today's reward on another device, or a new day may have begun.
    /// </summary>
    protected override void OnDataChanged()
    {
        if (IsOpen) Open();
    }

    public void Show(DailyRewardProgress progress)
    {
        // Players get no rewards before they have completed the tutorial match.
        if (IsDestroyed || !NoviceGuidanceView.AllowsPopUps) return;
        this.progress = progress;
        (content.Visible, firstWeek.IsShown) = (!progress.IsFirstWeek, progress.IsFirstWeek);
        if (progress.IsFirstWeek) firstWeek.Show(progress);
        else for (int i = 0; i < signInItems.Length; i++) ShowDay(signInItems[i], progress, i);
        base.Open();
    }

    static void ShowDay(Widget tile, DailyRewardProgress progress, int day)
    {
        bool isClaimed = day < progress.ClaimedCount, isToday = day == progress.NextReward;
        tile.Find<Widget>("valueTxt").Text = Numbers.Format(progress.GetReward(day)!.Count);
        tile.Find("mask").Visible = isClaimed;
        tile.Find("done").Visible = isClaimed;
        tile.Find("tips").Visible = isToday;
        tile.Find<Widget>("face").Look = isToday ? "row_own" : "row";
    }

    /// <param name="rewardWidget">the widget of the reward</param>
    void Claim(Widget rewardWidget) => _ = PressHandler.Run(rewardWidget, async () =>
    {
        if (isClaiming || progress.NextReward is not { } day) return;
        isClaiming = true;
        try
        {
            var expectedReward = progress.GetReward(day);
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
            else Celebrate(rewardWidget, RewardInfo.Of(expectedReward!), RewardInfo.Of(reward));
        }
        finally { isClaiming = false; }
    });

    void Celebrate(Widget rewardWidget, RewardInfo expectedReward, RewardInfo reward)
    {
        if (reward is RewardHeroInfo heroOrSkin) GetOrCreate<ClaimRewardsView>(Scene).ShowNew(heroOrSkin);
        else
        {
            ShowToast(RewardTexts.GetMessage(expectedReward, reward));
            RewardFlight.Unwrap(Scene, reward, rewardWidget.Bounds.Middle);
        }
    }
}
