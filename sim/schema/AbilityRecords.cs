using System.Diagnostics.CodeAnalysis;
using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>What a unit can do.</summary>
[Component(2)]
public partial struct Abilities
{
    public byte ScheduleInterval;
    public int AutoAttackMode;
    public int MoveDirection;
    public bool IsAttackLockFixed;
    public bool IsAutoAttack;
    public ListOf<Ability> Abilitys;
    public ListOf<ReleaseAbilityData> ReleaseAbilityList;
    public ListOf<EntityRef> TargetInView;
    public EntityRef LockTarget;
    public EntityRef RecallProjectile;
    public EntityRef RecoveryProjectile;
    public Fp CurReleaseAbilityFrame;
    public Fp EndDriftAnimTime;
    public Fp EndOfPathFindingTime;
    public FpVec2 Direction;
    public PassiveData Passive;
    public Ability Recovery;
}

[Record]
public partial struct Ability
{
    public byte ProjectileCount;
    public AbilityState State;
    public AbilityType AscriptionAbilityType;
    public AbilityType OriginalType;
    public AbilityType StrengthenAbilityType;
    public AbilityType Type;
    public bool BlockMovement;
    public bool DisableOtherAbility;
    public bool DontWait;
    public bool IsApplyStrengtheningAbility;
    public bool IsFixedPosition;
    public bool IsFree;
    public bool IsHideHeroImage;
    public bool IsInterruptEntity;
    public bool IsJump;
    public bool IsMagicExemptionControl;
    public bool IsMagicImmunity;
    public bool IsManyTimesStrengtheningAbility;
    public bool IsPhysicsExemptionControl;
    public bool IsPhysicsImmunity;
    public bool IsShield;
    public bool IsStrengthen;
    public bool IsStrengthenChangeProjectile;
    public bool IsTrueDamageImmunity;
    public bool IsValidForTower;
    public bool KillingTargetAsOwner;
    public bool NotCalculateAnimationTime;

    /// <summary>It has taken effect, and cools down when its long animation ends.</summary>
    public bool OwesCooldown;
    public bool UnControlled;
    public SpreadType SpreadType;
    public AssetRefEntityPrototype ProjectilePrototype;
    public EntityRef CurrentProjectile;
    public EntityRef PathFindingTarget;
    public EntityRef Target;
    public Fp AbilityDuration;
    public Fp AnimationPlayTime;
    public Fp AnimationSpeed;
    public Fp AnimationStartFrame;
    public Fp AnimationTime;
    public Fp DelayInstantiateProjectile;
    public Fp DelayInstantiateProjectileTime;
    public Fp EnergyRequired;
    public Fp HealthBarHeight;
    public Fp MinAnimationTime;
    public Fp ReductionFactor;
    public Fp SpecialPassiveEffect;
    public Fp Spread;
    public FpVec2 AbilityPosition;
    public FpVec2 FireDirection;
    public SameTeamProjectileData SameTeamProjectile;
    public CompositeAnimationData CompositeAnimation;
    public CooldownBehavior TimeControl;
    public AbilityData Data;
    public DriftData Drift;
}

/// <summary>How an ability finds its target.</summary>
[Union]
public partial struct AbilityData
{
    [UnscopedRef] public partial ref AutoAbility AutoAbility { get; }
    [UnscopedRef] public partial ref SkillShot SkillShot { get; }
    [UnscopedRef] public partial ref RangeSkill RangeSkill { get; }
}

/// <summary>Picks its own target around the caster: minions, towers and bases.</summary>
[Record]
public partial struct AutoAbility
{
    public BehaviorConditions Conditions;
    public EntityRef Target;
    public Fp Range;
}

/// <summary>A shot in a direction or at a target that it finds.</summary>
[Record]
public partial struct SkillShot
{
    public AbilityType Type;
    public bool Directional;
    public bool Enabled;
    public bool IsAttackFollow;
    public bool IsAttackShift;
    public bool IsAutoFind;
    public bool IsOrdinaryAttack;
    public bool IsSetHeight;
    public bool IsViewLockTargetPrior;
    public EntityRef Target;
    public Fp AttackRange;
    public Fp SkillRange;
    public Fp ViewRange;
    public FpVec2 Direction;
    public FpVec2 StartPosition;
}

/// <summary>An area within range.</summary>
[Record]
public partial struct RangeSkill
{
    public bool Enabled;
    public bool IsAttackShift;
    public bool IsCancelIfNoTarget;
    public bool IsCancelIfSkillRangeNoHero;
    public bool IsSameTeam;
    public bool IsSortTargetAllInView;
    public EntityRef Target;
    public Fp AttackRange;
    public Fp SkillRange;
    public FpVec2 Direction;
    public FpVec2 Position;
}

[Record]
public partial struct CooldownBehavior
{
    public Fp AddPerLevel;
    public Fp Cooldown;
    public Fp Time;
    public Fp Warmup;
}

[Record]
public partial struct ReleaseAbilityData
{
    public AbilityType Type;
    public Fp FrameNumber;
}

[Record]
public partial struct InputInfo
{
    public int Skill1Level;
    public int Skill2Level;
    public int Skill3Level;
    public bool IsAttackMinion;
    public bool IsAttackTowerBase;
}

[Record]
public partial struct Range
{
    public Fp MaxValue;
    public Fp MinValue;
}

/// <summary>A dash or jump.</summary>
[Record]
public partial struct DriftData
{
    public bool FaceTarget;
    public bool HasEffect;
    public bool IsMoveSkillEntityPosition;
    public bool IsSnap;
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp Distance;
    public Fp FaceTargetDirection;
    public Fp JumpSpeed;
    public Fp StartDriftTime;
    public Fp StartDriftTimed;
    public Fp Time;
    public Fp Timed;
    public FpVec2 Direction;
    public FpVec2 TargetPos;
    public CooldownBehavior IntervalControl;
}

/// <summary>An animation of three parts: start, loop, end.</summary>
[Record]
public partial struct CompositeAnimationData
{
    public CompositeAnimationState State;
    public bool IsEnabled;
    public Fp EndAnimationTime;
    public Fp LoopAnimationTime;
    public Fp StartAnimationTime;
}

[Record]
public partial struct PassiveData
{
    public bool IsEnabled;
    public AssetRefEntityPrototype PassiveEffectPrototype;
    public EntityRef PassiveEffectProjectile;
    public AssetRefEntityPrototype ProjectilePrototype;
}
