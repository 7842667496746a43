using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What a unit can do.</summary>
[Component(2)]
public partial struct Abilities
{
    /// <summary>Who finds targets alone looks for a new one every so many ticks, at least 1.</summary>
    public byte ScheduleInterval;

    [State] public int AutoAttackMode;

    /// <summary>The side it faces at first: 1 right, -1 left.</summary>
    public int MoveDirection;

    [State] public bool IsAttackLockFixed;
    [State] public bool IsAutoAttack;

    /// <summary>All that it can do, each of another type.</summary>
    public ListOf<Ability> Abilitys;

    [State] public ListOf<ReleaseAbilityData> ReleaseAbilityList;
    [State] public ListOf<EntityRef> TargetInView;
    [State] public EntityRef LockTarget;
    [State] public EntityRef RecallProjectile;
    [Unread] public EntityRef RecoveryProjectile;

    /// <summary>Whom it has aimed at last: a ring shows him to its player.</summary>
    [State] public EntityRef ShotTarget;

    [State] public Fp CurReleaseAbilityFrame;
    [Unread] public Fp EndDriftAnimTime;
    [State] public Fp EndOfPathFindingTime;
    [State] public FpVec2 Direction;

    /// <summary>What its skills ready for the next basic attack.</summary>
    public PassiveData Passive;

    /// <summary>The healing that a hero may call for.</summary>
    public Ability Recovery;
}

[Record]
public partial struct Ability
{
    /// <summary>How many objects it sends out at once when they are spread.</summary>
    public byte ProjectileCount;

    [State] public AbilityState State;

    /// <summary>The skill with whose level its object grows, if its own type has none.</summary>
    public AbilityType AscriptionAbilityType;

    [State] public AbilityType OriginalType;

    /// <summary>Its strengthened form. With one, the cooldown begins only when an animation of three parts ends.</summary>
    public AbilityType StrengthenAbilityType;

    /// <summary>Which button casts it; there is one of each type.</summary>
    public AbilityType Type;

    /// <summary>Its animation keeps the caster from walking.</summary>
    public bool BlockMovement;

    /// <summary>While its animation plays the player can't press another skill.</summary>
    public bool DisableOtherAbility;

    /// <summary>It may be cast again while its last object still exists.</summary>
    public bool DontWait;

    [State] public bool IsApplyStrengtheningAbility;

    /// <summary>Its object appears where the player aims, not at the caster.</summary>
    public bool IsFixedPosition;

    /// <summary>Other animations don't hold it back.</summary>
    public bool IsFree;

    /// <summary>The caster isn't drawn while its animation plays.</summary>
    public bool IsHideHeroImage;

    /// <summary>Whoever knocks up or stuns the caster ends its object.</summary>
    public bool IsInterruptEntity;

    /// <summary>The caster jumps to where the player aims, and its object flies as long as he does.</summary>
    public bool IsJump;

    /// <summary>While its animation holds the caster, no magic control takes hold of him, and nothing breaks it off.</summary>
    public bool IsMagicExemptionControl;

    /// <summary>While its animation holds the caster, magic damage does nothing to him.</summary>
    public bool IsMagicImmunity;

    [State] public bool IsManyTimesStrengtheningAbility;

    /// <summary>While its animation holds the caster, no physical control takes hold of him.</summary>
    public bool IsPhysicsExemptionControl;

    /// <summary>While its animation holds the caster, physical damage does nothing to him.</summary>
    public bool IsPhysicsImmunity;

    /// <summary>Its object ends when the caster has no shield left.</summary>
    public bool IsShield;

    [State] public bool IsStrengthen;

    /// <summary>Its object stays when the strengthened form is cast.</summary>
    public bool IsStrengthenChangeProjectile;

    /// <summary>While its animation holds the caster, damage that is neither physical nor magic does nothing to him.</summary>
    public bool IsTrueDamageImmunity;

    /// <summary>Its objects reach towers and palaces, too.</summary>
    public bool IsValidForTower;

