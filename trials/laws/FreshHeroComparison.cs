/*
 * Rebuilds a hero from nothing in a private frame and compares its base stats with those of the
 * hero in the match. FindDifference takes active stat effects out of a copy of the real stats,
 * then checks it against GetFreshStats, which levels and equips a new hero and remembers the
 * result. All builds share one frame, so each one has to leave it empty for the next.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Compares a hero with a new one that has the same level, heirlooms and equipment. If their stats differ, something in
/// the match has changed them permanently.
/// </summary>
sealed unsafe class FreshHeroComparison(MatchSetup setup) : IDisposable
{
    /// <summary>Tolerated difference. Stats with a cap depend slightly on the order of changes.</summary>
    static readonly Fp Rounding = (Fp)0.01;

    readonly Frame frame = CreateEmptyFrame(setup);
    readonly Dictionary<string, CharacterStats> knownStats = [];

    /// <summary>
    /// Static, because a field initializer calls it before the instance can be used.
    /// </summary>
    static Frame CreateEmptyFrame(MatchSetup setup)
    {
        var frame = setup.FirstFrame();
        foreach (var entity in frame.All()) frame.Destroy(entity);
        frame.Disable<LobbySystem>();
        frame.Enable<GameplaySystems>();
        return frame;
    }

    CharacterStats GetFreshStats(TrackedHero tracked)
    {
        var prototype = tracked.Frame.Get<View>(tracked.Entity).Prototype;
        var pieces = tracked.Frame.Open(tracked.Frame.Get<Inventory>(tracked.Entity).Items);
        var record = tracked.Frame.GetPlayerData(tracked.Slot);
        // The key lists the slots in order, empty ones too, so the same pieces in another order
        // are built and stored separately.
        string key = $"{prototype.Id} {tracked.Data.Level} {record?.UserId}";
        foreach (ref var piece in pieces) key += $" {piece.Index}";
        if (knownStats.TryGetValue(key, out var stats)) return stats;

        if (record != null) frame.SetPlayerData(tracked.Slot, record);
        HeroCreation.CreateHero(frame, prototype, tracked.Slot, tracked.Data.TeamID, false, 0, default, default);
        var hero = HeroMovementSystem.GetHeroEntity(frame, tracked.Slot);
        // A reference into the frame, so the loop sees each level gained. It grants just the
        // experience of the next level, and no coins, until the levels match.
        ref var unit = ref frame.Get<CharacterData>(hero);
        while (unit.Level < tracked.Data.Level) unit.AddXPAndCoin(frame, hero, unit.GetLevelXP(unit.Level + 1), 0);
        foreach (ref var piece in pieces)
            if (piece.Index != Inventory.Empty) frame.Get<Inventory>(hero).Add(frame, hero, piece.Index);
        // Copies the stats out before the hero they belong to is destroyed.
        stats = unit.BaseStats;
        knownStats[key] = stats;
        foreach (var entity in frame.All()) frame.Destroy(entity);
        frame.Step(new(), verified: true);   // frees the destroyed entities
        return stats;
    }

    /// <summary>
    /// Returns the first stat that differs, or null. Effects that are active on the hero don't count.
    /// </summary>
    public string? FindDifference(TrackedHero tracked)
    {
        // A copy, so that taking effects out leaves the match untouched.
        var actual = tracked.Data.BaseStats;
        var expected = GetFreshStats(tracked);
        foreach (var effect in tracked.Observer.AttachedEffects)
            if (effect.Target == tracked.Entity && effect.Effect.Field == EffectData.STATS)
                CharacterData.DeApply(ref actual.Get(effect.Effect.Stats.Type), effect.Effect.Stats);
        foreach (var member in Shape.Of<CharacterStats>().Members)
        {
            if (member.Shape.Type != typeof(StatsData)) continue;
            var a = *(StatsData*)((byte*)&actual + member.Offset);
            var b = *(StatsData*)((byte*)&expected + member.Offset);
            // These values rise and fall during play, so only their maximum is compared. The magic
            // shield is left out below as well, so it isn't compared at all.
            bool isTemporary = member.Name is nameof(actual.Health) or nameof(actual.Energy) or nameof(actual.Shield)
                or nameof(actual.MagicShield);
            if (!isTemporary && FpMath.Abs(a.Value - b.Value) > Rounding)
                return $"{member.Name} is {a.Value.ToDouble():0.###}, not {b.Value.ToDouble():0.###}";
            if (member.Name != nameof(actual.MagicShield) && FpMath.Abs(a.MaxValue - b.MaxValue) > Rounding)
                return $"the maximum of {member.Name} is {a.MaxValue.ToDouble():0.###}, "
                    + $"not {b.MaxValue.ToDouble():0.###}";
        }
        return null;
    }

    public void Dispose() => frame.Dispose();
}
