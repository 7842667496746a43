namespace Velmora.Client.Rewards;

/// <summary>What waits at home: today's present by itself, and dots for tasks and the season that are always true.</summary>
public sealed class RewardsAtHome(Node home) : Component
{
    const float Pause = .3f;

    /// <summary>Who comes back from these is asked again.</summary>
    static readonly string[] before = ["modes", "ranked"];

    Node firstWeekRewardsBtn = null!, signInBtn = null!, taskRedDot = null!;
    BattlePass battlePass = null!;
    NewLevel newLevel = null!;
    float passed = Pause;
    bool isKnown, isDue, isAsking, wasAway;

    /// <summary>For which the present was due.</summary>
    string day = "";

    /// <summary>Nobody has answered whether he has it. After that many turns of the <see cref="Almanac"/> somebody may.</summary>
    int? unanswered;

    static UserManager Player => UserManager.Instance;
    static string Today => Beijing.Day(DateTimeUtil.GetBeiJingTime());

    protected override void OnCreate()
    {
        (firstWeekRewardsBtn, signInBtn, taskRedDot) = (home.Find("firstWeekRewardsBtn"), home.Find("signInBtn"), home.Find("taskRedDot"));
        (battlePass, newLevel) = (new(home.Find("battlePass")), new(home));
        day = Today;
        _ = Cloud.Alone(async () => (isDue, isKnown) = (await LoginManager.KnownTo(this), true));
    }

    /// <summary>Nothing comes up by itself any more.</summary>
    public bool IsThrough => isKnown && !isDue && !isAsking && IsFree;

    protected override void OnUpdate(float time)
    {
        if ((passed += time) < Pause) return;
        passed = 0;
        Refresh();
        bool isAway = before.Any(table => Panel.In(Scene, table) is { IsOpen: true });
        isDue |= wasAway && !isAway;
        wasAway = isAway;
        if (Panel.IsAnyOpen(Scene)) return;
        if (day != Today || unanswered < Almanac.Instance.Turns) (day, unanswered, isDue) = (Today, null, true);
        if (!IsFree) return;
        if (newLevel.Show())
        {
            passed = -NewLevel.Lasts;                           // nothing comes up before it
            return;
        }
        if (!isDue) return;
        isDue = false;
        _ = Cloud.Alone(Offer);
    }

    /// <summary>At home, with nothing else to do or to read.</summary>
    bool IsFree => !Panel.IsAnyOpen(Scene) && Scene.Root.Component<NoticeView>() is not { Popup.IsShown: true } && NoviceGuidanceView.LeavesHimAlone
        && MenuManager.Instance is not ({ IsAtHome: false } or { matchingRoomView.IsShown: true });

    /// <summary>Shows today's present, unless he has it already. Who has begun something else before the answer came is asked after it.</summary>
    async Task Offer()
    {
        int turns = Almanac.Instance.Turns;
        isAsking = true;
        try
        {
            var days = await SignInView.Read(isFresh: true);
            if (IsDestroyed || days is { IsClaimedToday: true }) return;
            if (days == null) unanswered = turns;
            else if (IsFree) Panel.Of<SignInView>(Scene).Show(days);
            else isDue = true;
        }
        finally { isAsking = false; }
    }

    void Refresh()
    {
        bool mayHave = Player.userDataObjectId != "" && NoviceGuidanceView.LeavesHimAlone, isFirstWeek = Player.Account.isfirstWeekRewards;
        (firstWeekRewardsBtn.Visible, signInBtn.Visible) = (mayHave && isFirstWeek, mayHave && !isFirstWeek);
        taskRedDot.Visible = Player.todaysChallenges?.challenges.Exists(static task => task.IsWaiting) == true;
        battlePass.UpdateUI();
    }
}
