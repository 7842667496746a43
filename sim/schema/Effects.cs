using System.Diagnostics.CodeAnalysis;
using Velmora.Simulation;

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
    public DamageType DamageType;
    public bool Applied;
    public bool HasRefreshAttackSpeed;
    public bool IsRefractiveDamage;
    public StatsType Type;
    public StatsValue ValueType;
    public AssetRefEntityPrototype RecoveryEffect;
    public EffectFlags Flags;
    public Fp Accumulated;
    public Fp AddPerLevel;
    public Fp Attenuation;
    public Fp EquipmentEffectBonus;
    public Fp MagicPierceThroughPercentage;
    public Fp PhysicalPierceThroughPercentage;
    public Fp Time;
    public Fp Timed;
    public Fp Value;
    public TriggerEffect TriggerEffect;
    public AttributeBonus AttributeBonus;
}

[Record]
public partial struct TractionForceEffect
{
    public bool IsApply;
    public bool IsFireDirection;
    public bool IsForceOwner;
    public bool NotImmune;
    public EntityRef Target;
    public Fp AddPerLevel;
    public Fp ApplyTime;
    public Fp Intensity;
    public Fp MinDistance;
}

[Record]
public partial struct AirborneEffect
{
    public DamageType DamageType;
    public Fp AirborneGravity;
    public Fp AirbornePower;
    public Fp AirborneTime;
}

[Record]
public partial struct SpurtingEffect
{
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp SpurtingRange;
}

[Record]
public partial struct StunnedEffect
{
    public DamageType DamageType;
    public bool Applied;
    public bool IsTriggerOnlyOnce;
    public Fp StunnedTime;
}

[Record]
public partial struct StrikeEffect
{
    public bool Applied;
    public bool IsTriggerOnlyOnce;
    public StrikeEffectType Type;
}

[Record]
public partial struct CriticalHitEffect
{
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp AddCriticalHitProbability;
    public Fp AddMaxCriticalHitEffect;
    public Fp AddMinCriticalHitEffect;
}

[Record]
public partial struct StrengthenAbilityEffect
{
    public AbilityType Type;
    public bool IsApply;
    public bool IsManyTimesStrengtheningAbility;
}

[Record]
public partial struct ChainEffect
{
    public bool IsApply;
    public bool IsEnd;
    public AssetRefEntityPrototype ProjectilePrototype;
    public EntityRef Target;
    public Fp MinDistance;
    public FpVec2 OwnerPos;
}

[Record]
public partial struct PlayerStateEffect
{
    public PlayerState State;
    public Fp PlayerStateTime;
}

[Record]
public partial struct AdditionalDamageEffect
{
    public DamageType DamageType;
    public Fp Time;
    public Fp Value;
}

[Record]
public partial struct MarkEffect
{
    public MarkType MarkType;
    public bool IsApply;
    public bool TriggerOnce;
    public EntityRef Owner;
    public EntityRef Target;
    public Fp Time;
    public Fp Timer;
}

[Record]
public partial struct TriggerMarkEffect
{
    public MarkType MarkType;
    public ListOf<ProjectileData> ProjectileDatas;
}

[Record]
public partial struct ResetCDEffect
{
    public AbilityType Type;
}

[Record]
public partial struct ApplyTimedDestroyEffect
{
    public AbilityType Type;
}

[Record]
public partial struct BonusOfEnemyUnitsInRangeEffect
{
    public Fp ApplyFrame;
    public Fp EnemyCount;
    public Fp InitValue;
    public Fp PhysicBonus;
    public Fp Range;
}

[Record]
public partial struct TriggerAbilityEffect
{
    public AbilityType Type;
    public Fp MoveSpeed;
}

[Record]
public partial struct SecondFormEffect
{
    public bool IsSecondForm;
}

[Record]
public partial struct RefractiveDamageEffect
{
    public bool IsFxApplied;
    public AssetRefEntityPrototype FxProjectilePrototype;
    public AssetRefEntityPrototype ProjectilePrototype;
    public EntityRef Owner;
    public Fp AddPerLevel;
    public Fp ApplyTime;
    public Fp Attenuation;
    public Fp AttenuationRange;
    public Fp Range;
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

[Record]
public partial struct PhysicalBonus
{
    public Fp Value;
}

[Record]
public partial struct MagicBonus
{
    public Fp Value;
}

[Record]
public partial struct MaxHealthBonus
{
    public Fp Value;
}

[Record]
public partial struct PhysicalMagicBonus
{
    public Fp MagicValue;
    public Fp PhysicalValue;
}

[Record]
public partial struct TargetHasLostHealthBonus
{
    public Fp Value;
}

[Record]
public partial struct AdditionalDamageData
{
    public DamageType DamageType;
    public bool IsEnabled;
    public Fp Time;
    public Fp Value;
}

[Record]
public partial struct AirborneData
{
    public bool IsEnabled;
    public Fp AirborneGravity;
    public Fp AirbornePower;
    public Fp AirborneTime;
    public Fp AirborneY;
}

[Record]
public partial struct MarkInfo
{
    public MarkType MarkType;
    public bool TriggerOnce;
    public EntityRef Owner;
    public EntityRef Target;

    /// <summary>The skill object that keeps it up: the last one that hit.</summary>
    public EntityRef Item;
}
