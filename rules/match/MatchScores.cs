using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>
/// How good everybody was in a match, and what follows from it. All machines have to come to the same numbers, so they reckon
/// in single precision, in this order.
/// </summary>
public sealed partial class MatchScores
{
    const int NoRank = 3;

    /// <param name="winTeam">-1: nobody has won yet</param>
    /// <param name="own">the hero of who looks; none: he only watches</param>
    public MatchScores(IEnumerable<HeroResult> heroes, int winTeam, EntityRef own = default)
    {
        (Heroes, WinTeam) = ([.. heroes], winTeam);
        foreach (var hero in Heroes) hero.Score = GetMvpScore(hero);
        Own = Array.Find(Heroes, hero => hero.Hero == own);
    }

    /// <summary>In the order of the match, which is the same for everybody.</summary>
    public HeroResult[] Heroes { get; }
    public HeroResult? Own { get; }
    public int WinTeam { get; }

    public Fp GameTime { get; init; }
    public int Seconds => GameTime.FloorToInt;

    /// <summary>Kills of both teams.</summary>
    public int[] Kills { get; init; } = [0, 0];

    /// <summary>That each team has felled, whoever struck last.</summary>
    public int[] Towers { get; init; } = [0, 0];
    public MatchModeType Mode { get; init; }
    public int TeamSize { get; init; } = 3;

    /// <summary>Whoever gives up at once hasn't played: no pot is divided, nobody climbs.</summary>
    public bool IsPlayed => Prizes.IsCounted(GameTime, idle: 0);

    /// <summary>Nor does who only stood around.</summary>
    public bool HasPlayed(HeroResult hero) => Prizes.IsCounted(GameTime, hero.Did.HangUpTime);

    /// <summary>What the match adds to his score on the ladder.</summary>
    public int GetLadderChange(HeroResult hero)
    {
        if (!IsPlayed) return 0;
        int change = Prizes.LadderScore(hero.Score, IsBest(hero), hero.Team == WinTeam);
        return HasPlayed(hero) ? change : Math.Min(change, 0);
    }

    public static MatchScores Of(Frame frame, int winTeam, EntityRef own = default)
    {
        var heroes = new List<HeroResult>();
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>()) heroes.Add(HeroResult.Of(frame, hero));
        ref var global = ref frame.Global;
        return new(heroes, winTeam, own)
        {
            GameTime = global.GameTime, Kills = [global.TeamScores[0].HeroKills, global.TeamScores[1].HeroKills],
            Towers = [global.TeamScores[0].TowerKills, global.TeamScores[1].TowerKills], Mode = frame.Config.MatchModeType, TeamSize = frame.Config.TeamSize
        };
    }

    public IEnumerable<HeroResult> Team(int team) => Heroes.Where(hero => hero.Team == team);

    /// <summary>
    /// Above 13 he carried his team, below 6 it carried him. Shares of the team's damage count, kills and deaths, and who wins gets
    /// one more.
    /// </summary>
    float GetMvpScore(HeroResult hero)
    {
        float damage = hero.Did.TotalDamage.ToFloat(), suffered = hero.Did.TotalSufferDamage.ToFloat();
        int dealt = Team(hero.Team).Sum(static mate => mate.Did.TotalDamage.FloorToInt),
            taken = Team(hero.Team).Sum(static mate => mate.Did.TotalSufferDamage.FloorToInt);
        float control = hero.IsRemote ? 0 : (float)Math.Log(hero.Did.TotalControlTime.ToFloat() + 1, 100);
        float fight = 4.6f * (float)Math.Log10((float)Math.Pow(.8f, hero.Did.Deaths) * (1.4f * hero.Did.HeroKills + .7f * hero.Did.HeroAssists) + .4f);
        float score = fight + Part(damage, dealt) + Part(suffered, taken) + control;
        if (hero.Team == WinTeam) score += 1;
        return score <= 0 ? 0 : score;
    }

    /// <summary>More counts for more, and a larger share of the team's even more: two thirds are the most.</summary>
    static float Part(float own, int team)
    {
        float angle = team > 0 && own / team >= 0 ? (Math.Min(own / team, .6666667f) * 270 - 90) * .017453292f : -1.5707964f;
        return (.3f * (float)Math.Sin(angle) + 1) * (own > 0 ? 3.2f * (float)Math.Log(own, 80000) : 0);
    }

    /// <summary>From 1 on; equals share a rank, and who has done nothing is the last.</summary>
    public int GetScoreRanking(HeroResult hero) => hero.Score == 0 ? NoRank : 1 + Team(hero.Team).Count(mate => mate.Score > hero.Score);

    public bool IsBest(HeroResult hero) => GetScoreRanking(hero) == 1;

    /// <summary>The one of his side who wears the medal: the first of the best. Null: nobody has done anything.</summary>
    public HeroResult? GetMvp(int team)
    {
        HeroResult? best = null;
        foreach (var hero in Team(team))
            if (hero.Score > (best?.Score ?? 0)) best = hero;
        return best;
    }

    // ---- the own hero among his team

    public bool IsWin => Own?.Team == WinTeam;
    public float GetLocalScore() => Own?.Score ?? 0;
    public int GetLocalScoreRanking() => Own == null ? NoRank : GetScoreRanking(Own);

    /// <summary>Of the whole team.</summary>
    public float GetTeamAverageScore() => GetTeamAverageScore(isContainSelf: true, out _);

    /// <returns>no number when nobody is left: no comparison with it holds</returns>
    public float GetTeamAverageScore(bool isContainSelf, out float minScore)
    {
        minScore = 10;
        float sum = 0;
        int count = 0;
        foreach (var mate in Team(Own?.Team ?? -1))
        {
            if (mate == Own && !isContainSelf) continue;
            (sum, minScore) = (sum + mate.Score, Math.Min(minScore, mate.Score));
            count++;
        }
        return sum / count;
    }

    public bool IsScoreImpunity() => Own != null && IsScoreImpunity(Own);

    /// <summary>He has lost, but by far not through his own fault: the ladder takes nothing from him.</summary>
    public bool IsScoreImpunity(HeroResult hero)
    {
        if (hero.Team == WinTeam || !IsBest(hero)) return false;
        float sum = 0, lowest = 0;
        foreach (var mate in Team(hero.Team))
        {
            if (mate == hero) continue;
            sum += mate.Score;
            if (lowest == 0 || mate.Score < lowest) lowest = mate.Score;
        }
        return hero.Score > lowest + 3.5f || hero.Score > sum * .5f + 2.8f;
    }
}
