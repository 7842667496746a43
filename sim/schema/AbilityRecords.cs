using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The abilities of a unit.</summary>
[Component(2)]
public partial struct Abilities
{
    /// <summary>Ticks between two searches for a target, for units that attack on their own. At least 1.</summary>
    public byte ScheduleInterval;

    /// <summary>The targets that attacks prefer, as an <see cref="AutoAttackPriority"/>.</summary>
    [State] public int AutoAttackMode;

    /// <summary>Side that the unit faces at first. 1: right, -1: left.</summary>
    public int MoveDirection;

    /// <summary>
    /// Whether the hero's shots keep <see cref="LockTarget"/> as their target. This is a setting of the player.
    /// </summary>
    [State] public bool IsAttackLockFixed;
    /// <summary>Whether the hero repeats its basic attack automatically.</summary>
    [State] public bool IsAutoAttack;

    /// <summary>All abilities of the unit, at most one of each type.</summary>
    public ListOf<Ability> Abilitys;

    /// <summary>Skills that are waiting for an animation to end.</summary>
    [State] public ListOf<ReleaseAbilityData> ReleaseAbilityList;
    /// <summary>Enemy heroes that the player can choose as the target.</summary>
    [State] public ListOf<EntityRef> TargetInView;
    /// <summary>Enemy hero that the player has chosen as the target.</summary>
    [State] public EntityRef LockTarget;
    /// <summary>Object that shows the hero's recall.</summary>
    [State] public EntityRef RecallProjectile;
    [Unread] public EntityRef RecoveryProjectile;

    /// <summary>The unit's last target. A ring marks it for the unit's player.</summary>
    [State] public EntityRef ShotTarget;

    /// <summary>Tick in which the unit last began to cast an ability.</summary>
    [State] public Fp CurReleaseAbilityFrame;
    [Unread] public Fp EndDriftAnimTime;
    /// <summary>Seconds for which the hero keeps walking to its target against the player's input.</summary>
    [State] public Fp EndOfPathFindingTime;
    /// <summary>Direction in which the player steers the hero.</summary>
    [State] public FpVec2 Direction;

    /// <summary>Objects with which a skill changes the next basic attack.</summary>
    public PassiveData Passive;

    /// <summary>Recovery ability, with which a hero can heal itself.</summary>
    public Ability Recovery;
}

[Record]
public partial struct Ability
{
    /// <summary>Number of objects that are fired at once, with SpreadType Omni or Spread.</summary>
    public byte ProjectileCount;

    [State] public AbilityState State;

    /// <summary>Skill whose level counts for the ability's object, if the ability has no level of its own.</summary>
    public AbilityType AscriptionAbilityType;

    /// <summary>For a strengthened form: the ability that it has replaced in the last cast.</summary>
    [State] public AbilityType OriginalType;

    /// <summary>
    /// Strengthened form of the ability. If there is one, the cooldown starts when the loop of a three-part animation
    /// ends.
    /// </summary>
    public AbilityType StrengthenAbilityType;

    /// <summary>Type of the ability, which also decides the button. A unit can have one ability of each type.</summary>
    public AbilityType Type;

    /// <summary>Whether the animation keeps the caster from walking.</summary>
    public bool BlockMovement;

    /// <summary>Whether the player can't use other skills while the animation plays.</summary>
    public bool DisableOtherAbility;

    /// <summary>Whether the ability can be cast again while its last object still exists.</summary>
    public bool DontWait;

    /// <summary>For a strengthened form: whether it has been cast since the strengthening effect began.</summary>
    [State] public bool IsApplyStrengtheningAbility;

    /// <summary>Whether the object appears where the player aims instead of at the caster.</summary>
    public bool IsFixedPosition;

    /// <summary>Whether the ability can be cast during the animation of another one.</summary>
    public bool IsFree;

    /// <summary>Whether the caster is hidden while the animation plays.</summary>
    public bool IsHideHeroImage;

    /// <summary>Whether the object ends when the caster is stunned or knocked up.</summary>
    public bool IsInterruptEntity;

    /// <summary>Whether the caster jumps to where the player aims. The object lasts as long as the jump.</summary>
    public bool IsJump;

    /// <summary>
    /// Whether the caster is immune to magic control during a dash and the locked part of the animation. Nothing can
    /// then interrupt the cast.
    /// </summary>
    public bool IsMagicExemptionControl;

