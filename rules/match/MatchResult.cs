using System.Text.Json.Serialization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>The result of a match, from which all gains and losses of the players are calculated.</summary>
/// <param name="Match">the match ID</param>
/// <param name="Winner">the winning team</param>
/// <param name="Kills">by team</param>
/// <param name="Seats">the human players; bots have no seat</param>
public sealed record MatchResult(string Match, MatchModeType Mode, Fp GameTime, int Winner, int[] Kills,
    HeroResult[] Heroes, MatchParticipant[] Seats) : IRow
{
    public static string Class => "_Result";

    /// <summary>Towers that each team has destroyed.</summary>
    public int[] Towers { get; init; } = [0, 0];

    /// <summary>Whether both teams were full. Otherwise the match doesn't count, and pays nothing.</summary>
    [JsonIgnore] public bool IsFull => Heroes.Length == 2 * MatchMode.Of(Mode).TeamSize;

    public MatchParticipant? FindSeat(string player) => Array.Find(Seats, seat => seat.Player == player);

    /// <summary>
    /// Returns the scores with this player's hero as the local hero. The pot only contains tickets that players have
    /// paid, because the input of a match can claim anything.
    /// </summary>
    public MatchScores GetScoresFor(string player)
    {
        var heroes = Heroes.Select(hero => hero with { Raise = FindSeat(hero.UserId)?.Raised ?? 0 });
        EntityRef localHero = Array.Find(Heroes, hero => hero.UserId == player)?.Hero ?? default;
        return new(heroes, Winner, localHero)
        {
            GameTime = GameTime, Kills = Kills, Towers = Towers, Mode = Mode, TeamSize = MatchMode.Of(Mode).TeamSize
        };
    }

    /// <summary>
    /// Returns the result without idle times. This is for matches in which bots replaced players who weren't to blame.
    /// </summary>
    public MatchResult WithoutIdling() =>
        this with { Heroes = [.. Heroes.Select(static hero => hero with { Did = hero.Did with { HangUpTime = 0 } })] };

    public static MatchResult Of(Frame frame, string match, int winner, MatchParticipant[] seats)
    {
        var scores = MatchScores.Of(frame, winner);
        var roles = frame.Assets.All<HeroInfo>().ToDictionary(static hero => hero.Player.Id, static hero => hero.Role);
        HeroResult[] heroes =
            [.. scores.Heroes.Select(hero => hero with { Role = roles.GetValueOrDefault(hero.Info) })];
        return new(match, scores.Mode, scores.GameTime, winner, scores.Kills, heroes, seats) { Towers = scores.Towers };
    }
}

/// <summary>Data about a player in a match that isn't in the hero's result. It comes from the recorded ticks.</summary>
/// <param name="Player">the account ID</param>
/// <param name="WasReady">whether the player confirmed in time; if anybody didn't, there was no match</param>
/// <param name="SawEnd">whether the player stayed until the last tick</param>
/// <param name="Curses">number of insulting messages</param>
/// <param name="Raised">tickets that the player paid into the pot of a ladder match</param>
public sealed record MatchParticipant(string Player, bool WasReady, bool SawEnd, bool CameWithFriends,
    int Curses, int Raised);
