namespace Velmora.Client.Rewards;

/// <summary>
/// The rewards on the home screen. The daily reward opens by itself, and dots show what can be claimed from tasks and
/// the season.
/// </summary>
public sealed class RewardsAtHome(Node home) : Component
{
    const float UpdateInterval = .3f;

    /// <summary>When the player returns from these panels, the daily reward is offered again.</summary>
    static readonly string[] remindingPanels = ["modes", "ranked"];

    Node firstWeekRewardsBtn = null!, signInBtn = null!, taskRedDot = null!;
    BattlePass battlePass = null!;
    LevelUpCelebration newLevel = null!;
    float passed = UpdateInterval;
    bool isKnown, isDue, wasAway;

    /// <summary>The day for which the reward was offered.</summary>
    string day = "";

    static UserManager CurrentUser => UserManager.Instance;
    static string Today => Beijing.FormatDay(DateTimeUtil.GetBeiJingTime());

    protected override void OnCreate()
    {
        firstWeekRewardsBtn = home.Find("firstWeekRewardsBtn");
        signInBtn = home.Find("signInBtn");
        taskRedDot = home.Find("taskRedDot");
        (battlePass, newLevel) = (new(home.Find("battlePass")), new(home));
        day = Today;
        _ = Cloud.RunAndLogErrors(async () =>
        {
            isDue = await LoginManager.WaitForPlayer(this);
            isKnown = true;
        });
    }

    /// <summary>Whether no more windows will open by themselves.</summary>
    public bool IsDone => isKnown && !isDue && IsFree;

    protected override void OnUpdate(float time)
    {
        passed += time;
        if (passed < UpdateInterval) return;
        passed = 0;
        Refresh();
        bool isAway = remindingPanels.Any(table => Panel.FindOrNull(Scene, table) is { IsOpen: true });
        isDue |= wasAway && !isAway;
        wasAway = isAway;
        if (Panel.IsAnyOpen(Scene)) return;
        if (day != Today) (day, isDue) = (Today, true);
        if (!IsFree) return;
        if (newLevel.Show())
        {
            passed = -LevelUpCelebration.Lasts;                           // nothing else opens during the celebration
            return;
        }
        if (!isDue || SignInView.Days is not { } days) return;
        isDue = false;
        if (!days.IsClaimedToday) Panel.GetOrCreate<SignInView>(Scene).Show(days);
    }

    /// <summary>Whether the player is at home, with nothing else to do or to read.</summary>
    bool IsFree =>
        !Panel.IsAnyOpen(Scene) && Scene.Root.GetComponent<NoticeView>() is not { Popup.IsShown: true }
            && NoviceGuidanceView.AllowsPopUps
        && MenuManager.Instance is not ({ IsAtHome: false } or { matchingRoomView.IsShown: true });

    void Refresh()
    {
        bool mayHave = CurrentUser.userDataObjectId != "" && NoviceGuidanceView.AllowsPopUps,
            isFirstWeek = CurrentUser.Account.isfirstWeekRewards;
        (firstWeekRewardsBtn.Visible, signInBtn.Visible) = (mayHave && isFirstWeek, mayHave && !isFirstWeek);
        taskRedDot.Visible = CurrentUser.todaysChallenges?.challenges.Exists(static task => task.IsWaiting) == true;
        battlePass.UpdateUI();
    }
}
