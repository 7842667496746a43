using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>An effect that a skill object has on the units that it reaches.</summary>
[Union]
public partial struct EffectData
{
    [UnscopedRef] public partial ref StatsEffect Stats { get; }
    [UnscopedRef] public partial ref TractionForceEffect Force { get; }
    [UnscopedRef] public partial ref AirborneEffect Airborne { get; }
    [UnscopedRef] public partial ref SpurtingEffect Spurting { get; }
    [UnscopedRef] public partial ref StunnedEffect Stunned { get; }
    [UnscopedRef] public partial ref StrikeEffect Strike { get; }
    [UnscopedRef] public partial ref CriticalHitEffect CriticalHit { get; }
    [UnscopedRef] public partial ref StrengthenAbilityEffect StrengthenAbility { get; }
    [UnscopedRef] public partial ref ChainEffect Chain { get; }
    [UnscopedRef] public partial ref PlayerStateEffect PlayerStateEffect { get; }
    [UnscopedRef] public partial ref AdditionalDamageEffect AdditionalDamage { get; }
    [UnscopedRef] public partial ref MarkEffect Mark { get; }
    [UnscopedRef] public partial ref TriggerMarkEffect TriggerMark { get; }
    [UnscopedRef] public partial ref ResetCDEffect ResetCD { get; }
    [UnscopedRef] public partial ref ApplyTimedDestroyEffect ApplyTimedDestroy { get; }
    [UnscopedRef] public partial ref BonusOfEnemyUnitsInRangeEffect BonusOfEnemyUnitsInRange { get; }
    [UnscopedRef] public partial ref TriggerAbilityEffect TriggerAbility { get; }
    [UnscopedRef] public partial ref SecondFormEffect SecondForm { get; }
    [UnscopedRef] public partial ref RefractiveDamageEffect RefractiveDamage { get; }
}

[Record]
public partial struct StatsEffect
{
    /// <summary>
    /// Type of the damage. With a Percentage type, Value is a share of the stat or of the maximum health.
    /// </summary>
    public DamageType DamageType;

    /// <summary>Whether the effect has acted.</summary>
    [State] public bool Applied;
    /// <summary>Whether the cooldown of the basic attack has been adjusted to the new attack speed.</summary>
    [State] public bool HasRefreshAttackSpeed;

    /// <summary>Whether units that return damage ignore this damage.</summary>
    public bool IsRefractiveDamage;

    /// <summary>Stat to change. Damage and healing change Health.</summary>
    public StatsType Type;

    /// <summary>
    /// Part of the stat to change: its value, its maximum, or the modifier, which only lasts for one tick.
    /// </summary>
    public StatsValue ValueType;

    /// <summary>Object that appears on the affected unit unless it has full health.</summary>
    public AssetRefEntityPrototype RecoveryEffect;

    /// <summary>
    /// Without a flag, the effect acts once. Second: it acts every Time seconds. Continuous: it acts in every tick, and
    /// Value is the amount per second. MultipleShots: it acts with the full Value each time. Restore: the change is
    /// undone at the end.
    /// </summary>
    public EffectFlags Flags;

    /// <summary>Total change so far, which is undone at the end. For a shield: what is left of it.</summary>
    [State] public Fp Accumulated;

    /// <summary>Added to Value for each level above the first. Negative for damage.</summary>
    public Fp AddPerLevel;

    /// <summary>Change of a speed effect per second. Positive: a slow wears off.</summary>
    public Fp Attenuation;

    /// <summary>Strength of equipment skills that this hit triggers. 0: as set for the skill object.</summary>
    public Fp EquipmentEffectBonus;

    /// <summary>Share of magic resistance that the effect ignores.</summary>
    public Fp MagicPierceThroughPercentage;

    /// <summary>Share of physical resistance that the effect ignores.</summary>
    public Fp PhysicalPierceThroughPercentage;

    /// <summary>Seconds between two hits, with the flag Second.</summary>
    public Fp Time;

