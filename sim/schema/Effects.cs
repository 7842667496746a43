using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What a skill object does to those whom it reaches.</summary>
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
    /// <summary>The kind of damage. With one of the Percentages the value is a share: of the stat, or of the greatest health.</summary>
    public DamageType DamageType;

    [State] public bool Applied;
    [State] public bool HasRefreshAttackSpeed;

    /// <summary>Who returns damage doesn't return this.</summary>
    public bool IsRefractiveDamage;

    /// <summary>The stat that it changes. Damage and healing change Health.</summary>
    public StatsType Type;

    /// <summary>What it changes of the stat: its value, its most, or only what is added to it in this tick.</summary>
    public StatsValue ValueType;

    /// <summary>Appears on whom it reaches, unless he is in full health.</summary>
    public AssetRefEntityPrototype RecoveryEffect;

    /// <summary>
    /// None acts once. Second acts in beats, Continuous in each tick by its part of a second, MultipleShots in full each time. Restore
    /// takes it back at the end.
    /// </summary>
    public EffectFlags Flags;

    [State] public Fp Accumulated;

    /// <summary>What each level above the first adds; negative for damage.</summary>
    public Fp AddPerLevel;

    /// <summary>By how much a change of speed grows in a second: positive lets a slow wear off.</summary>
    public Fp Attenuation;

    /// <summary>How strongly equipment works with this hit; 0: as with its object.</summary>
    public Fp EquipmentEffectBonus;

    /// <summary>The share of magic resistance that it ignores.</summary>
    public Fp MagicPierceThroughPercentage;

    /// <summary>The share of physical resistance that it ignores.</summary>
    public Fp PhysicalPierceThroughPercentage;

    /// <summary>Seconds of a beat, with the flag Second.</summary>
    public Fp Time;

    [State] public Fp Timed;

    /// <summary>By how much: damage is negative, healing positive.</summary>
    public Fp Value;

    /// <summary>What else it may bring, as a basic attack does: critical hits, lifesteal, the skills of equipment.</summary>
    public TriggerEffect TriggerEffect;

    /// <summary>What it grows with.</summary>
    public AttributeBonus AttributeBonus;
}

[Record]
public partial struct TractionForceEffect
{
    [State] public bool IsApply;

    /// <summary>It pushes along with the shot, not toward where that set out.</summary>
    public bool IsFireDirection;

    /// <summary>It finds its target and leaves it where it stands.</summary>
    public bool IsForceOwner;

    /// <summary>It pulls also who is free of magic control.</summary>
    public bool NotImmune;

    [State] public EntityRef Target;

    /// <summary>What each level above the first adds to the intensity.</summary>
    public Fp AddPerLevel;

    [State] public Fp ApplyTime;

    /// <summary>Units a second by which it pulls, for each tick in which it acts.</summary>
    public Fp Intensity;

    /// <summary>Nobody nearer to where the shot set out, which is its owner's place, is pulled.</summary>
    public Fp MinDistance;
}

[Record]
public partial struct AirborneEffect
{
    /// <summary>Physical or magic control: who is free of it stays on the ground.</summary>
    public DamageType DamageType;

    /// <summary>What the speed of the flight gains in a second; negative, or nobody takes off.</summary>
    public Fp AirborneGravity;

    /// <summary>The speed with which he takes off.</summary>
    public Fp AirbornePower;

    /// <summary>Seconds at the top of his flight.</summary>
    public Fp AirborneTime;
}

[Record]
public partial struct SpurtingEffect
{
    /// <summary>Sent to each other foe around the one who was hit.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>How near to him they have to be.</summary>
    public Fp SpurtingRange;
}

/// <summary>Stuns a unit.</summary>
[Record]
public partial struct StunnedEffect
{
    /// <summary>Physical or magic control: who is free of it isn't stunned.</summary>
    public DamageType DamageType;

    [State] public bool Applied;

    /// <summary>Only the first whom it reaches is stunned.</summary>
    public bool IsTriggerOnlyOnce;

    /// <summary>Seconds, less the toughness of who is stunned.</summary>
    public Fp StunnedTime;
}

[Record]
public partial struct StrikeEffect
{
    [State] public bool Applied;

    /// <summary>It shakes once, however many it reaches.</summary>
    public bool IsTriggerOnlyOnce;

    /// <summary>How the picture moves.</summary>
    public StrikeEffectType Type;
}

[Record]
public partial struct CriticalHitEffect
{
    /// <summary>Follows a critical hit; there is one at a time.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Added to the owner's chance of a critical hit: 0.2 is 20 %.</summary>
    public Fp AddCriticalHitProbability;

    /// <summary>Added to the most by which his critical hits are multiplied.</summary>
    public Fp AddMaxCriticalHitEffect;

    /// <summary>Added to the least by which his critical hits are multiplied.</summary>
    public Fp AddMinCriticalHitEffect;
}

[Record]
public partial struct StrengthenAbilityEffect
{
    /// <summary>The ability that is cast in its strengthened form: the attack or one of the skills.</summary>
    public AbilityType Type;

    [State] public bool IsApply;

    /// <summary>That form may be cast several times while this lasts.</summary>
    public bool IsManyTimesStrengtheningAbility;
}

[Record]
public partial struct ChainEffect
{
    [State] public bool IsApply;
    [State] public bool IsEnd;

    /// <summary>Appears when the way is at its end.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Target;

    /// <summary>So near to where the owner stood the way ends.</summary>
    public Fp MinDistance;