    /// <summary>Whether the caster is immune to magic damage during the locked part of the animation.</summary>
    public bool IsMagicImmunity;

    /// <summary>
    /// For a strengthened form: whether it can be cast several times while the strengthening effect lasts.
    /// </summary>
    [State] public bool IsManyTimesStrengtheningAbility;

    /// <summary>
    /// Whether the caster is immune to physical control during a dash and the locked part of the animation.
    /// </summary>
    public bool IsPhysicsExemptionControl;

    /// <summary>Whether the caster is immune to physical damage during the locked part of the animation.</summary>
    public bool IsPhysicsImmunity;

    /// <summary>Whether the object ends when the caster has no shield left.</summary>
    public bool IsShield;

    /// <summary>Whether the ability is currently replaced by its strengthened form.</summary>
    [State] public bool IsStrengthen;

    /// <summary>Whether the object stays when the strengthened form is cast.</summary>
    public bool IsStrengthenChangeProjectile;

    /// <summary>
    /// Whether the caster is immune to damage that is neither physical nor magic during the locked part of the
    /// animation.
    /// </summary>
    public bool IsTrueDamageImmunity;

    /// <summary>Whether the objects also affect towers and palaces.</summary>
    public bool IsValidForTower;

    /// <summary>
    /// For objects that appear after a kill: whether they belong to the victim and target the killer.
    /// </summary>
    public bool KillingTargetAsOwner;

    /// <summary>Whether the animation doesn't keep the caster from using other abilities.</summary>
    public bool NotCalculateAnimationTime;

    /// <summary>Whether the ability has fired, and cools down when its long animation ends.</summary>
    [State] public bool OwesCooldown;

    /// <summary>Whether the ability can be cast while stunned or silenced. It also ends slows.</summary>
    public bool UnControlled;

    /// <summary>None: fires one object. Omni: several in all directions. Spread: several in a fan.</summary>
    public SpreadType SpreadType;

    /// <summary>Object that the ability fires. Without one the ability does nothing.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>The last object that the ability has fired. The ability waits until this object ends.</summary>
    [State] public EntityRef CurrentProjectile;
    /// <summary>Unit to which the caster is walking in order to attack it.</summary>
    [State] public EntityRef PathFindingTarget;
    /// <summary>Target of the current cast.</summary>
    [State] public EntityRef Target;

    /// <summary>Seconds for which the client shows the hero running, if the hero's look has a clip for that.</summary>
    public Fp AbilityDuration;

    /// <summary>Seconds until the current animation ends.</summary>
    [State] public Fp AnimationPlayTime;

    /// <summary>Playback speed of the clip.</summary>
    public Fp AnimationSpeed;

    /// <summary>Frame at which the clip starts.</summary>
    public Fp AnimationStartFrame;

    /// <summary>
    /// Length of the animation in seconds. Attack speed shortens the animation of basic attacks. The effect
    /// TRIGGERABILITY changes this value.
    /// </summary>
    public Fp AnimationTime;

    /// <summary>Seconds from the cast until the object appears. Minions use a random delay for each attack.</summary>
    public Fp DelayInstantiateProjectile;

    /// <summary>Seconds until the object of the current cast appears.</summary>
    [State] public Fp DelayInstantiateProjectileTime;

    /// <summary>Energy that a cast uses up. The ability can be cast even if the energy doesn't suffice.</summary>
    public Fp EnergyRequired;

    /// <summary>How much higher the health bar is shown during a three-part animation.</summary>
    public Fp HealthBarHeight;

    /// <summary>
    /// Length of the animation's locked part in seconds. The rest ends when the caster does something else.
    /// </summary>
    public Fp MinAnimationTime;

    /// <summary>For basic attacks: the attack speed bonus. For skills: the cooldown reduction.</summary>
    [State] public Fp ReductionFactor;

    /// <summary>Strength of equipment skills that the ability's hits trigger. 0.5: half; 0 counts as 1.</summary>
    public Fp SpecialPassiveEffect;

    /// <summary>Angle between two objects of a fan, in degrees.</summary>
    public Fp Spread;