    /// <summary>Of what a kill leaves behind: it belongs to the fallen and goes for the hero who felled him.</summary>
    public bool KillingTargetAsOwner;

    /// <summary>Its animation holds back no other ability.</summary>
    public bool NotCalculateAnimationTime;

    /// <summary>It has taken effect, and cools down when its long animation ends.</summary>
    [State] public bool OwesCooldown;

    /// <summary>Stuns and silence don't hold it back, and slows end with it.</summary>
    public bool UnControlled;

    /// <summary>None sends out one object, Omni several all around, Spread several in a fan.</summary>
    public SpreadType SpreadType;

    /// <summary>The object that it sends out. Without one it does nothing.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public EntityRef CurrentProjectile;
    [State] public EntityRef PathFindingTarget;
    [State] public EntityRef Target;

    /// <summary>How many seconds the game shows the hero running, for a skill that has such a clip.</summary>
    public Fp AbilityDuration;

    [State] public Fp AnimationPlayTime;

    /// <summary>How fast its clip plays.</summary>
    public Fp AnimationSpeed;

    /// <summary>The picture with which its clip begins.</summary>
    public Fp AnimationStartFrame;

    /// <summary>Seconds of its animation; attack speed shortens a basic attack's. A dash to an object sets it anew.</summary>
    public Fp AnimationTime;

    /// <summary>Seconds from the cast until its object appears. Minions draw theirs anew for each blow.</summary>
    public Fp DelayInstantiateProjectile;

    [State] public Fp DelayInstantiateProjectileTime;

    /// <summary>How much energy a cast takes; whoever has less may cast it, too.</summary>
    public Fp EnergyRequired;

    /// <summary>How much higher the health bar stands while an animation of three parts plays.</summary>
    public Fp HealthBarHeight;

    /// <summary>For so many seconds its animation holds the caster; what is left of it ends when he does something else.</summary>
    public Fp MinAnimationTime;

    [State] public Fp ReductionFactor;

    /// <summary>How strongly equipment works with its hits: 0.5 half. 0 counts as 1.</summary>
    public Fp SpecialPassiveEffect;

    /// <summary>Degrees between two objects of a fan.</summary>
    public Fp Spread;

    [State] public FpVec2 AbilityPosition;
    [State] public FpVec2 FireDirection;

    /// <summary>Serves a friend when there is no foe.</summary>
    public SameTeamProjectileData SameTeamProjectile;

    /// <summary>An animation of three parts in place of the plain one.</summary>
    public CompositeAnimationData CompositeAnimation;

    /// <summary>Its cooldown.</summary>
    public CooldownBehavior TimeControl;

    /// <summary>How it finds its target.</summary>
    public AbilityData Data;

    /// <summary>A dash or jump of the caster.</summary>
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
    /// <summary>Whose units it may be told to attack.</summary>
    public BehaviorConditions Conditions;

    [State] public EntityRef Target;

    /// <summary>How far away it finds a target.</summary>
    public Fp Range;
}

/// <summary>A shot in a direction or at a target that it finds.</summary>
[Record]
public partial struct SkillShot
{
    [State] public AbilityType Type;

    /// <summary>It flies where the player points.</summary>
    public bool Directional;

    [State] public bool Enabled;

    /// <summary>The caster walks after a target that is too far away.</summary>
    public bool IsAttackFollow;

    /// <summary>The caster dashes to his target.</summary>
    public bool IsAttackShift;

    /// <summary>Without a target it isn't cast.</summary>
    public bool IsAutoFind;

    [State] public bool IsOrdinaryAttack;

    /// <summary>The arrow that shows the aim lies a little above the ground.</summary>
    public bool IsSetHeight;

    /// <summary>Whoever is in view counts as if he were in reach.</summary>
    public bool IsViewLockTargetPrior;

    [State] public EntityRef Target;

    /// <summary>How far it reaches. Who grows in a match sets that of his basic attack anew.</summary>
    public Fp AttackRange;

    [Unread] public Fp SkillRange;

    /// <summary>How far away it looks for a target.</summary>
    public Fp ViewRange;

