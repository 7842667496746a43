/*
 * Looks for skill objects whose behaviors and effects don't work together. A first pass over all
 * prototypes collects the objects that passives keep alive, and a second one checks each object
 * that has ItemData. For an object, Check sums up the behaviors in a few flags and passes some of
 * them to CheckEffects, since many effects work just with a certain behavior. CheckEffects can in
 * turn find that the object ends, so the test for endless objects comes after it.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks skill objects for mistakes that are hard to find in a match.</summary>
sealed unsafe class ObjectCheck(DataFolder data, PrototypeReader prototypes)
{
    /// <summary>
    /// Maximum duration of a control state, in seconds. Players don't want to lose control of their hero for longer.
    /// </summary>
    static readonly Fp MaxStateSeconds = (Fp)1.3;

    /// <summary>
    /// Ids of the objects that may lack an end. They must all be known before the first Check.
    /// </summary>
    readonly HashSet<long> endlessObjects = [];

    public void Run()
    {
        // Needs its own pass, because an object can come before the unit whose passive uses it.
        foreach (var prototype in data.Assets.All<EntityPrototype>()) FindEndless(prototype);
        foreach (var prototype in data.Assets.All<EntityPrototype>())
        {
            var item = prototype.Find<ItemData>();
            if (item != null && !prototype.Name.StartsWith("shared/")) Check(prototype, item);
        }
    }

    /// <summary>Finds the objects that passives keep on a unit. They don't need an end.</summary>
    void FindEndless(EntityPrototype prototype)
    {
        var abilities = prototype.Find<Abilities>();
        if (abilities != null) endlessObjects.Add(abilities->Passive.PassiveEffectPrototype.Id);
        var passive = prototype.Find<PassiveAbility>();
        if (passive == null) return;
        ref var kind = ref passive->Passive;
        // Field tells which member of the passive is in use. A new kind of passive that keeps an
        // object on its unit needs a case here, or its object is reported as never ending.
        endlessObjects.Add(kind.Field switch
        {
            PassiveAbilityData.TIDEPOWER => kind.TidePower.ProjectilePrototype.Id,
            PassiveAbilityData.POLARICE => kind.PolarIce.ProjectilePrototype.Id,
            PassiveAbilityData.DESOLATION => kind.Desolation.MarkPrototype.Id,
            _ => 0,
        });
    }

    void Check(EntityPrototype prototype, ItemData* item)
    {
        if (item->ItemLevel != -1 || item->AscriptionAbilityLevel != -1)
            ReportError(prototype,
                "an object's levels must start at -1, or its effects lack one level; base it on shared/object",
                "ItemData");
        // The flags are filled over the whole list before they are used, so the order of the
        // behaviors doesn't matter.
        bool follows = false;
        bool ends = false;
        bool hasLifetime = false;
        bool touches = false;
        bool touchesEveryTick = false;
        bool hasTarget = false;
        bool touchesWallOnce = false;
        foreach (ref var behavior in prototype.Open(item->BehaviorData))
            switch (behavior.Field)
            {
                case BehaviorData.FOLLOW:
                    follows = true;
                    break;
                case BehaviorData.TIMEDDESTROY:
                    ends = true;
                    hasLifetime = true;
                    break;
                case BehaviorData.APPLYONTOUCH:
                    touches = true;
                    // Trigger touches in every tick that contact lasts, TriggerEnter just when it
                    // begins. The operator |= keeps what an earlier behavior has set.
                    touchesEveryTick |= behavior.ApplyOnTouch.TouchType == CollisionType.Trigger;
                    touchesWallOnce |= behavior.ApplyOnTouch.TouchType == CollisionType.TriggerEnter
                        && behavior.ApplyOnTouch.Conditions.HasFlag(BehaviorConditions.Building);
                    ends |= behavior.ApplyOnTouch.Conditions.HasFlag(BehaviorConditions.Destroy);
                    break;
                case BehaviorData.APPLYWHENCLOSE:
                    hasTarget = true;
                    ends |= behavior.ApplyWhenClose.Conditions.HasFlag(BehaviorConditions.Destroy);
                    break;
                case BehaviorData.INSTANTIATEONTOUCH:
                    touches = true;
                    ends |= behavior.InstantiateOnTouch.Conditions.HasFlag(BehaviorConditions.Destroy);
                    break;
                case BehaviorData.APPLYONTIME:
                    touches = true;
                    // Concerns objects that apply their effects a single time: 0.04 is reported,
                    // while a looping object gets further chances.
                    if (!behavior.ApplyOnTime.IsLoopApply && behavior.ApplyOnTime.TimedApply < (Fp)0.05)
                        ReportError(prototype,
                            "TimedApply must be at least 0.05: an object touches nobody in its first ticks",
                            "ItemData", "BehaviorData");
                    break;
                case BehaviorData.EJECTION:
                    touches = true;
                    break;
            }
        var body = prototype.Find<PhysicsCollider2D>();
        if (touches && body == null)
            ReportError(prototype, "an object that touches units needs a body; base it on shared/area", "ItemData",
                "BehaviorData");
        // An object without a body has been reported above if it touches units, so this test just
        // skips it.
        if (touchesWallOnce && body != null && body->Radius > ItemData.WallRadius)
            ReportError(prototype,
                "the Radius must be 0.33 at most, or the first contact with a wall is too far away to count",
                "PhysicsCollider2D", "Radius");
        // Datas belongs to MULTIENTITY and is read for that kind alone.
        if (item->entityCount.Field == EntityCount.MULTIENTITY
            && prototype.Open(item->entityCount.multiEntity.Datas).Count == 0)
            ReportError(prototype, "an emitter needs at least one slot in Datas", "ItemData", "entityCount");
        // The slow gets lost on objects that both follow and have a lifetime, so the two flags are
        // passed as one. The effects can set ends, so this call must stay before the next test.
        CheckEffects(prototype, item, follows && hasLifetime, touchesEveryTick, hasTarget, ref ends);
        // An object needs no end if a passive keeps it or if it stands on the map from the start.
        if (!ends && !endlessObjects.Contains(prototype.Id) && !IsOnMap(prototype))
            ReportError(prototype, "this object never ends; give it a TIMEDDESTROY or the condition Destroy",
                "ItemData", "BehaviorData");
    }

    /// <summary>
    /// Compares ids with the entities placed in the lanes. Without lanes, no object counts as
    /// placed.
    /// </summary>
    bool IsOnMap(EntityPrototype prototype) =>
        data.Assets.Find<LanePaths>("map/lanes") is { } lanes
            && lanes.Entities.Any(e => e.Prototype.Id == prototype.Id);

    /// <summary>
    /// Goes through the effects in their order in the list, which matters for the bonus and for
    /// critical hits. Sets ends if an effect ends the object, and otherwise leaves it as it is.
    /// </summary>
    void CheckEffects(EntityPrototype prototype, ItemData* item, bool followsForAWhile, bool touchesEveryTick,
        bool hasTarget, ref bool ends)
    {
        // -1 means not found. The first damage is kept, but of several slows the last.
        int index = -1, firstDamageIndex = -1, slowIndex = -1;
        foreach (ref var effect in prototype.Open(item->Active))
        {
            index++;
            switch (effect.Field)
            {
                case EffectData.STATS:
                    ref var stats = ref effect.Stats;
                    // A Health value of 0 counts as damage too.
                    if (stats.Type == StatsType.Health && stats.Value <= 0 && firstDamageIndex < 0)
                        firstDamageIndex = index;
                    if (stats.Type == StatsType.Speed && stats.Value < 0) slowIndex = index;
                    // The product is negative just if the signs differ: -50 with -10 gives 500 and
                    // passes, -50 with 10 gives -500 and is reported. A 0 in either passes.
                    if (stats.Type == StatsType.Health && stats.Value * stats.AddPerLevel < 0)
                        ReportAt(index, "Value and AddPerLevel need the same sign: damage is negative in both, "
                            + "healing positive", "STATS", "AddPerLevel");
                    // The pattern with "or" binds more tightly than &&, so hasTarget applies to
                    // both types of damage. It is set by APPLYWHENCLOSE.
                    if (stats.DamageType is DamageType.PercentagePhysical or DamageType.PercentageMagic && !hasTarget)
                        ReportAt(index, "this type of damage only works for one unit; "
                            + "send a separate object to each, based on shared/hit");
                    // A Modifier needs both the flag and a touch in every tick. The two are tested
                    // separately, so one effect can get two errors.
                    if (stats.ValueType == StatsValue.Modifier && !stats.Flags.HasFlag(EffectFlags.MultipleShots))
                        ReportAt(index, "a Modifier lasts one tick; add the flag MultipleShots to renew it");
                    if (stats.ValueType == StatsValue.Modifier && !touchesEveryTick)
                        ReportAt(index, "a Modifier lasts one tick; renew it with an APPLYONTOUCH of type Trigger");
                    break;
                case EffectData.STRENGTHENABILITY when !touchesEveryTick:
                    ReportAt(index, "strengthening lasts one tick; renew it with an APPLYONTOUCH of type Trigger");
                    break;
                case EffectData.AIRBORNE when effect.Airborne.AirborneGravity >= 0:
                    ReportAt(index, "AirborneGravity must be negative, or the unit never comes down");
                    break;
                case EffectData.STUNNED when effect.Stunned.StunnedTime > MaxStateSeconds:
                    ReportAt(index, $"a stun may last {MaxStateSeconds} s at most");
                    break;
                case EffectData.PLAYERSTATEEFFECT:
                    ref var state = ref effect.PlayerStateEffect;
                    // These states don't take control away from the player, so they may last
                    // longer: SpeedUp for 5 s passes, but a state outside this list is reported
                    // from just above the maximum.
                    bool isLabel = state.State is PlayerState.SpeedUp or PlayerState.SlowDown
                        or PlayerState.SuperArmor or PlayerState.PhysicalImmunity;
                    if (!isLabel && state.PlayerStateTime > MaxStateSeconds)
                        ReportAt(index, $"{state.State} may last {MaxStateSeconds} s at most");
                    break;
                case EffectData.MARK:
                    ends = true;   // the object ends with its mark
                    break;
                // At this point firstDamageIndex knows just the effects further up in the list, so
                // the test asks whether damage came earlier. CRITICALHIT below asks the opposite.
                case EffectData.BONUSOFENEMYUNITSINRANGE when firstDamageIndex >= 0:
                    ReportAt(index, "the bonus for enemies in range must come before the damage");
                    break;
                case EffectData.CRITICALHIT when firstDamageIndex < 0:
                    ReportAt(index, "the effect of critical hits must come after the damage");
                    break;
            }
        }
        // Stands after the loop because the slow and the damage can come in either order.
        if (followsForAWhile && firstDamageIndex >= 0 && slowIndex >= 0)
            ReportAt(slowIndex,
                "an object that follows a unit and damages it loses its slow; put the slow on a separate object");

        // Builds the path from the effect's position: index 2 with "STATS" becomes ItemData,
        // Active, 2, STATS.
        void ReportAt(int effect, string fix, params ReadOnlySpan<string> path) =>
            ReportError(prototype, fix, ["ItemData", "Active", effect.ToString(), .. path]);
    }

    /// <summary>
    /// Finds the place in the data files by the path and puts the object's name before the message.
    /// </summary>
    void ReportError(EntityPrototype prototype, string fix, params ReadOnlySpan<string> path) =>
        data.ReportError(prototypes.FindSource(prototype, path), $"{prototype}: {fix}");
}
