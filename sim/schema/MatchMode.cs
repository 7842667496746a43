using static Velmora.Sim.Opponents;
using static Velmora.Sim.MatchRewards;
using static Velmora.Sim.BotSkill;

namespace Velmora.Sim;

/// <summary>
/// The match modes. Their numbers must not change, so add new modes at the end. Each mode needs a row in
/// <see cref="MatchMode"/>, too.
/// </summary>
public enum MatchModeType
{
    Matching, CreateRoom, Solo, Practice, Qualifying, AIMatching, LadderMatching, NoviceGuidance,
}

/// <summary>The kind of opponents in a match.</summary>
public enum Opponents
{
    /// <summary>Unknown players. All players must confirm the match, and their fair play is rated.</summary>
    Strangers,

    /// <summary>The other players in a custom room.</summary>
    RoomMembers,
    Bots
}

/// <summary>Strength of the bots.</summary>
public enum BotSkill
{
    Gentle,

    /// <summary>Depends on the number of matches that the player has played.</summary>
    ByExperience,

    /// <summary>Depends on the level of the match, which follows from the players' rank.</summary>
    ByRank,
    Strong
}

/// <summary>The rewards that players get for a match, and the statistics that it changes.</summary>
[Flags]
public enum MatchRewards
{
    Nothing = 0,

    /// <summary>Coins, experience, progress of the player's level, and a row in the match history.</summary>
    Match = 1,

    /// <summary>Credit for fair play.</summary>
    Credit = 2,

    /// <summary>For matches against strangers: Match, Credit, progress of daily tasks, and keys for chests.</summary>
    AgainstStrangers = Match | Credit | 4,

    /// <summary>Tickets and rank stars.</summary>
    Tickets = 8,

    /// <summary>A share of the pot, and ladder points.</summary>
    Pot = 16,

    /// <summary>The reward for the tutorial. Players get it only once.</summary>
    Tutorial = 32
}

/// <summary>Minimum credit for a mode. Players earn credit by fair play.</summary>
/// <param name="Credit">minimum credit</param>
/// <param name="Refusal">text for players with less credit</param>
/// <param name="Name">name of the mode in texts about fair play</param>
public sealed record CreditRequirement(int Credit, string Refusal, string Name);

/// <summary>The properties of a match mode.</summary>
/// <param name="Name">name that players see in their match history</param>
/// <param name="TeamSize">
/// heroes per team; bots fill empty seats. Always three against <see cref="Opponents.Strangers"/>
/// </param>
/// <param name="CreditRequirement">null if the mode is open to everybody</param>
public sealed record MatchMode(string Name, int TeamSize, Opponents Opponents, BotSkill BotStrength,
    MatchRewards Rewards, CreditRequirement? CreditRequirement = null)
{
    /// <summary>
    /// Lanes on which minions and bots walk. Each lane gets tank minions in every second round, even if there is only
    /// one lane.
    /// </summary>
    public LaneType[] Lanes { get; init; } = [LaneType.Up, LaneType.Down];

    /// <summary>Whether friends can search for a match together, and return to their room after it.</summary>
    public bool HasTeamRoom { get; init; }

    /// <summary>Whether players can rise or fall in rank.</summary>
    public bool IsRanked => (Rewards & (Tickets | Pot)) != 0;

    /// <summary>The number of spectators in a room whose teams are full.</summary>
    public int SpectatorSeats { get; init; }

    /// <summary>
    /// Maximum number of players and spectators in a room. If it is 1, the match starts at once, and accepts the
    /// commands of practice mode.
    /// </summary>
    public int Seats => (Opponents == Opponents.Bots ? 1 : 2) * TeamSize + SpectatorSeats;

    static readonly MatchMode[] allModes = [.. Enum.GetValues<MatchModeType>().Select(Create)];

    public static MatchMode Of(MatchModeType mode) => allModes[(int)mode];

    public bool AcceptsCredit(int credit) => credit >= (CreditRequirement?.Credit ?? 0);

    /// <summary>
    /// Returns the level of a match for the players' rank. Several successive ranks have the same level. Returns 0 if
    /// the strength of the mode's bots doesn't depend on the rank.
    /// </summary>
    /// <param name="rank">from 1</param>
    public int LevelAt(int rank)
    {
        if (BotStrength != ByRank) return 0;
        return rank switch { < 4 => 1, < 7 => 2, < 11 => 3, < 15 => 4, < 20 => 5, _ => 6 };
    }

#pragma warning disable CS8524   // undefined modes never occur, and a mode without a row must not compile
    static MatchMode Create(MatchModeType mode) => mode switch
    {
        MatchModeType.Matching => new("快速匹配", 3, Strangers, ByExperience, AgainstStrangers,
            new(60, "信誉分小于{quickCredit}分，无法进行匹配", "匹配模式")) { HasTeamRoom = true },
        MatchModeType.Qualifying => new("排位赛", 3, Strangers, ByRank, AgainstStrangers | Tickets,
            new(80, "信誉分小于{rankedCredit}分，无法进行排位赛", "排位赛")) { HasTeamRoom = true },
        MatchModeType.LadderMatching => new("天梯赛", 3, Strangers, Strong, AgainstStrangers | Pot,
            new(95, "信誉分小于{ladderCredit}分，无法进行天梯赛", "天梯模式")),
        MatchModeType.AIMatching => new("人机匹配", 3, Opponents.Bots, ByExperience, Match | Credit),
        MatchModeType.CreateRoom => new("创建房间", 3, RoomMembers, ByExperience, Match) { SpectatorSeats = 4 },
        MatchModeType.Solo => new("单挑比赛", 1, RoomMembers, ByExperience, Match) { SpectatorSeats = 3 },
        MatchModeType.Practice => new("训练营", 1, Opponents.Bots, Gentle, Nothing),
        MatchModeType.NoviceGuidance => new("新手教学", 1, Opponents.Bots, Gentle, Tutorial)
    };
#pragma warning restore CS8524
}