    [State] public FpVec2 Direction;
    [State] public FpVec2 StartPosition;
}

/// <summary>An area within range.</summary>
[Record]
public partial struct RangeSkill
{
    [State] public bool Enabled;

    /// <summary>The caster dashes to where it is placed.</summary>
    public bool IsAttackShift;

    /// <summary>Not aimed, it is only cast if there is somebody to reach.</summary>
    public bool IsCancelIfNoTarget;

    /// <summary>It is only cast if a hero stands in its area, and goes to him.</summary>
    public bool IsCancelIfSkillRangeNoHero;

    /// <summary>It looks for friends instead of foes.</summary>
    public bool IsSameTeam;

    /// <summary>Not aimed, it goes for the weakest of all in view, not first for those in reach.</summary>
    public bool IsSortTargetAllInView;

    [Unread] public EntityRef Target;

    /// <summary>How far away it can be placed.</summary>
    public Fp AttackRange;

    /// <summary>How wide its area is.</summary>
    public Fp SkillRange;

    [State] public FpVec2 Direction;
    [State] public FpVec2 Position;
}

[Record]
public partial struct CooldownBehavior
{
    /// <summary>Seconds more for each level above the first; negative shortens it.</summary>
    public Fp AddPerLevel;

    /// <summary>Seconds until it can be used again, at the first level.</summary>
    public Fp Cooldown;

    [State] public Fp Time;

    /// <summary>Seconds between two objects that a dash leaves behind.</summary>
    public Fp Warmup;
}

[Record, State]
public partial struct ReleaseAbilityData
{
    public AbilityType Type;
    public Fp FrameNumber;
}

[Record, State]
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
    /// <summary>Seconds that a stun gains.</summary>
    public Fp MaxValue;

    /// <summary>What damage gains for each level of the skill; negative hurts more.</summary>
    public Fp MinValue;
}

/// <summary>A dash or jump.</summary>
[Record]
public partial struct DriftData
{
    /// <summary>He looks at his target on the way.</summary>
    public bool FaceTarget;

    /// <summary>A plain press goes toward the nearest foe, not straight ahead.</summary>
    public bool HasEffect;

    /// <summary>The caster lands on the object that the ability, or the form before, has sent out.</summary>
    public bool IsMoveSkillEntityPosition;

    /// <summary>He is there at once.</summary>
    public bool IsSnap;

    /// <summary>Left behind on the way, again and again.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>How far he moves where he points. Where a place or somebody is aimed at, the way there counts.</summary>
    public Fp Distance;

    [State] public Fp FaceTargetDirection;

    /// <summary>Units a second; 0: he covers Distance in Time.</summary>
    public Fp JumpSpeed;

    /// <summary>Seconds from the cast until he sets out.</summary>
    public Fp StartDriftTime;

    [State] public Fp StartDriftTimed;

    /// <summary>For how many seconds he moves.</summary>
    public Fp Time;

    [State] public Fp Timed;

    /// <summary>The way that he goes this time, as long as it is.</summary>
    [State] public FpVec2 Direction;
    [State] public FpVec2 TargetPos;

    /// <summary>How often he leaves something behind.</summary>
    public CooldownBehavior IntervalControl;
}

/// <summary>An animation of three parts: start, loop, end.</summary>
[Record]
public partial struct CompositeAnimationData
{
    [State] public CompositeAnimationState State;

    /// <summary>The animation has a start, a loop and an end.</summary>
    public bool IsEnabled;

    /// <summary>Seconds of its end.</summary>
    public Fp EndAnimationTime;

    /// <summary>Seconds of its loop.</summary>
    public Fp LoopAnimationTime;

    /// <summary>Seconds of its start, which holds the caster.</summary>
    public Fp StartAnimationTime;
}

[Record]
public partial struct PassiveData
{
    [State] public bool IsEnabled;

    /// <summary>Lies on the hero from a skill until the next basic attack.</summary>
    public AssetRefEntityPrototype PassiveEffectPrototype;

    [State] public EntityRef PassiveEffectProjectile;

    /// <summary>What that attack sends out in place of its own object.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}
