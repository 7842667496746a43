using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>
/// Rates the heroes of a match, and calculates what players gain and lose because of the ratings. All machines must get
/// the same numbers, so everything is calculated in single precision, always in the same order.
/// </summary>
public sealed partial class MatchScores
{
    /// <summary>The place of heroes that are rated 0, whatever the size of the team.</summary>
    const int LastPlace = 3;

    /// <param name="winTeam">-1 if no team has won yet</param>
    /// <param name="localHero">the viewer's hero; none for spectators</param>
    public MatchScores(IEnumerable<HeroResult> heroes, int winTeam, EntityRef localHero = default)
    {
        Heroes = [.. heroes];
        WinTeam = winTeam;
        foreach (var hero in Heroes) hero.Score = GetMvpScore(hero);
        LocalHero = Array.Find(Heroes, hero => hero.Hero == localHero);
    }

    /// <summary>The heroes in the order of the match, which is the same on all machines.</summary>
    public HeroResult[] Heroes { get; }
    public HeroResult? LocalHero { get; }
    public int WinTeam { get; }

    public Fp GameTime { get; init; }
    public int Seconds => GameTime.FloorToInt;

    /// <summary>Kills by team.</summary>
    public int[] Kills { get; init; } = [0, 0];

    /// <summary>Towers that each team has destroyed, whichever unit struck last.</summary>
    public int[] Towers { get; init; } = [0, 0];
    public MatchModeType Mode { get; init; }
    public int TeamSize { get; init; } = 3;

    /// <summary>
    /// Whether the match lasted long enough to count. After an early surrender, nobody gets the pot or climbs the
    /// ladder.
    /// </summary>
    public bool LastedLongEnough => RewardCalculator.IsCounted(GameTime, idleTime: 0);

    /// <summary>
    /// Returns whether the match counts for this hero. It doesn't if the player was idle for too long.
    /// </summary>
    public bool CountsFor(HeroResult hero) => RewardCalculator.IsCounted(GameTime, hero.Did.HangUpTime);

    /// <summary>Returns how the match changes the player's ladder score.</summary>
    public int GetLadderChange(HeroResult hero)
    {
        if (!LastedLongEnough) return 0;
        int change = RewardCalculator.GetLadderScoreChange(hero.Score, IsBest(hero), hero.Team == WinTeam);
        return CountsFor(hero) ? change : Math.Min(change, 0);
    }

