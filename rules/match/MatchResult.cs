using System.Text.Json.Serialization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>How a match ended: all that its players get and lose follows from this.</summary>
/// <param name="Match">its id</param>
/// <param name="Winner">the team</param>
/// <param name="Kills">of both teams</param>
/// <param name="Seats">of the people in it; bots have none</param>
public sealed record MatchResult(string Match, MatchModeType Mode, Fp GameTime, int Winner, int[] Kills, HeroResult[] Heroes, Seat[] Seats) : IRow
{
    public static string Class => "_Result";

    /// <summary>That each team has felled.</summary>
    public int[] Towers { get; init; } = [0, 0];

    /// <summary>Both teams were full: otherwise it was no match, and pays nothing.</summary>
    [JsonIgnore] public bool IsFull => Heroes.Length == 2 * MatchMode.Of(Mode).TeamSize;

    public Seat? SeatOf(string player) => Array.Find(Seats, seat => seat.Player == player);

    /// <summary>As this player sees it. What was paid counts in the pot, and not what somebody's ticks say.</summary>
    public MatchScores ScoresOf(string player) =>
        new(Heroes.Select(hero => hero with { Raise = SeatOf(hero.UserId)?.Raised ?? 0 }), Winner, Array.Find(Heroes, hero => hero.UserId == player)?.Hero
            ?? default) { GameTime = GameTime, Kills = Kills, Towers = Towers, Mode = Mode, TeamSize = MatchMode.Of(Mode).TeamSize };

    /// <summary>Bots had their hands, and it was nobody's fault.</summary>
    public MatchResult WithoutIdling() => this with { Heroes = [.. Heroes.Select(static hero => hero with { Did = hero.Did with { HangUpTime = 0 } })] };

    public static MatchResult Of(Frame frame, string match, int winner, Seat[] seats)
    {
        var scores = MatchScores.Of(frame, winner);
        var roles = frame.Assets.All<HeroInfo>().ToDictionary(static hero => hero.Player.Id, static hero => hero.Role);
        return new(match, scores.Mode, scores.GameTime, winner, scores.Kills,
            [.. scores.Heroes.Select(hero => hero with { Role = roles.GetValueOrDefault(hero.Info) })], seats) { Towers = scores.Towers };
    }
}

/// <summary>What the ticks of a match say of one of its players, and his hero doesn't.</summary>
/// <param name="Player">his account</param>
/// <param name="WasReady">he confirmed in time; if anybody didn't, there was no match</param>
/// <param name="SawEnd">he was there to the last tick; else he has left</param>
/// <param name="Curses">messages that were meant to hurt</param>
/// <param name="Raised">tickets that he paid into the pot of a ladder match</param>
public sealed record Seat(string Player, bool WasReady, bool SawEnd, bool CameWithFriends, int Curses, int Raised);
