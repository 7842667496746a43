namespace Velmora.Client.Rewards;

/// <summary>What waits at home: today's present by itself, and dots for tasks and the season that are always true.</summary>
public sealed class RewardsAtHome(Node home) : Component
{
    const float Pause = .3f;

    /// <summary>Who comes back from these is asked again.</summary>
    static readonly string[] before = ["modes", "ranked"];

    Node firstWeekRewardsBtn = null!, signInBtn = null!, taskRedDot = null!;
    BattlePass battlePass = null!;
    float passed = Pause;
    bool isDue, wasAway;
    DateTime today;

    static UserManager Player => UserManager.Instance;

    protected override void OnCreate()
    {
        (firstWeekRewardsBtn, signInBtn, taskRedDot) = (home.Find("firstWeekRewardsBtn"), home.Find("signInBtn"), home.Find("taskRedDot"));
        battlePass = new(home.Find("battlePass"));
        today = DateTimeUtil.GetBeiJingTime().Date;
        _ = Cloud.Alone(async () => isDue = await LoginManager.Record);
    }

    protected override void OnUpdate(float time)
    {
        if ((passed += time) < Pause) return;
        passed = 0;
        Refresh();
        bool isAway = before.Any(table => Panel.In(Scene, table) is { IsOpen: true });
        isDue |= wasAway && !isAway;
        wasAway = isAway;
        if (Panel.IsAnyOpen(Scene)) return;
        if (today != DateTimeUtil.GetBeiJingTime().Date) BeginDay();
        if (!isDue || !IsFree) return;
        isDue = false;
        _ = Cloud.Alone(Offer);
    }

    /// <summary>Midnight passes at home, too.</summary>
    void BeginDay()
    {
        (today, isDue) = (DateTimeUtil.GetBeiJingTime().Date, true);
        _ = Cloud.Alone(async () =>
        {
            if (await TapDataStorage.Instance.ComeIn() && !IsDestroyed) home.Component<Lobby.Player>()?.UpdateMonthlyCard(Player.monthlyCardEndTime);
        });
    }

    /// <summary>At home, with nothing else to do.</summary>
    bool IsFree => !Panel.IsAnyOpen(Scene) && Player.isCompletedNoviceGuidance
        && MenuManager.Instance is not ({ IsAtHome: false } or { matchingRoomView.IsShown: true });

    /// <summary>Shows today's present, unless he has it already. Who has begun something else before the answer came is asked after it.</summary>
    async Task Offer()
    {
        if (await SignInView.Read(isFresh: true) is not { IsClaimedToday: false } days || IsDestroyed) return;
        if (IsFree) Panel.Of<SignInView>(Scene).Show(days);
        else isDue = true;
    }

    void Refresh()
    {
        bool isKnown = Player.userDataObjectId != "" && Player.isCompletedNoviceGuidance, isFirstWeek = Player.Account.isfirstWeekRewards;
        (firstWeekRewardsBtn.Visible, signInBtn.Visible) = (isKnown && isFirstWeek, isKnown && !isFirstWeek);
        taskRedDot.Visible = Player.todaysChallenges?.challenges.Exists(static task => task.IsWaiting) == true;
        battlePass.UpdateUI();
    }
}