    /// <summary>With the flag Second: seconds until the effect acts again.</summary>
    [State] public Fp Timed;

    /// <summary>Amount. Negative for damage, positive for healing.</summary>
    public Fp Value;

    /// <summary>
    /// Effects that a hit can trigger, as a basic attack does: critical hits, lifesteal and equipment skills.
    /// </summary>
    public TriggerEffect TriggerEffect;

    /// <summary>Stat of the owner that increases the amount.</summary>
    public AttributeBonus AttributeBonus;
}

[Record]
public partial struct TractionForceEffect
{
    /// <summary>Whether the effect has acted. Nothing reads it.</summary>
    [State] public bool IsApply;

    /// <summary>
    /// Whether the effect pushes units in the direction of flight instead of pulling them to the starting point.
    /// </summary>
    public bool IsFireDirection;

    /// <summary>Whether the effect is switched off, so that it moves nobody.</summary>
    public bool IsForceOwner;

    /// <summary>Whether the effect also moves units that are immune to magic control.</summary>
    public bool NotImmune;

    /// <summary>The last unit that the effect has reached. Nothing reads it.</summary>
    [State] public EntityRef Target;

    /// <summary>Added to Intensity for each level above the first.</summary>
    public Fp AddPerLevel;

    /// <summary>Tick in which the effect last acted. Nothing reads it.</summary>
    [State] public Fp ApplyTime;

    /// <summary>Speed of the pull or push in units per second, in each tick in which the effect acts.</summary>
    public Fp Intensity;

    /// <summary>
    /// Distance from the starting point at which the pull ends. The object starts at its owner's position.
    /// </summary>
    public Fp MinDistance;
}

[Record]
public partial struct AirborneEffect
{
    /// <summary>Kind of control, physical or magic. Units that are immune to it stay on the ground.</summary>
    public DamageType DamageType;

    /// <summary>Change of the vertical speed per second. Must be negative, or the unit isn't knocked up.</summary>
    public Fp AirborneGravity;

    /// <summary>Vertical speed at the start.</summary>
    public Fp AirbornePower;

    /// <summary>Seconds that the unit stays at the top.</summary>
    public Fp AirborneTime;
}

[Record]
public partial struct SpurtingEffect
{
    /// <summary>Object sent to the enemies around the unit that was hit.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Distance from the unit that was hit within which the objects reach enemies.</summary>
    public Fp SpurtingRange;
}

/// <summary>Stuns a unit.</summary>
[Record]
public partial struct StunnedEffect
{
    /// <summary>Kind of control, physical or magic. Units that are immune to it aren't stunned.</summary>
    public DamageType DamageType;

    /// <summary>Whether the effect has stunned a unit.</summary>
    [State] public bool Applied;

    /// <summary>Whether only the first unit reached is stunned.</summary>
    public bool IsTriggerOnlyOnce;

    /// <summary>Duration in seconds, reduced by the unit's toughness.</summary>
    public Fp StunnedTime;
}

[Record]
public partial struct StrikeEffect
{
    /// <summary>Whether the effect has acted.</summary>
    [State] public bool Applied;

    /// <summary>Whether only the first unit reached shakes.</summary>
    public bool IsTriggerOnlyOnce;

    /// <summary>How the unit moves on screen.</summary>
    public StrikeEffectType Type;
}

[Record]
public partial struct CriticalHitEffect
{
    /// <summary>Object sent to a unit that takes a critical hit. Only one exists at a time.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Added to the owner's chance of a critical hit. 0.2: 20 %.</summary>
    public Fp AddCriticalHitProbability;

    /// <summary>Added to the owner's maximum damage multiplier of critical hits.</summary>
    public Fp AddMaxCriticalHitEffect;

    /// <summary>Added to the owner's minimum damage multiplier of critical hits.</summary>
    public Fp AddMinCriticalHitEffect;
}

[Record]
public partial struct StrengthenAbilityEffect
{
    /// <summary>Ability that is replaced with its strengthened form: the basic attack or one of the skills.</summary>
    public AbilityType Type;

