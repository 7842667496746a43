using Velmora.Engine;
using Velmora.Running;

namespace Velmora.Rules;

/// <summary>A daily task; this device's file keeps it by these names.</summary>
public sealed class DailyChallenge
{
    /// <summary>A term of the texts.</summary>
    public string name = "";

    /// <summary>By which players keep it; no two tasks share one.</summary>
    public string challengeId = "";

    /// <summary>What has to happen: what a match counts, or an action of <see cref="MatchTasks"/>.</summary>
    public string actionId = "";

    /// <summary>May pass its aim.</summary>
    [State] public float progress;

    /// <summary>How often it has to happen.</summary>
    public float maxProgress;
    [State] public bool completed, skipped;
    [State] public long startDate;

    /// <summary>"coin" or "voucher".</summary>
    public string rewardId = "";

    /// <summary>How many of them it brings.</summary>
    public int rewardAmount;
    [State] public bool rewardReceived;

    public bool IsWaiting => completed && !rewardReceived;

    public void Copy(DailyChallenge other)
    {
        (name, challengeId, actionId) = (other.name, other.challengeId, other.actionId);
        (progress, maxProgress) = (other.progress, other.maxProgress);
        (completed, skipped, startDate) = (other.completed, other.skipped, other.startDate);
        (rewardId, rewardAmount, rewardReceived) = (other.rewardId, other.rewardAmount, other.rewardReceived);
    }
}

/// <summary>The tasks of a day.</summary>
public sealed class DC
{
    /// <summary>As in "2027/01/31".</summary>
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

/// <summary>A task that was looked for, and its place among today's.</summary>
[ForPartners]
public readonly record struct TempChallenge(int index, DailyChallenge challenge);

/// <summary>What players do that tasks wait for.</summary>
public static class TaskConstants
{
    public const string
        DAILY_WINNER_MVP_1 = "winnerMvp1", DAILY_START_MATCH_3 = "startMatch3", DAILY_WIN_MATCH_2 = "winMatch2",
        DAILY_KILL_ASSIST_30 = "killAssist30", DAILY_TEAM_MATCH_1 = "teamMatch1", DAILY_MONTHLY_CARD = "monthlyCard",
        DAILY_TEAM_TOWERS = "teamTowers";

    /// <summary>The task that a monthly card does by itself.</summary>
    public const string MonthlyCard = "monthly_card", NoCard = "no_card";
}