    /// <summary>Offset from the caster to the point at which the current cast is aimed.</summary>
    [State] public FpVec2 AbilityPosition;
    /// <summary>Direction of the current cast.</summary>
    [State] public FpVec2 FireDirection;

    /// <summary>Lets the ability target an ally if there is no enemy.</summary>
    public SameTeamProjectileData SameTeamProjectile;

    /// <summary>Three-part animation, used in place of the plain one.</summary>
    public CompositeAnimationData CompositeAnimation;

    /// <summary>Cooldown of the ability.</summary>
    public CooldownBehavior TimeControl;

    /// <summary>How the ability finds its target.</summary>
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

/// <summary>Attack that finds its own target around the unit, for minions, towers and palaces.</summary>
[Record]
public partial struct AutoAbility
{
    /// <summary>Teams whose units can be set as the unit's target.</summary>
    public BehaviorConditions Conditions;

    [State] public EntityRef Target;

    /// <summary>Distance within which the unit finds a target.</summary>
    public Fp Range;
}

/// <summary>A shot in a direction, or at a target that it finds.</summary>
[Record]
public partial struct SkillShot
{
    /// <summary>Type of the ability to which the shot belongs.</summary>
    [State] public AbilityType Type;

    /// <summary>Whether the shot flies in the direction in which the player aims.</summary>
    public bool Directional;

    /// <summary>Whether a shot has been requested.</summary>
    [State] public bool Enabled;

    /// <summary>Whether the caster walks to a target that is too far away.</summary>
    public bool IsAttackFollow;

    /// <summary>Whether the caster dashes to the target.</summary>
    public bool IsAttackShift;

    /// <summary>Whether the ability is only cast if there is a target.</summary>
    public bool IsAutoFind;

    /// <summary>Whether the shot is a basic attack.</summary>
    [State] public bool IsOrdinaryAttack;

    /// <summary>Whether the aiming arrow is shown slightly above the ground.</summary>
    public bool IsSetHeight;

    /// <summary>Whether targets in ViewRange count as if they were in AttackRange.</summary>
    public bool IsViewLockTargetPrior;

    /// <summary>The target that the player has chosen, or none.</summary>
    [State] public EntityRef Target;

    /// <summary>Attack range. The passive GROW changes the range of the basic attack.</summary>
    public Fp AttackRange;

    [Unread] public Fp SkillRange;

    /// <summary>Distance within which the ability looks for a target.</summary>
    public Fp ViewRange;

    /// <summary>Direction in which the player aims. Zero: none.</summary>
    [State] public FpVec2 Direction;
    /// <summary>Position from which the hero has begun to chase its target.</summary>
    [State] public FpVec2 StartPosition;
}

/// <summary>An ability that affects an area within its range.</summary>
[Record]
public partial struct RangeSkill
{
    /// <summary>Whether a cast has been requested.</summary>
    [State] public bool Enabled;

    /// <summary>Whether the caster dashes to the area.</summary>
    public bool IsAttackShift;

    /// <summary>Whether the ability needs a target nearby if the player doesn't aim.</summary>
    public bool IsCancelIfNoTarget;

    /// <summary>
    /// Whether the ability is only cast if there is a hero in the area. The area is then centred on that hero.
    /// </summary>
    public bool IsCancelIfSkillRangeNoHero;

    /// <summary>Whether the ability targets allies instead of enemies.</summary>
    public bool IsSameTeam;

    /// <summary>
    /// If the player doesn't aim: whether the weakest target in view comes first, even if it is out of range.
    /// </summary>
    public bool IsSortTargetAllInView;

    [Unread] public EntityRef Target;

    /// <summary>Distance within which the area can be placed.</summary>
    public Fp AttackRange;

    /// <summary>Diameter of the area.</summary>
    public Fp SkillRange;

    /// <summary>Direction from the caster to the area. Zero: the player doesn't aim.</summary>
    [State] public FpVec2 Direction;
    /// <summary>Offset from the caster to the centre of the area.</summary>
    [State] public FpVec2 Position;
}

[Record]
public partial struct CooldownBehavior
{
    /// <summary>Seconds added for each level above the first. Negative: the cooldown gets shorter.</summary>
    public Fp AddPerLevel;

    /// <summary>Cooldown in seconds at the first level.</summary>
    public Fp Cooldown;

    /// <summary>Seconds until the cooldown is over.</summary>
    [State] public Fp Time;