    /// <summary>Whether the effect has acted.</summary>
    [State] public bool IsApply;

    /// <summary>Whether the strengthened form can be cast several times while the effect lasts.</summary>
    public bool IsManyTimesStrengtheningAbility;
}

[Record]
public partial struct ChainEffect
{
    /// <summary>Whether the object is dragging a unit.</summary>
    [State] public bool IsApply;
    /// <summary>Whether the object at the end has appeared.</summary>
    [State] public bool IsEnd;

    /// <summary>Object that appears when the unit has been dragged to the end.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Target;

    /// <summary>Distance at which dragging ends, measured from the owner's position at the first hit.</summary>
    public Fp MinDistance;

    /// <summary>Position of the owner when the unit was hit.</summary>
    [State] public FpVec2 OwnerPos;
}

[Record]
public partial struct PlayerStateEffect
{
    /// <summary>State of the unit. Normal ends all control states instead.</summary>
    public PlayerState State;

    /// <summary>Duration in seconds.</summary>
    public Fp PlayerStateTime;
}

[Record]
public partial struct AdditionalDamageEffect
{
    /// <summary>Type of the additional damage.</summary>
    public DamageType DamageType;

    /// <summary>Duration in seconds.</summary>
    public Fp Time;

    /// <summary>
    /// Damage added to each hit, as a negative number. With the type Percentage, a positive share of the target's
    /// maximum health.
    /// </summary>
    public Fp Value;
}

[Record]
public partial struct MarkEffect
{
    /// <summary>Type of the mark. A unit can have one of each type.</summary>
    public MarkType MarkType;

    /// <summary>Whether the mark has been set.</summary>
    [State] public bool IsApply;

    /// <summary>Whether the mark disappears when it is triggered.</summary>
    public bool TriggerOnce;

    [State] public EntityRef Owner;
    [State] public EntityRef Target;

    /// <summary>Duration in seconds.</summary>
    public Fp Time;

    /// <summary>Seconds until the mark disappears.</summary>
    [State] public Fp Timer;
}

[Record]
public partial struct TriggerMarkEffect
{
    /// <summary>Type of the marks to trigger.</summary>
    public MarkType MarkType;

    /// <summary>Objects spawned for each mark.</summary>
    public ListOf<ProjectileData> ProjectileDatas;
}

[Record]
public partial struct ResetCDEffect
{
    /// <summary>Ability whose cooldown ends.</summary>
    public AbilityType Type;
}

[Record]
public partial struct ApplyTimedDestroyEffect
{
    /// <summary>Ability whose skill object ends.</summary>
    public AbilityType Type;
}

[Record]
public partial struct BonusOfEnemyUnitsInRangeEffect
{
    /// <summary>Tick in which the enemies were last counted.</summary>
    [State] public Fp ApplyFrame;
    [State] public Fp EnemyCount;
    /// <summary>Damage without the bonus for enemies.</summary>
    [State] public Fp InitValue;

    /// <summary>Damage added for each enemy, as a share of the owner's attack.</summary>
    public Fp PhysicBonus;

    /// <summary>Distance from the owner within which enemies count.</summary>
    public Fp Range;
}

[Record]
public partial struct TriggerAbilityEffect
{
    /// <summary>Ability whose dash is used.</summary>
    public AbilityType Type;

    /// <summary>Speed of the dash in units per second.</summary>
    public Fp MoveSpeed;
}

[Record]
public partial struct SecondFormEffect
{
    /// <summary>True: changes the hero to its second form. False: changes it back.</summary>
    public bool IsSecondForm;
}

[Record]
public partial struct RefractiveDamageEffect
{
    /// <summary>Whether the visual effect has appeared in this tick.</summary>
    [State] public bool IsFxApplied;

    /// <summary>Visual effect on each enemy. It appears every few ticks at most.</summary>
    public AssetRefEntityPrototype FxProjectilePrototype;