    public static MatchScores Of(Frame frame, int winTeam, EntityRef localHero = default)
    {
        var heroes = new List<HeroResult>();
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>()) heroes.Add(HeroResult.Of(frame, hero));
        ref var global = ref frame.Global;
        return new(heroes, winTeam, localHero)
        {
            GameTime = global.GameTime,
            Kills = [global.TeamScores[0].HeroKills, global.TeamScores[1].HeroKills],
            Towers = [global.TeamScores[0].TowerKills, global.TeamScores[1].TowerKills],
            Mode = frame.Config.MatchModeType,
            TeamSize = frame.Config.TeamSize
        };
    }

    public IEnumerable<HeroResult> GetTeam(int team) => Heroes.Where(hero => hero.Team == team);

    /// <summary>
    /// Rates a hero by its kills, assists and deaths, and by the damage that it dealt and took. Crowd control only
    /// counts for melee heroes. Winners get an extra point. Above 13 the hero carried its team, below 6 the team
    /// carried the hero.
    /// </summary>
    float GetMvpScore(HeroResult hero)
    {
        float damage = hero.Did.TotalDamage.ToFloat(), receivedDamage = hero.Did.TotalSufferDamage.ToFloat();
        int teamDamage = GetTeam(hero.Team).Sum(static teamMate => teamMate.Did.TotalDamage.FloorToInt);
        int teamReceivedDamage = GetTeam(hero.Team).Sum(static teamMate => teamMate.Did.TotalSufferDamage.FloorToInt);
        float control = hero.IsRemote ? 0 : (float)Math.Log(hero.Did.TotalControlTime.ToFloat() + 1, 100);
        float fight = 4.6f * (float)Math.Log10(
            (float)Math.Pow(.8f, hero.Did.Deaths) * (1.4f * hero.Did.HeroKills + .7f * hero.Did.HeroAssists) + .4f);
        float score = fight + GetDamagePoints(damage, teamDamage) + GetDamagePoints(receivedDamage, teamReceivedDamage)
            + control;
        if (hero.Team == WinTeam) score += 1;
        return score <= 0 ? 0 : score;
    }

    /// <summary>
    /// Returns the points for damage. They grow with the damage itself, and with its share of the team's total, up to
    /// two thirds.
    /// </summary>
    static float GetDamagePoints(float damage, int teamDamage)
    {
        const float maxShare = .6666667f, radiansPerDegree = .017453292f;
        // The sine of this angle rises from -1 without a share to 1 at two thirds.
        float angle = teamDamage > 0 && damage / teamDamage >= 0
            ? (Math.Min(damage / teamDamage, maxShare) * 270 - 90) * radiansPerDegree
            : -90 * radiansPerDegree;
        return (.3f * (float)Math.Sin(angle) + 1) * (damage > 0 ? 3.2f * (float)Math.Log(damage, 80000) : 0);
    }

    /// <summary>
    /// Returns the hero's place in the team, from 1. Equal ratings share a place, and heroes rated 0 are always last.
    /// </summary>
    public int GetScoreRanking(HeroResult hero) =>
        hero.Score == 0 ? LastPlace : 1 + GetTeam(hero.Team).Count(teamMate => teamMate.Score > hero.Score);

    public bool IsBest(HeroResult hero) => GetScoreRanking(hero) == 1;

    /// <summary>
    /// Returns the hero of a team that gets the medal: the first one with the highest rating. Null if all are rated 0.
    /// </summary>
    public HeroResult? GetMvp(int team)
    {
        HeroResult? best = null;
        foreach (var hero in GetTeam(team))
            if (hero.Score > (best?.Score ?? 0)) best = hero;
        return best;
    }

    // ---- the viewer's own hero, compared with its team

    public bool IsWin => LocalHero?.Team == WinTeam;
    public float GetLocalScore() => LocalHero?.Score ?? 0;
    public int GetLocalScoreRanking() => LocalHero == null ? LastPlace : GetScoreRanking(LocalHero);

    /// <summary>Returns the average rating of the whole team.</summary>
    public float GetTeamAverageScore() => GetTeamAverageScore(isContainSelf: true, out _);

    /// <param name="minScore">the lowest rating, at most 10</param>
    /// <returns>NaN if there are no team mates, so that every comparison with it is false</returns>
    public float GetTeamAverageScore(bool isContainSelf, out float minScore)
    {
        minScore = 10;
        float sum = 0;
        int count = 0;
        foreach (var teamMate in GetTeam(LocalHero?.Team ?? -1))
        {
            if (teamMate == LocalHero && !isContainSelf) continue;
            sum += teamMate.Score;
            minScore = Math.Min(minScore, teamMate.Score);
            count++;
        }
        return sum / count;
    }

    /// <summary>Returns whether the defeat costs the local hero's player no ladder score.</summary>
    public bool IsScoreImpunity() => LocalHero != null && IsScoreImpunity(LocalHero);

    /// <summary>
    /// Returns whether a defeat costs the player no ladder score, because they played far better than their team.
    /// </summary>
    public bool IsScoreImpunity(HeroResult hero)
    {
        if (hero.Team == WinTeam || !IsBest(hero)) return false;
        float sum = 0, minScore = 0;
        foreach (var teamMate in GetTeam(hero.Team))
        {
            if (teamMate == hero) continue;
            sum += teamMate.Score;
            if (minScore == 0 || teamMate.Score < minScore) minScore = teamMate.Score;
        }
        float averageScore = sum * .5f;             // a ladder team has three heroes
        return hero.Score > minScore + 3.5f || hero.Score > averageScore + 2.8f;
    }
}
