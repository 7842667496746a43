using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Measurements of a scene: changes of health and stats, and how long everything lasts.</summary>
sealed unsafe class Measures
{
    /// <summary>Tolerances, because texts leave out decimals, and effects end in the tick after their time.</summary>
    const double Rounding = 0.006, Ticks = 3.5;

    /// <summary>
    /// Seconds up to which a slow is ignored, because the end of a dash or a hit also slows a unit briefly.
    /// </summary>
    const double Moment = 0.1;

    public const string Slow = "slowed";

    readonly HashSet<double> amounts = [], shares = [], seconds = [];
    readonly Dictionary<object, int> begun = [], seen = [];
    readonly List<(string How, double Seconds)> held = [];
    readonly Dictionary<(EntityRef, string), Fp> before = [];
    readonly Dictionary<EntityRef, Fp> health = [], lost = [];

    /// <summary>The length of each series of equal hits.</summary>
    readonly List<int> rows = [];

    /// <summary>For each kind of hit, its last series and the tick of the last hit.</summary>
    readonly Dictionary<(EntityRef From, EntityRef To, Fp Amount), (int Row, int Tick)> blows = [];

    /// <summary>Number of equal skill objects in this tick, and the largest number in any tick.</summary>
    readonly Dictionary<AssetRef<EntityPrototype>, int> there = [], swarms = [];

    public bool HasAmount(double value) => amounts.Any(seen => Math.Abs(seen - value) <= 1 + value * Rounding);
    public bool HasMore(double value) => amounts.Any(seen => seen > value && seen < 2 * value);
    public bool HasShare(double value) => shares.Any(seen => Math.Abs(seen - value) <= 0.002 + value * Rounding);
    public bool HasCount(int value) => rows.Contains(value) || swarms.ContainsValue(value);
    public bool HasSeconds(double value) => seconds.Any(seen => IsAsLong(seen, value));

    /// <summary>Durations in seconds for which units were controlled or slowed, by type.</summary>
    public ILookup<string, double> Held => held.ToLookup(static one => one.How, static one => one.Seconds);

    public static bool IsAsLong(double one, double other) =>
        Math.Abs(one - other) <= Ticks / MatchPlan.TickRate + other / 100;