    /// <summary>Object that deals the damage to each enemy.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Owner;

    /// <summary>Added to Value for each level above the first.</summary>
    public Fp AddPerLevel;

    /// <summary>Tick in which the visual effect last appeared.</summary>
    [State] public Fp ApplyTime;

    /// <summary>
    /// Beyond AttenuationRange, the damage is multiplied by Attenuation x (Range + AttenuationRange - distance).
    /// </summary>
    public Fp Attenuation;

    /// <summary>Distance within which enemies take the full damage.</summary>
    public Fp AttenuationRange;

    /// <summary>Distance within which enemies take damage.</summary>
    public Fp Range;

    /// <summary>Share of the damage taken that is returned.</summary>
    public Fp Value;
}

/// <summary>Stat of the owner that increases an effect.</summary>
[Union]
public partial struct AttributeBonus
{
    [UnscopedRef] public partial ref PhysicalBonus Physical { get; }
    [UnscopedRef] public partial ref MagicBonus Magic { get; }
    [UnscopedRef] public partial ref MaxHealthBonus MaxHealth { get; }
    [UnscopedRef] public partial ref PhysicalMagicBonus PhysicalMagic { get; }
    /// <summary>The effect grows with the health that the owner has lost, not the target.</summary>
    [UnscopedRef] public partial ref TargetHasLostHealthBonus TargetHasLostHealth { get; }
}

/// <summary>The effect grows with physical attack.</summary>
[Record]
public partial struct PhysicalBonus
{
    /// <summary>Share of the owner's physical attack that is added. 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>The effect grows with magic attack.</summary>
[Record]
public partial struct MagicBonus
{
    /// <summary>Share of the owner's magic attack that is added. 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>The effect grows with maximum health.</summary>
[Record]
public partial struct MaxHealthBonus
{
    /// <summary>Share of the owner's maximum health that is added. 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>The effect grows with physical and magic attack.</summary>
[Record]
public partial struct PhysicalMagicBonus
{
    /// <summary>Share of the owner's magic attack that is added. 0 counts as 1.</summary>
    public Fp MagicValue;

    /// <summary>Share of the owner's physical attack that is added. 0 counts as 1.</summary>
    public Fp PhysicalValue;
}

/// <summary>The effect grows with the health that the owner has lost.</summary>
[Record]
public partial struct TargetHasLostHealthBonus
{
    /// <summary>Share of the owner's lost health that is added. 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>Damage that is added to each hit of a unit for a time.</summary>
[Record, State]
public partial struct AdditionalDamageData
{
    public DamageType DamageType;
    public bool IsEnabled;
    /// <summary>Seconds until the additional damage ends.</summary>
    public Fp Time;
    /// <summary>
    /// Additional damage, as a negative number. With the type Percentage: a share of the victim's maximum health.
    /// </summary>
    public Fp Value;
}

/// <summary>Motion of a unit that has been knocked up.</summary>
[Record, State]
public partial struct AirborneData
{
    /// <summary>Whether the unit is in the air.</summary>
    public bool IsEnabled;
    /// <summary>Change of the vertical speed per second. Negative: downwards.</summary>
    public Fp AirborneGravity;
    /// <summary>Current vertical speed.</summary>
    public Fp AirbornePower;
    /// <summary>Seconds for which the unit stays at the top.</summary>
    public Fp AirborneTime;
    /// <summary>Current height above the ground.</summary>
    public Fp AirborneY;
}

/// <summary>A mark that a hero's skill has set on a unit.</summary>
[Record, State]
public partial struct MarkInfo
{
    public MarkType MarkType;
    /// <summary>Whether the mark disappears when it is triggered.</summary>
    public bool TriggerOnce;
    /// <summary>The hero who has set the mark.</summary>
    public EntityRef Owner;
    /// <summary>The marked unit.</summary>
    public EntityRef Target;

    /// <summary>The last skill object that has set the mark. The mark disappears with this object.</summary>
    public EntityRef Item;
}
