using static Velmora.Sim.Foes;
using static Velmora.Sim.Gains;
using static Velmora.Sim.Minds;

namespace Velmora.Sim;

/// <summary>Their order is agreed on: a new one goes to the end, and has a row in <see cref="MatchMode"/>.</summary>
public enum MatchModeType
{
    Matching, CreateRoom, Solo, Practice, Qualifying, AIMatching, LadderMatching, NoviceGuidance,
}

/// <summary>Against whom a match is played.</summary>
public enum Foes
{
    /// <summary>All confirm, who idles is warned, and conduct is judged.</summary>
    Strangers,

    /// <summary>Whom somebody has let in; one waits for people, also as a newcomer.</summary>
    Guests,
    Bots
}

/// <summary>How well bots play.</summary>
public enum Minds
{
    Gentle,

    /// <summary>The match's level says it.</summary>
    ByLevel,

    /// <summary>So it does here, and it grows with the rank of who plays.</summary>
    ByRank,
    Strong
}

/// <summary>What a match gives, and what it counts for.</summary>
[Flags]
public enum Gains
{
    Nothing = 0,

    /// <summary>Coins, experience, one more for his level, a line in his history.</summary>
    Match = 1,

    /// <summary>Credit, for who plays properly.</summary>
    Trust = 2,

    /// <summary>Tasks and keys, for matches against strangers.</summary>
    Open = Match | Trust | 4,

    /// <summary>Tickets and the stars of his rank.</summary>
    Tickets = 8,

    /// <summary>The pot and the ladder's points.</summary>
    Stakes = 16,

    /// <summary>A present of its own, once.</summary>
    Lesson = 32
}

/// <summary>Who plays fairly has credit; who hasn't is kept away from others.</summary>
/// <param name="Credit">what a player needs to get in</param>
/// <param name="Refusal">what he hears without it</param>
/// <param name="Name">the mode's name where conduct is judged</param>
public sealed record CreditGate(int Credit, string Refusal, string Name);

/// <summary>All that is different from one mode to the next.</summary>
/// <param name="Name">as players read it in their history</param>
/// <param name="TeamSize">bots take the places that people leave free. Against <see cref="Foes.Strangers"/> it is three</param>
/// <param name="Gate">null: anybody may play</param>
public sealed record MatchMode(string Name, int TeamSize, Foes Foes, Minds Bots, Gains Gains, CreditGate? Gate = null)
{
    /// <summary>Where mice run, and bots walk with them. Each lane has its tanks in every second round, also one that is alone.</summary>
    public LaneType[] Lanes { get; init; } = [LaneType.Up, LaneType.Down];

    /// <summary>Friends search together, and find back to each other.</summary>
    public bool HasTeamRoom { get; init; }

    /// <summary>Who wins climbs, and others fall.</summary>
    public bool IsForRank => (Gains & (Tickets | Stakes)) != 0;

    /// <summary>How many more than the players find a place in a room, to watch. Its page shows up to four.</summary>
    public int Watchers { get; init; }

    /// <summary>People in a room. Where it is one, the match begins at once, and takes the commands of practice.</summary>
    public int Seats => (Foes == Foes.Bots ? 1 : 2) * TeamSize + Watchers;

    static readonly MatchMode[] all = [.. Enum.GetValues<MatchModeType>().Select(Make)];

    public static MatchMode Of(MatchModeType mode) => all[(int)mode];

    public bool Admits(int credit) => credit >= (Gate?.Credit ?? 0);

    /// <summary>The level of a match whose bots grow with the players' rank, a step for each metal; 0 where rank means nothing.</summary>
    /// <param name="rank">from 1 on, as its picture counts</param>
    public int LevelAt(int rank) => Bots != ByRank ? 0 : rank switch { < 4 => 1, < 7 => 2, < 11 => 3, < 15 => 4, < 20 => 5, _ => 6 };

#pragma warning disable CS8524        // numbers without a name are no modes; a mode without its line doesn't compile
    static MatchMode Make(MatchModeType mode) => mode switch
    {
        MatchModeType.Matching => new("快速匹配", 3, Strangers, ByLevel, Open, new(60, "信誉分小于{quickCredit}分，无法进行匹配", "匹配模式")) { HasTeamRoom = true },
        MatchModeType.Qualifying => new("排位赛", 3, Strangers, ByRank, Open | Tickets, new(80, "信誉分小于{rankedCredit}分，无法进行排位赛", "排位赛")) { HasTeamRoom = true },
        MatchModeType.LadderMatching => new("天梯赛", 3, Strangers, Strong, Open | Stakes, new(95, "信誉分小于{ladderCredit}分，无法进行天梯赛", "天梯模式")),
        MatchModeType.AIMatching => new("人机匹配", 3, Foes.Bots, ByLevel, Match | Trust),
        MatchModeType.CreateRoom => new("创建房间", 3, Guests, ByLevel, Match) { Watchers = 4 },
        MatchModeType.Solo => new("单挑比赛", 1, Guests, ByLevel, Match) { Watchers = 3 },
        MatchModeType.Practice => new("训练营", 1, Foes.Bots, Gentle, Nothing),
        MatchModeType.NoviceGuidance => new("新手教学", 1, Foes.Bots, Gentle, Lesson)
    };
#pragma warning restore CS8524
}
