using Velmora.Engine;
using Velmora.Running;

namespace Velmora.Rules;

/// <summary>A daily task. The names of the fields can't change, because tasks are stored with them.</summary>
public sealed class DailyChallenge
{
    /// <summary>Key of the task's text.</summary>
    public string name = "";

    /// <summary>The task's ID in players' data; unique.</summary>
    public string challengeId = "";

    /// <summary>
    /// What the task counts: a field of a hero's <c>Score</c>, or an action of <see cref="MatchTasks"/>.
    /// </summary>
    public string actionId = "";

    /// <summary>Can be more than <see cref="maxProgress"/>.</summary>
    [State] public float progress;

    /// <summary>The progress at which the task is completed.</summary>
    public float maxProgress;
    [State] public bool completed, skipped;
    [State] public long startDate;

    /// <summary>The reward: "coin" or "voucher".</summary>
    public string rewardId = "";

    /// <summary>Number of coins or vouchers.</summary>
    public int rewardAmount;
    [State] public bool rewardReceived;

    /// <summary>Whether the player can claim the reward.</summary>
    public bool IsWaiting => completed && !rewardReceived;

    public void Copy(DailyChallenge other)
    {
        name = other.name;
        challengeId = other.challengeId;
        actionId = other.actionId;
        progress = other.progress;
        maxProgress = other.maxProgress;
        completed = other.completed;
        skipped = other.skipped;
        startDate = other.startDate;
        rewardId = other.rewardId;
        rewardAmount = other.rewardAmount;
        rewardReceived = other.rewardReceived;
    }
}

/// <summary>The tasks of one day. The name is given: daily challenges.</summary>
public sealed class DC
{
    /// <summary>The day, such as "2027/01/31".</summary>
    public string day = "";
    public List<DailyChallenge> challenges = [];

    public void Copy(IEnumerable<DailyChallenge> others)
    {
        foreach (var task in others)
        {
            challenges.Add(new());
            challenges[^1].Copy(task);
        }
    }
}

/// <summary>A task that was searched for, and its position in today's list.</summary>
[PartnerApi]
public readonly record struct TempChallenge(int index, DailyChallenge challenge);

/// <summary>Actions of players that daily tasks count.</summary>
public static class TaskConstants
{
    public const string
        DAILY_WINNER_MVP_1 = "winnerMvp1", DAILY_START_MATCH_3 = "startMatch3", DAILY_WIN_MATCH_2 = "winMatch2",
        DAILY_KILL_ASSIST_30 = "killAssist30", DAILY_TEAM_MATCH_1 = "teamMatch1", DAILY_MONTHLY_CARD = "monthlyCard",
        DAILY_TEAM_TOWERS = "teamTowers";

    /// <summary>ID of the task that a monthly card completes automatically.</summary>
    public const string MonthlyCard = "monthly_card";

    /// <summary>ID of the task that replaces it in editions without a shop.</summary>
    public const string NoCard = "no_card";
}
