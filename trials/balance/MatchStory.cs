using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Course of a match: kills, lost towers and quiet phases. Times are match times in seconds.</summary>
sealed class MatchStory
{
    /// <summary>Distance from a neutral creature within which a kill counts as part of the fight for it.</summary>
    const int CreatureFightRange = 6;

    readonly int[] lostTowers = new int[2], kills = new int[2];
    readonly Dictionary<EntityRef, int> deaths = [];
    int sampleCount, creatureSamples, heroSamples, hiddenSamples;
    double lastKillTime, currentTime;

    /// <summary>The team that lost the first tower, and when.</summary>
    public (int Team, double Time)? FirstLostTower { get; private set; }

    /// <summary>The longest time without a kill, including the time before the first and after the last one.</summary>
    public double MaxCalmSeconds => Math.Max(maxCalmSeconds, currentTime - lastKillTime);
    double maxCalmSeconds;

    public double? FirstKillTime { get; private set; }
    public int Kills => kills[0] + kills[1];
    public int KillsBesideCreatures { get; private set; }
    public double KillsPerMinute => Kills / Math.Max(currentTime / 60, 1);

    /// <summary>Share of the match in which a neutral creature was alive.</summary>
    public double CreatureShare => creatureSamples / (double)Math.Max(sampleCount, 1);

    /// <summary>Share of the time away from home in which heroes stand in the same spot as a team mate.</summary>
    public double HiddenShare => hiddenSamples / (double)Math.Max(heroSamples, 1);

    public int CountLostTowers(int team) => lostTowers[team];

    /// <summary>Whether the winner has lost no tower, and has at least twice as many kills.</summary>
    public bool IsOneSided(int winner) => lostTowers[winner] == 0 && kills[winner] >= 2 * kills[1 - winner];

    public void Watch(Frame frame)
    {
        ref var match = ref frame.Global;
        currentTime = match.GameTime.ToDouble();
        for (int team = 0; team < Globals.Teams; team++)
            WatchTower(team, frame.LanePaths.TowerCount - match.Towers(team));
        foreach (var hero in frame.With<Score, CharacterData, Transform2D>())
        {
            int deathCount = frame.Get<Score>(hero).Deaths;
            if (deathCount == deaths.GetValueOrDefault(hero)) continue;
            deaths[hero] = deathCount;
            kills[1 - frame.Get<CharacterData>(hero).TeamID]++;
            FirstKillTime ??= currentTime;
            maxCalmSeconds = Math.Max(maxCalmSeconds, currentTime - lastKillTime);
            lastKillTime = currentTime;
            if (HasCreature(frame, nearby: frame.Get<Transform2D>(hero).Position)) KillsBesideCreatures++;
        }
        if (frame.Tick % MatchPlan.TickRate != 0) return;
        sampleCount++;
        if (HasCreature(frame)) creatureSamples++;
        foreach (var hero in frame.With<PlayerData, CharacterData, Transform2D>()) CheckPosition(frame, hero);
    }

    /// <summary>Counts whether the hero stands in the same spot as a team mate.</summary>
    void CheckPosition(Frame frame, EntityRef hero)
    {
        ref var unit = ref frame.Get<CharacterData>(hero);
        var position = frame.Get<Transform2D>(hero).Position;
        if (unit.IsDead || FpVec2.Distance(position, AIUtils.SpawnPoint(frame, hero)) < WatchedHero.FountainRange)
            return;
        heroSamples++;
        foreach (var teamMate in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            ref var other = ref frame.Get<CharacterData>(teamMate);
            if (teamMate == hero || other.IsDead || other.TeamID != unit.TeamID) continue;
            if (FpVec2.Distance(position, frame.Get<Transform2D>(teamMate).Position) >= Fp.Half) continue;
            hiddenSamples++;
            return;
        }
    }

    void WatchTower(int team, int lostCount)
    {
        if (lostCount > 0) FirstLostTower ??= (team, currentTime);
        lostTowers[team] = lostCount;
    }

    /// <summary>Returns whether a neutral creature is alive, at this position or, without one, anywhere.</summary>
    static bool HasCreature(Frame frame, FpVec2? nearby = null)
    {
        foreach (var entity in frame.With<CharacterData, Transform2D>())
        {
            if (frame.Get<CharacterData>(entity) is not { Type: UnitType.NPC, IsDead: false }) continue;
            if (nearby is not { } position) return true;
            if (FpVec2.Distance(frame.Get<Transform2D>(entity).Position, position) <= CreatureFightRange) return true;
        }
        return false;
    }
}