    /// <summary>Seconds between two objects that a dash leaves behind.</summary>
    public Fp Warmup;
}

/// <summary>A skill that is waiting for an animation to end.</summary>
[Record, State]
public partial struct ReleaseAbilityData
{
    public AbilityType Type;
    /// <summary>Tick in which the skill was requested.</summary>
    public Fp FrameNumber;
}

/// <summary>Skill levels of a hero, and the special attack buttons that its player holds.</summary>
[Record, State]
public partial struct InputInfo
{
    /// <summary>Level of the first skill. 0: not learnt yet.</summary>
    public int Skill1Level;
    public int Skill2Level;
    public int Skill3Level;
    /// <summary>Whether the player holds the button that only attacks minions.</summary>
    public bool IsAttackMinion;
    /// <summary>Whether the player holds the button that only attacks towers and palaces.</summary>
    public bool IsAttackTowerBase;
}

/// <summary>How much an object's effects increase while it flies, for DISTANCEINCREASESDAMAGE.</summary>
[Record]
public partial struct Range
{
    /// <summary>Seconds added to the stun.</summary>
    public Fp MaxValue;

    /// <summary>Damage added for each skill level, as a negative number.</summary>
    public Fp MinValue;
}

/// <summary>A dash or jump of the caster.</summary>
[Record]
public partial struct DriftData
{
    /// <summary>Whether the caster faces its target on the way.</summary>
    public bool FaceTarget;

    /// <summary>Whether a dash without aim goes to the nearest enemy instead of straight ahead.</summary>
    public bool HasEffect;

    /// <summary>
    /// Whether the caster lands on the ability's object. For a strengthened form, that is the object of the normal
    /// form.
    /// </summary>
    public bool IsMoveSkillEntityPosition;

    /// <summary>Whether the caster arrives at once.</summary>
    public bool IsSnap;

    /// <summary>Object that the caster leaves behind repeatedly on the way.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Length of a dash in a direction. A dash to a place or a target is as long as the way there.</summary>
    public Fp Distance;

    /// <summary>Side that the caster faces on the way. 1: right, -1: left, 0: the direction of movement.</summary>
    [State] public Fp FaceTargetDirection;

    /// <summary>Speed in units per second. 0: the caster covers Distance in Time.</summary>
    public Fp JumpSpeed;

    /// <summary>Seconds from the cast until the dash starts.</summary>
    public Fp StartDriftTime;

    /// <summary>Seconds until the dash starts.</summary>
    [State] public Fp StartDriftTimed;

    /// <summary>Duration of the dash in seconds.</summary>
    public Fp Time;

    /// <summary>Seconds until the dash ends. 0: the caster isn't dashing.</summary>
    [State] public Fp Timed;

    /// <summary>Direction and length of the current dash.</summary>
    [State] public FpVec2 Direction;
    /// <summary>Position at which the dash ends.</summary>
    [State] public FpVec2 TargetPos;

    /// <summary>Interval at which the caster leaves objects behind.</summary>
    public CooldownBehavior IntervalControl;
}

/// <summary>An animation of three parts: start, loop, end.</summary>
[Record]
public partial struct CompositeAnimationData
{
    /// <summary>The part that is playing.</summary>
    [State] public CompositeAnimationState State;

    /// <summary>Whether the animation has three parts.</summary>
    public bool IsEnabled;

    /// <summary>Length of the end in seconds.</summary>
    public Fp EndAnimationTime;

    /// <summary>Length of the loop in seconds.</summary>
    public Fp LoopAnimationTime;

    /// <summary>Length of the start in seconds. The start is the locked part of the animation.</summary>
    public Fp StartAnimationTime;
}

/// <summary>Objects with which a skill changes the next basic attack.</summary>
[Record]
public partial struct PassiveData
{
    /// <summary>Whether a skill has changed the next basic attack.</summary>
    [State] public bool IsEnabled;

    /// <summary>Object that stays on the hero from a skill until the next basic attack.</summary>
    public AssetRefEntityPrototype PassiveEffectPrototype;

    /// <summary>The object that is currently on the hero.</summary>
    [State] public EntityRef PassiveEffectProjectile;

    /// <summary>Object that the next basic attack fires in place of its usual one.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;
}
