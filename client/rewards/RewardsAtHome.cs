namespace Velmora.Client.Rewards;

/// <summary>
/// Offers rewards on the home screen. The window for the daily reward opens by itself. Dots on the buttons show whether
/// the player can claim rewards for tasks and for the season.
/// </summary>
public sealed class RewardsAtHome(Node home) : Component
{
    const float UpdateInterval = .3f;

    /// <summary>When the player returns from these panels, the daily reward is offered again.</summary>
    static readonly string[] panelsBeforeOffer = ["modes", "ranked"];

    Node firstWeekRewardsBtn = null!, signInBtn = null!, taskRedDot = null!;
    BattlePass battlePass = null!;
    LevelUpCelebration levelUpCelebration = null!;
    float secondsSinceUpdate = UpdateInterval;
    bool isAccountLoaded, isDailyRewardDue, wasAway;

    /// <summary>The day on which the daily reward was last offered.</summary>
    string lastOfferDay = "";

    static UserManager Player => UserManager.Instance;
    static string Today => Beijing.FormatDay(DateTimeUtil.GetBeiJingTime());

    protected override void OnCreate()
    {
        firstWeekRewardsBtn = home.Find("firstWeekRewardsBtn");
        signInBtn = home.Find("signInBtn");
        taskRedDot = home.Find("taskRedDot");
        battlePass = new(home.Find("battlePass"));
        levelUpCelebration = new(home);
        lastOfferDay = Today;
        _ = Cloud.RunAndLogErrors(async () =>
        {
            isDailyRewardDue = await LoginManager.WaitForPlayer(this);
            isAccountLoaded = true;
        });
    }

    /// <summary>Whether no more windows will open by themselves.</summary>
    public bool HasOfferedAll => isAccountLoaded && !isDailyRewardDue && IsHomeUnobstructed;

    protected override void OnUpdate(float time)
    {
        secondsSinceUpdate += time;
        if (secondsSinceUpdate < UpdateInterval) return;
        secondsSinceUpdate = 0;
        Refresh();
        bool isAway = panelsBeforeOffer.Any(table => Panel.FindOrNull(Scene, table) is { IsOpen: true });
        isDailyRewardDue |= wasAway && !isAway;
        wasAway = isAway;
        if (Panel.IsAnyOpen(Scene)) return;
        if (lastOfferDay != Today)
        {
            lastOfferDay = Today;
            isDailyRewardDue = true;
        }
        if (!IsHomeUnobstructed) return;
        if (levelUpCelebration.Show())
        {
            secondsSinceUpdate = -LevelUpCelebration.Duration;          // nothing else opens during the celebration
            return;
        }
        if (!isDailyRewardDue || SignInView.Progress is not { } days) return;
        isDailyRewardDue = false;
        if (!days.IsClaimedToday) Panel.GetOrCreate<SignInView>(Scene).Show(days);
    }

    /// <summary>Whether the player sees the home screen, without a panel, a notice, the tutorial or a search.</summary>
    bool IsHomeUnobstructed =>
        !Panel.IsAnyOpen(Scene) && Scene.Root.GetComponent<NoticeView>() is not { Popup.IsShown: true }
            && NoviceGuidanceView.AllowsPopUps
        && MenuManager.Instance is not ({ IsAtHome: false } or { matchingRoomView.IsShown: true });

    void Refresh()
    {
        bool mayClaim = Player.userDataObjectId != "" && NoviceGuidanceView.AllowsPopUps,
            isFirstWeek = Player.Account.isfirstWeekRewards;
        (firstWeekRewardsBtn.Visible, signInBtn.Visible) = (mayClaim && isFirstWeek, mayClaim && !isFirstWeek);
        taskRedDot.Visible = Player.todaysChallenges?.challenges.Exists(static task => task.IsWaiting) == true;
        battlePass.UpdateUI();
    }
}