    [State] public FpVec2 OwnerPos;
}

[Record]
public partial struct PlayerStateEffect
{
    /// <summary>Normal frees from whatever holds the unit.</summary>
    public PlayerState State;

    /// <summary>For how many seconds.</summary>
    public Fp PlayerStateTime;
}

[Record]
public partial struct AdditionalDamageEffect
{
    /// <summary>The kind of what is added.</summary>
    public DamageType DamageType;

    /// <summary>For how many seconds.</summary>
    public Fp Time;

    /// <summary>What each blow gains; damage is negative.</summary>
    public Fp Value;
}

[Record]
public partial struct MarkEffect
{
    /// <summary>The kind of mark; a unit has one of each.</summary>
    public MarkType MarkType;

    [State] public bool IsApply;

    /// <summary>It is gone when it has been used.</summary>
    public bool TriggerOnce;

    [State] public EntityRef Owner;
    [State] public EntityRef Target;

    /// <summary>For how many seconds it lasts.</summary>
    public Fp Time;

    [State] public Fp Timer;
}

[Record]
public partial struct TriggerMarkEffect
{
    /// <summary>The marks that it uses up.</summary>
    public MarkType MarkType;

    /// <summary>Sent out for each of them.</summary>
    public ListOf<ProjectileData> ProjectileDatas;
}

[Record]
public partial struct ResetCDEffect
{
    /// <summary>The ability that is ready again.</summary>
    public AbilityType Type;
}

[Record]
public partial struct ApplyTimedDestroyEffect
{
    /// <summary>The ability whose object ends.</summary>
    public AbilityType Type;
}

[Record]
public partial struct BonusOfEnemyUnitsInRangeEffect
{
    [State] public Fp ApplyFrame;
    [State] public Fp EnemyCount;
    [State] public Fp InitValue;

    /// <summary>What each foe adds: a share of the owner's attack.</summary>
    public Fp PhysicBonus;

    /// <summary>How near to the owner they have to be.</summary>
    public Fp Range;
}

[Record]
public partial struct TriggerAbilityEffect
{
    /// <summary>The ability whose dash is used.</summary>
    public AbilityType Type;

    /// <summary>Units a second.</summary>
    public Fp MoveSpeed;
}

[Record]
public partial struct SecondFormEffect
{
    /// <summary>True: into the second form; false: back.</summary>
    public bool IsSecondForm;
}

[Record]
public partial struct RefractiveDamageEffect
{
    [State] public bool IsFxApplied;

    /// <summary>Shown on each foe, though not in every tick.</summary>
    public AssetRefEntityPrototype FxProjectilePrototype;

    /// <summary>Brings each foe his damage.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef Owner;

    /// <summary>What each level above the first adds to the value.</summary>
    public Fp AddPerLevel;

    [State] public Fp ApplyTime;

    /// <summary>Beyond AttenuationRange: the share that is left for each unit that a foe stands nearer than the edge.</summary>
    public Fp Attenuation;

    /// <summary>Up to here foes get all of it.</summary>
    public Fp AttenuationRange;

    /// <summary>How near foes have to be.</summary>
    public Fp Range;

    /// <summary>The share of the damage taken that is returned.</summary>
    public Fp Value;
}

/// <summary>What an effect grows with.</summary>
[Union]
public partial struct AttributeBonus
{
    [UnscopedRef] public partial ref PhysicalBonus Physical { get; }
    [UnscopedRef] public partial ref MagicBonus Magic { get; }
    [UnscopedRef] public partial ref MaxHealthBonus MaxHealth { get; }
    [UnscopedRef] public partial ref PhysicalMagicBonus PhysicalMagic { get; }
    [UnscopedRef] public partial ref TargetHasLostHealthBonus TargetHasLostHealth { get; }
}

/// <summary>Grows with attack.</summary>
[Record]
public partial struct PhysicalBonus
{
    /// <summary>The share of the owner's attack that is added; 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>Grows with magic.</summary>
[Record]
public partial struct MagicBonus
{
    /// <summary>The share of the owner's magic that is added; 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>Grows with the greatest health.</summary>
[Record]
public partial struct MaxHealthBonus
{
    /// <summary>The share of the owner's greatest health that is added; 0 counts as 1.</summary>
    public Fp Value;
}

/// <summary>Grows with attack and magic.</summary>
[Record]
public partial struct PhysicalMagicBonus
{
    /// <summary>The share of the owner's magic that is added; 0 counts as 1.</summary>
    public Fp MagicValue;

    /// <summary>The share of the owner's attack that is added; 0 counts as 1.</summary>
    public Fp PhysicalValue;
}

/// <summary>Grows with the health that the owner misses.</summary>
[Record]
public partial struct TargetHasLostHealthBonus
{
    /// <summary>The share of the health that the owner misses; 0 counts as 1.</summary>
    public Fp Value;
}

[Record, State]
public partial struct AdditionalDamageData
{
    public DamageType DamageType;
    public bool IsEnabled;
    public Fp Time;
    public Fp Value;
}

[Record, State]
public partial struct AirborneData
{
    public bool IsEnabled;
    public Fp AirborneGravity;
    public Fp AirbornePower;
    public Fp AirborneTime;
    public Fp AirborneY;
}

[Record, State]
public partial struct MarkInfo
{
    public MarkType MarkType;
    public bool TriggerOnce;
    public EntityRef Owner;
    public EntityRef Target;

    /// <summary>The skill object that keeps it up: the last one that hit.</summary>
    public EntityRef Item;
}
