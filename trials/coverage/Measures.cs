/*
 * Collects what happens in a scene, so that numbers in a text can later be looked up among the
 * measurements. `Record` is meant to run in each tick: it compares units with the values first
 * seen and follows how long states, bonuses and objects last. `RecordHealthChange` takes single
 * hits and heals, from which it also gets intervals and series of equal hits. The results end up
 * in sets without units or causes, and the `Has` methods search these with a tolerance. A duration
 * is added only once its effect has ended, so a scene must run on long enough.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Measurements of a scene: changes of health and stats, and how long everything lasts.</summary>
sealed unsafe class Measures
{
    /// <summary>The tolerance for amounts and shares, because texts leave out decimals.</summary>
    const double Rounding = 0.006;

    /// <summary>The tolerance for durations in ticks, because effects end in the tick after their time.</summary>
    const double TickTolerance = 3.5;

    /// <summary>
    /// Seconds up to which a slow is ignored, because the end of a dash or a hit also slows a unit briefly.
    /// </summary>
    const double MinSlowSeconds = 0.1;

    /// <summary>
    /// Serves both as part of the key under which a slow is timed and as its type in
    /// `ControlTimes`. It must stay a constant, because `Record` matches it in a pattern.
    /// </summary>
    public const string Slow = "slowed";

    /// <summary>
    /// Everything that was measured: amounts such as damage, changes as a share of a whole, and durations.
    /// </summary>
    readonly HashSet<double> amounts = [], shares = [], seconds = [];
    /// <summary>
    /// First and latest tick of everything that is going on now. The keys are entities or tuples,
    /// which compare by value, so the same state finds its entry again in the next tick.
    /// </summary>
    readonly Dictionary<object, int> startTicks = [], lastTicks = [];
    readonly List<(string Type, double Seconds)> controlTimes = [];
    /// <summary>
    /// Holds the first value seen of each stat, not that of the last tick, so changes are measured
    /// from the start of the scene. Only the entry for the last hit is overwritten.
    /// </summary>
    readonly Dictionary<(EntityRef, string), Fp> previousValues = [];
    /// <summary>
    /// Health at the previous `Record`, by unit, and the latest damage, by the unit that dealt it.
    /// That damage is negative.
    /// </summary>
    readonly Dictionary<EntityRef, Fp> health = [], lastDamage = [];

    /// <summary>The length of each series of equal hits.</summary>
    readonly List<int> hitSeries = [];

    /// <summary>For each kind of hit, its last series and the tick of the last hit.</summary>
    readonly Dictionary<(EntityRef Attacker, EntityRef Victim, Fp Amount), (int Series, int Tick)> lastHits = [];

    /// <summary>Number of equal skill objects in this tick, and the largest number in any tick.</summary>
    readonly Dictionary<AssetRef<EntityPrototype>, int> objectCounts = [], maxObjectCounts = [];

    /// <summary>
    /// Allows 1 plus 0.6 %, so 500 is found between 496 and 504.
    /// </summary>
    public bool HasAmount(double value) => amounts.Any(amount => Math.Abs(amount - value) <= 1 + value * Rounding);
    /// <summary>
    /// For effects that add to a known amount: for 300, something strictly between 300 and 600 must
    /// have been measured.
    /// </summary>
    public bool HasMoreThan(double value) => amounts.Any(amount => amount > value && amount < 2 * value);
    /// <summary>
    /// For 0.3 the tolerance is 0.0038, so 0.303 still counts.
    /// </summary>
    public bool HasShare(double value) => shares.Any(share => Math.Abs(share - value) <= 0.002 + value * Rounding);
    /// <summary>
    /// A count can be proven by a series of equal hits or by the number of equal objects that
    /// existed at once.
    /// </summary>
    public bool HasCount(int value) => hitSeries.Contains(value) || maxObjectCounts.ContainsValue(value);
    public bool HasSeconds(double value) => seconds.Any(duration => IsSameDuration(duration, value));

    /// <summary>Durations in seconds for which units were controlled or slowed, by type.</summary>
    public ILookup<string, double> ControlTimes =>
        controlTimes.ToLookup(static time => time.Type, static time => time.Seconds);

    /// <summary>
    /// A fixed number of ticks plus 1 % of the expected time, so long effects get more tolerance:
    /// 0.05 seconds more at 5 seconds.
    /// </summary>
    public static bool IsSameDuration(double measuredSeconds, double expectedSeconds) =>
        Math.Abs(measuredSeconds - expectedSeconds) <= TickTolerance / MatchPlan.TickRate + expectedSeconds / 100;

    /// <param name="isOwnSkill">whether control states now come from the skill whose description is checked</param>
    public void Record(Frame frame, bool isOwnSkill = false)
    {
        foreach (var entity in frame.With<CharacterData>())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            RecordHealth(frame, entity, unit.BaseStats.Health);
            if (unit.PlayerState != PlayerState.Normal) RecordDuration(frame, (entity, unit.PlayerState));
            // Uses the full duration stored in the unit, so a control state counts even if the
            // scene ends before it does. It is added again in each tick of the state, so the list
            // has duplicates.
            if (isOwnSkill && unit.PlayerState is PlayerState.Stunned or PlayerState.Unmovable or PlayerState.Silenced)
                controlTimes.Add((unit.PlayerState.ToString(), unit.ControlTimes.FullDuration.ToDouble()));
            if (unit.IsInvincible) RecordDuration(frame, (entity, nameof(unit.IsInvincible)));
            if (unit.AdditionalDamage.IsEnabled) AddShare(FpMath.Abs(unit.AdditionalDamage.Value));
            if (unit.IsSecondForm) RecordDuration(frame, (entity, nameof(unit.IsSecondForm)));
            if (unit.PlayerStateTime.InjuryConvertedToTreatmentTime > 0)
                RecordDuration(frame, (entity, nameof(unit.PlayerStateTime)));
            RecordStats(frame, entity, unit.BaseStats);
            RecordSpeeds(frame, entity);
        }
        // Counting starts again in each tick, while the maximum is kept for the whole scene.
        objectCounts.Clear();
        foreach (var item in frame.With<ItemData>())
        {
            // The object itself is the key, so its lifetime is measured.
            RecordDuration(frame, item);
            var kind = frame.Get<View>(item).Prototype;
            int count = objectCounts.GetValueOrDefault(kind) + 1;
            objectCounts[kind] = count;
            maxObjectCounts[kind] = Math.Max(count, maxObjectCounts.GetValueOrDefault(kind));
        }
        // Adds the time on each skill timer in every tick, so the set also contains the values in
        // between as a timer changes.
        foreach (var hero in frame.With<Inventory>())
            foreach (ref var piece in frame.Open(frame.Get<Inventory>(hero).Items))
                foreach (ref var timer in frame.Open(piece.AbilityCds)) seconds.Add(timer.Time.ToDouble());
        foreach (var (key, tick) in lastTicks)
        {
            // A key noted in this tick is still active. The others were last seen earlier, so they
            // have ended.
            if (tick == frame.Tick) continue;
            // Both ends count: a state seen from tick 10 to tick 12 lasted three ticks.
            double time = (tick + 1 - startTicks[key]) / (double)MatchPlan.TickRate;
            seconds.Add(time);
            if (isOwnSkill && key is (EntityRef, Slow) && time > MinSlowSeconds) controlTimes.Add((Slow, time));
            // Removing entries from a .NET dictionary during `foreach` is allowed, but adding one
            // here would make the loop throw. After this, the same state can start a new
            // measurement.
            startTicks.Remove(key);
            lastTicks.Remove(key);
        }
    }

    /// <summary>Records a change of a unit's health.</summary>
    public void RecordHealthChange(Frame frame, in EventChangesHealth change)
    {
        if (!frame.Has<CharacterData>(change.Target)) return;
        double amount = Math.Abs(change.Amount.ToDouble());
        // Continuous effects change health in each tick, while texts give them per second.
        if ((change.Flags & EffectFlags.Continuous) != 0) amount *= MatchPlan.TickRate;
        amounts.Add(amount);
        shares.Add(amount / frame.Get<CharacterData>(change.Target).BaseStats.Health.MaxValue.ToDouble());
        // Healing is compared with the last damage of the same owner, which shows lifesteal: 40
        // healed after 400 damage gives 0.1.
        if (change.Amount < 0) lastDamage[change.Owner] = change.Amount;
        else if (lastDamage.TryGetValue(change.Owner, out var damage)) shares.Add((change.Amount / -damage).ToDouble());
        // Only damage counts for intervals and series of hits.
        if (change.Amount >= 0) return;
        RecordHitInterval(frame, change.Target);
        CountHit(frame, (change.Owner, change.Target, change.Amount));
    }

    void CountHit(Frame frame, (EntityRef, EntityRef, Fp) hit)
    {
        // Hits belong together if attacker, victim and exact amount are equal and less than a
        // second lies between them. A longer pause starts a new series.
        bool isSameSeries = lastHits.TryGetValue(hit, out var lastHit)
            && frame.Tick - lastHit.Tick < MatchPlan.TickRate;
        if (!isSameSeries) hitSeries.Add(0);
        // The index of the series is stored instead of its length, because the length grows in the
        // list with each hit.
        int series = isSameSeries ? lastHit.Series : hitSeries.Count - 1;
        hitSeries[series]++;
        lastHits[hit] = (series, frame.Tick);
    }

    /// <summary>Records the time between two hits.</summary>
    void RecordHitInterval(Frame frame, EntityRef target)
    {
        // The key has only the target, so hits by different attackers also give an interval. The
        // first hit only sets the starting point.
        var key = (target, "tick of the last hit");
        if (previousValues.TryGetValue(key, out var lastTick))
            seconds.Add((frame.Tick - (int)lastTick) / (double)MatchPlan.TickRate);
        previousValues[key] = frame.Tick;
    }

    void RecordHealth(Frame frame, EntityRef entity, in StatsData current)
    {
        // Catches the net change between two calls, for example the sum of several hits in one
        // tick. The first call for a unit only stores its health.
        if (health.TryGetValue(entity, out var oldHealth) && oldHealth != current.Value)
            amounts.Add(Math.Abs((current.Value - oldHealth).ToDouble()));
        health[entity] = current.Value;
    }

    /// <summary>
    /// The stats are passed as a copy, so their address can be taken below without pinning them.
    /// </summary>
    void RecordStats(Frame frame, EntityRef entity, CharacterStats stats)
    {
        foreach (var member in Shape.Of<CharacterStats>().Members)
        {
            // Only members of type `StatsData` can be read through the pointer below. Health is
            // left out because it has its own method.
            if (member.Shape.Type != typeof(StatsData) || member.Name == nameof(stats.Health)) continue;
            ref var stat = ref *(StatsData*)((byte*)&stats + member.Offset);
            var key = (entity, member.Name);
            if (!previousValues.TryGetValue(key, out var firstValue))
            {
                // Starts from the plain value rather than the modified one, so a bonus that is
                // already active in the first tick is still noticed.
                firstValue = stat.Value;
                previousValues[key] = firstValue;
            }
            Fp change = FpMath.Abs(stat.ModifiedValue - firstValue);
            // The physical damage also includes the base damage, so a percentage has to be taken
            // of the sum.
            Fp baseValue = FpMath.Abs(member.Name == nameof(stats.PhysicalDamage)
                ? firstValue + stats.BaseDamage.Value : firstValue);
            if (change == 0) continue;
            RecordDuration(frame, key);
            amounts.Add(change.ToDouble());
            // The change itself is added as a share too, because some stats are fractions already.
            // A stat that goes from 100 to 120 adds the amount 20 and the shares 20 and 0.2.
            AddShare(change);
            if (baseValue != 0) AddShare(change / baseValue);
        }
    }

    /// <summary>Records speed, attack speed and temporary bonuses, which are calculated again in each tick.</summary>
    void RecordSpeeds(Frame frame, EntityRef entity)
    {
        var controller = frame.Find<KCC>(entity);
        // Must come before the comparison below, which reads the first speed stored by this call
        // and would throw without it.
        if (controller != null) RecordChange(frame, (entity, "speed"), controller->MaxSpeed, isRelative: true);
        if (controller != null && controller->MaxSpeed < previousValues[(entity, "speed")])
            RecordDuration(frame, (entity, Slow));
        var abilities = frame.Find<Abilities>(entity);
        if (abilities != null)
            foreach (ref var ability in frame.Open(abilities->Abilitys))
                if (ability is { CompositeAnimation.State: CompositeAnimationState.Loop,
                    AnimationPlayTime: var remainingTime }
                    && remainingTime > 0) RecordDuration(frame, (entity, ability.Type));
        var attack = abilities == null ? null : abilities->GetAbility(frame, AbilityType.Attack);
        // This factor is already a share, so its difference is taken as it is and not divided by
        // the first value.
        if (attack != null) RecordChange(frame, (entity, "attack speed"), attack->ReductionFactor, isRelative: false);
        ref var stats = ref frame.Get<CharacterData>(entity).BaseStats;
        RecordChange(frame, (entity, "armour"), stats.PhysicalResistance.ViewModifier, isRelative: false);
        RecordChange(frame, (entity, "strength"), stats.PhysicalDamage.ViewModifier, isRelative: false);
    }

    void RecordChange(Frame frame, (EntityRef, string) key, Fp value, bool isRelative)
    {
        if (!previousValues.TryGetValue(key, out var firstValue))
        {
            firstValue = value;
            previousValues[key] = firstValue;
        }
        Fp change = FpMath.Abs(value - firstValue);
        if (change == 0) return;
        RecordDuration(frame, key);
        amounts.Add(change.ToDouble());
        // A speed that rises from 4 to 5 gives a share of 0.25. Without `isRelative`, the
        // difference of 1 is used itself.
        AddShare(isRelative ? Fp.SafeDiv(change, firstValue) : change);
    }

    void AddShare(Fp share) => shares.Add(share.ToDouble());

    void RecordDuration(Frame frame, object key)
    {
        // Keeps the start tick if the key is already being followed. A caller must repeat this in
        // each tick, since a gap ends the duration and the next call starts a new one.
        startTicks.TryAdd(key, frame.Tick);
        lastTicks[key] = frame.Tick;
    }
}
