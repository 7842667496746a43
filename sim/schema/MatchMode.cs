using static Velmora.Sim.Foes;
using static Velmora.Sim.Gains;
using static Velmora.Sim.Minds;

namespace Velmora.Sim;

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

/// <summary>All that is different from one mode to the next.</summary>
/// <param name="Seats">people in a room. With one the match begins at once, and takes the commands of practice</param>
/// <param name="HasTeamRoom">friends search together, and find back to each other</param>
/// <param name="Credit">what a player needs to get in</param>
public sealed record MatchMode(int TeamSize, int Seats, Foes Foes, bool HasTeamRoom, Minds Bots, Gains Gains, int Credit)
{
    static readonly MatchMode[] all = [.. Enum.GetValues<MatchModeType>().Select(Make)];

    public static MatchMode Of(MatchModeType mode) => all[(int)mode];

    /// <summary>The level of a match whose bots grow with the players' rank, a step for each metal; 0 where rank means nothing.</summary>
    /// <param name="rank">from 1 on, as its picture counts</param>
    public int LevelAt(int rank) => Bots != ByRank ? 0 : rank switch { < 4 => 1, < 7 => 2, < 11 => 3, < 15 => 4, < 20 => 5, _ => 6 };

#pragma warning disable CS8524        // numbers without a name are no modes; a mode without its line doesn't compile
    static MatchMode Make(MatchModeType mode) => mode switch
    {
        MatchModeType.Matching => new(3, 6, Strangers, HasTeamRoom: true, ByLevel, Open, Credit: 60),
        MatchModeType.Qualifying => new(3, 6, Strangers, HasTeamRoom: true, ByRank, Open | Tickets, Credit: 80),
        MatchModeType.LadderMatching => new(3, 6, Strangers, HasTeamRoom: false, Strong, Open | Stakes, Credit: 95),
        MatchModeType.AIMatching => new(3, 3, Foes.Bots, HasTeamRoom: false, ByLevel, Match | Trust, Credit: 0),
        MatchModeType.CreateRoom => new(3, 10, Guests, HasTeamRoom: false, ByLevel, Match, Credit: 0),
        MatchModeType.Solo => new(1, 5, Guests, HasTeamRoom: false, ByLevel, Match, Credit: 0),
        MatchModeType.Practice => new(1, 1, Foes.Bots, HasTeamRoom: false, Gentle, Nothing, Credit: 0),
        MatchModeType.NoviceGuidance => new(1, 1, Foes.Bots, HasTeamRoom: false, Gentle, Lesson, Credit: 0)
    };
#pragma warning restore CS8524
}