    /// <param name="isOwnSkill">whether control states now come from the skill whose description is checked</param>
    public void Record(Frame frame, bool isOwnSkill = false)
    {
        foreach (var entity in frame.With<CharacterData>())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            RecordHealth(frame, entity, unit.BaseStats.Health);
            if (unit.PlayerState != PlayerState.Normal) RecordDuration(frame, (entity, unit.PlayerState));
            if (isOwnSkill && unit.PlayerState is PlayerState.Stunned or PlayerState.Unmovable or PlayerState.Silenced)
                held.Add((unit.PlayerState.ToString(), unit.Held.Whole.ToDouble()));
            if (unit.IsInvincible) RecordDuration(frame, (entity, nameof(unit.IsInvincible)));
            if (unit.AdditionalDamage.IsEnabled) Shared(FpMath.Abs(unit.AdditionalDamage.Value));
            if (unit.IsSecondForm) RecordDuration(frame, (entity, nameof(unit.IsSecondForm)));
            if (unit.PlayerStateTime.InjuryConvertedToTreatmentTime > 0)
                RecordDuration(frame, (entity, nameof(unit.PlayerStateTime)));
            LookAtStats(frame, entity, unit.BaseStats);
            LookAtHaste(frame, entity);
        }
        there.Clear();
        foreach (var item in frame.With<ItemData>())
        {
            RecordDuration(frame, item);
            var kind = frame.Get<View>(item).Prototype;
            int count = there.GetValueOrDefault(kind) + 1;
            there[kind] = count;
            swarms[kind] = Math.Max(count, swarms.GetValueOrDefault(kind));
        }
        foreach (var hero in frame.With<Inventory>())
            foreach (ref var piece in frame.Open(frame.Get<Inventory>(hero).Items))
                foreach (ref var timer in frame.Open(piece.AbilityCds)) seconds.Add(timer.Time.ToDouble());
        foreach (var (key, tick) in seen)
        {
            if (tick == frame.Tick) continue;
            double time = (tick + 1 - begun[key]) / (double)MatchPlan.TickRate;
            seconds.Add(time);
            if (isOwnSkill && key is (EntityRef, Slow) && time > Moment) held.Add((Slow, time));
            begun.Remove(key);
            seen.Remove(key);
        }
    }

    /// <summary>Records a change of a unit's health.</summary>
    public void RecordHealthChange(Frame frame, in EventChangesHealth change)
    {
        if (!frame.Has<CharacterData>(change.Target)) return;
        double amount = Math.Abs(change.Amount.ToDouble());
        if ((change.Flags & EffectFlags.Continuous) != 0) amount *= MatchPlan.TickRate;
        amounts.Add(amount);
        shares.Add(amount / frame.Get<CharacterData>(change.Target).BaseStats.Health.MaxValue.ToDouble());
        if (change.Amount < 0) lost[change.Owner] = change.Amount;
        else if (lost.TryGetValue(change.Owner, out var blow)) shares.Add((change.Amount / -blow).ToDouble());
        if (change.Amount >= 0) return;
        Beat(frame, change.Target);
        Count(frame, (change.Owner, change.Target, change.Amount));
    }

    void Count(Frame frame, (EntityRef, EntityRef, Fp) blow)
    {
        bool goesOn = blows.TryGetValue(blow, out var last) && frame.Tick - last.Tick < MatchPlan.TickRate;
        if (!goesOn) rows.Add(0);
        int row = goesOn ? last.Row : rows.Count - 1;
        rows[row]++;
        blows[blow] = (row, frame.Tick);
    }

    /// <summary>Records the time between two hits.</summary>
    void Beat(Frame frame, EntityRef target)
    {
        var beat = (target, "beat");
        if (before.TryGetValue(beat, out var last)) seconds.Add((frame.Tick - (int)last) / (double)MatchPlan.TickRate);
        before[beat] = frame.Tick;
    }

    void RecordHealth(Frame frame, EntityRef entity, in StatsData now)
    {
        if (health.TryGetValue(entity, out var was) && was != now.Value)
            amounts.Add(Math.Abs((now.Value - was).ToDouble()));
        health[entity] = now.Value;
    }

    void LookAtStats(Frame frame, EntityRef entity, CharacterStats stats)
    {
        foreach (var member in Shape.Of<CharacterStats>().Members)
        {
            if (member.Shape.Type != typeof(StatsData) || member.Name == nameof(stats.Health)) continue;
            ref var stat = ref *(StatsData*)((byte*)&stats + member.At);
            var key = (entity, member.Name);
            if (!before.TryGetValue(key, out var first))
            {
                first = stat.Value;
                before[key] = first;
            }
            Fp change = FpMath.Abs(stat.ModifiedValue - first);
            Fp whole = FpMath.Abs(member.Name == nameof(stats.PhysicalDamage) ? first + stats.BaseDamage.Value : first);
            if (change == 0) continue;
            RecordDuration(frame, key);
            amounts.Add(change.ToDouble());
            Shared(change);
            if (whole != 0) Shared(change / whole);
        }
    }

    /// <summary>Records speed, attack speed and temporary bonuses, which are calculated again in each tick.</summary>
    void LookAtHaste(Frame frame, EntityRef entity)
    {
        var controller = frame.Find<KCC>(entity);
        if (controller != null) Changes(frame, (entity, "speed"), controller->MaxSpeed, isPart: true);
        if (controller != null && controller->MaxSpeed < before[(entity, "speed")])
            RecordDuration(frame, (entity, Slow));
        var abilities = frame.Find<Abilities>(entity);
        if (abilities != null)
            foreach (ref var ability in frame.Open(abilities->Abilitys))
                if (ability is { CompositeAnimation.State: CompositeAnimationState.Loop, AnimationPlayTime: var left }
                    && left > 0) RecordDuration(frame, (entity, ability.Type));
        var attack = abilities == null ? null : abilities->GetAbility(frame, AbilityType.Attack);
        if (attack != null) Changes(frame, (entity, "attack speed"), attack->ReductionFactor, isPart: false);
        ref var stats = ref frame.Get<CharacterData>(entity).BaseStats;
        Changes(frame, (entity, "armour"), stats.PhysicalResistance.ViewModifier, isPart: false);
        Changes(frame, (entity, "strength"), stats.PhysicalDamage.ViewModifier, isPart: false);
    }

    void Changes(Frame frame, (EntityRef, string) what, Fp now, bool isPart)
    {
        if (!before.TryGetValue(what, out var first))
        {
            first = now;
            before[what] = first;
        }
        Fp change = FpMath.Abs(now - first);
        if (change == 0) return;
        RecordDuration(frame, what);
        amounts.Add(change.ToDouble());
        Shared(isPart ? Fp.SafeDiv(change, first) : change);
    }

    void Shared(Fp share) => shares.Add(share.ToDouble());

    void RecordDuration(Frame frame, object key)
    {
        begun.TryAdd(key, frame.Tick);
        seen[key] = frame.Tick;
    }
}
