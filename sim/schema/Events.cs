using Velmora.Engine;

namespace Velmora.Sim;

// Events that match rules send to the client. Subscribers choose an event by its type, as in Subscribe<EventStunned>.
// Owner is the unit or skill object to which something happens, unless a comment says otherwise.

/// <summary>A unit begins to cast an ability, or an animation is cut short.</summary>
[Event(0)]
public partial struct EventAbilityTriggered
{
    public EntityRef Owner;
    /// <summary>The ability. None: the current animation ends after AnimationTime.</summary>
    public AbilityType Type;
    /// <summary>Attack speed bonus of a basic attack.</summary>
    public Fp ReductionFactor;
    /// <summary>Length of the animation in seconds.</summary>
    public Fp AnimationTime;
    /// <summary>Seconds for which the hero is shown running, if its look has a clip for that.</summary>
    public Fp AbilityDuration;
    public FpVec2 FireDirection;
}

/// <summary>The player aims an ability.</summary>
[Event(1)]
public partial struct EventAbilityTriggeredPre
{
    public EntityRef Owner;
    public AbilityType Type;
    /// <summary>Length of the aiming animation in seconds.</summary>
    public Fp AnimationTime;
}

/// <summary>Whether the client hides a hero during an ability.</summary>
[Event(2)]
public partial struct EventHideHeroImage
{
    public EntityRef Owner;
    public bool IsHide;
}

/// <summary>A hero jumps.</summary>
[Event(3)]
public partial struct EventJumpEvent
{
    /// <summary>Skill object of the jump.</summary>
    public EntityRef Owner;
    public Fp Speed;
    public Fp Distance;
}

/// <summary>A part of a three-part animation begins.</summary>
[Event(4)]
public partial struct EventPlayCompositeAnimation
{
    public EntityRef Owner;
    public CompositeAnimationState State;
    /// <summary>Length of this part in seconds.</summary>
    public Fp AnimationTime;
    /// <summary>How much higher the health bar is shown.</summary>
    public Fp HealthBarHeight;
    public AbilityType Type;
    /// <summary>Length of the whole animation in seconds.</summary>
    public Fp Duration;
}

/// <summary>Length of a three-part animation. The client doesn't use this event, but partners do.</summary>
[Event(5)]
public partial struct EventCompositeAnimationDuration
{
    public EntityRef Owner;
    public AbilityType Type;
    public Fp Duration;
}

/// <summary>Stops the sounds of a unit.</summary>
[Event(6)]
public partial struct EventStopSound
{
    public EntityRef Owner;
}

/// <summary>The player stops aiming an ability.</summary>
[Event(7)]
public partial struct EventCancelSkill
{
    public EntityRef Owner;
    /// <summary>Number of the ability, from 0. 3: the basic attack.</summary>
    public Fp SkillId;
}

/// <summary>The cooldown of an ability begins.</summary>
[Event(8)]
public partial struct EventChangesCD
{
    public EntityRef Owner;
    public AbilityType Type;
    /// <summary>Cooldown in seconds.</summary>
    public Fp CD;
}

/// <summary>
/// A unit has found a target. The client doesn't use this event, but partners do.
/// </summary>
[Event(9)]
public partial struct EventShowSkillShotTarget
{
    public EntityRef Owner;
    public EntityRef Target;
}

/// <summary>The passive GROW makes a hero larger.</summary>
[Event(10)]
public partial struct EventGolemGrow
{
    public EntityRef Owner;
    /// <summary>Growth for each layer.</summary>
    public Fp ShapeAddition;
    /// <summary>Number of layers: maximum health, divided by 100.</summary>
    public Fp Layers;
}

/// <summary>Never raised. It only reserves its number.</summary>
[Event(11)]
public partial struct EventXPGained;

/// <summary>Whether a unit is dead. Sent in every tick.</summary>
[Event(12)]
public partial struct EventCharacterState
{
    public EntityRef Owner;
    public bool IsDead;
    public UnitType Type;
}

/// <summary>A unit takes damage or is healed.</summary>
[Event(13)]
public partial struct EventChangesHealth
{
    /// <summary>The unit whose health changes.</summary>
    public EntityRef Target;
    /// <summary>The attacker or healer.</summary>
    public EntityRef Owner;
    /// <summary>Change of the health. Negative: damage.</summary>
    public Fp Amount;
    public EffectFlags Flags;
    /// <summary>Whether the unit was immune to the damage.</summary>
    public bool IsImmunity;
    public DamageType DamageType;
}

/// <summary>A hero gets gold for a kill.</summary>
[Event(14)]
public partial struct EventAddCoin
{
    /// <summary>The unit that was killed.</summary>
    public EntityRef Target;
    /// <summary>The hero who gets the gold.</summary>
    public EntityRef Owner;
    public Fp Amount;
}

/// <summary>Shows or hides the range of a tower or palace.</summary>
[Event(15)]
public partial struct EventShowRangeCircle
{
    /// <summary>The building.</summary>
    public EntityRef Owner;
    /// <summary>The hero near the building.</summary>
    public EntityRef Player;
    /// <summary>Range of the building.</summary>
    public Fp Range;
    /// <summary>Whether the hero is close to the range.</summary>
    public bool NearRange;
    /// <summary>Whether the hero is in range.</summary>
    public bool InRange;
    /// <summary>Whether the building isn't attacking the hero.</summary>
    public bool SafeInRange;
}

/// <summary>A hero gets the credit for killing a unit.</summary>
[Event(16)]
public partial struct EventKillEnemy
{
    public EntityRef Owner;
    public EntityRef Enemy;
}

/// <summary>A hero appears at its spawn point.</summary>
[Event(17)]
public partial struct EventOnRevive
{
    public EntityRef Owner;
}

/// <summary>Whether the button that attacks towers is highlighted, because the hero is in range of one.</summary>
[Event(18)]
public partial struct EventShowPushTowerButtonHighlight
{
    public EntityRef Tower;
    public bool IsShow;
}

[Event(19, VerifiedOnly = true)]
public partial struct EventInventoryAction
{
    public EntityRef Owner;

    /// <summary>For a purchase, the number of the equipment. For a sale, its slot, from 0.</summary>
    public int ItemIndex;

    public InventoryActionType ActionType;
}

/// <summary>Sets the size in which a skill object is drawn.</summary>
[Event(20)]
public partial struct EventProjectileSize
{
    public EntityRef Owner;
    /// <summary>Size in relation to other shots.</summary>
    public Fp Size;
    public FpVec2 Direction;
}

/// <summary>Sets the direction in which a skill object points.</summary>
[Event(21)]
public partial struct EventProjectileDirection
{
    public EntityRef Owner;
    public FpVec2 Direction;
}

/// <summary>A unit is stunned.</summary>
[Event(22)]
public partial struct EventStunned
{
    public EntityRef Target;
    /// <summary>Duration in seconds.</summary>
    public Fp StunnedTime;
}

/// <summary>A unit that was hit shakes or sways on screen.</summary>
[Event(23)]
public partial struct EventStrike
{
    public EntityRef Target;
    public StrikeEffectType Type;
}

/// <summary>Length of a leash between two units. The client doesn't use this event, but partners do.</summary>
[Event(24)]
public partial struct EventChainLength
{
    public EntityRef Owner;
    public Fp Length;
}

/// <summary>Sets the opacity of a trail, from 1 to 0.</summary>
[Event(25)]
public partial struct EventFadeOut
{
    public EntityRef Owner;
    public Fp Value;
}

/// <summary>A skill object flies on.</summary>
[Event(26)]
public partial struct EventSyncFollow
{
    /// <summary>The skill object.</summary>
    public EntityRef Owner;
    /// <summary>Position of the object's target. Zero: it has none.</summary>
    public FpVec2 Position;
    public FpVec2 Direction;
    public Fp ProjectileSpeed;
    /// <summary>The skill object that has spawned this one, or none.</summary>
    public EntityRef TrailFollowRef;
}

/// <summary>A skill object has hit something and changes its look.</summary>
[Event(27)]
public partial struct EventSwitchImage
{
    public EntityRef Owner;
}

/// <summary>A skill object shakes the screen for some players, see <see cref="ItemData.MMFeedback"/>.</summary>
[Event(28)]
public partial struct EventPlayMMFeedback
{
    public EntityRef Item;
}

/// <summary>A skill object appears with a sound.</summary>
[Event(29)]
public partial struct EventPlayAudioEffect
{
    public EntityRef Item;
    public AssetRefAudioPlaybackData SfxOnCreate;
}

/// <summary>A skill object flies on in an arc.</summary>
[Event(30)]
public partial struct EventUseBezierCurve
{
    public EntityRef Item;
    /// <summary>Direction of the flight in degrees, counter-clockwise from the right.</summary>
    public Fp Angle;
    /// <summary>Height above the ground.</summary>
    public Fp Height;
}

/// <summary>A fruit in the garden ripens or is eaten.</summary>
[Event(31)]
public partial struct EventChangeFruitState
{
    public EntityRef Owner;
    public FruitState State;
}

/// <summary>A team surrenders.</summary>
[Event(32, VerifiedOnly = true)]
public partial struct EventSurrenderMessage
{
    public int TeamID;
}

/// <summary>A player or bot votes on a surrender.</summary>
[Event(33, VerifiedOnly = true)]
public partial struct EventSurrender
{
    public EntityRef Owner;
    public int TeamID;
}

/// <summary>A hero or tower has been defeated.</summary>
[Event(34, VerifiedOnly = true)]
public partial struct EventKillMessage
{
    /// <summary>The killer.</summary>
    public EntityRef Owner;
    /// <summary>The victim.</summary>
    public EntityRef Target;
    /// <summary>The killer's team.</summary>
    public int TeamID;

    public readonly string Text => "DEFEATED";
}

/// <summary>Never raised. It only reserves its number.</summary>
[Event(35)]
public partial struct EventMobaMessage;

[Event(36, VerifiedOnly = true, NeverSkipped = true)]
public partial struct EventGameEnded
{
    public int VictoriousTeam;
}

[Event(37, VerifiedOnly = true, NeverSkipped = true)]
public partial struct EventGameStarted;

/// <summary>Hero of a player in clone mode. The client doesn't use this event, but partners do.</summary>
[Event(38, VerifiedOnly = true)]
public partial struct EventConfirmCloneHero
{
    public PlayerRef Player;
    public int HeroIndex;
}

/// <summary>A hero was locked automatically, because a player's turn was over.</summary>
[Event(39, VerifiedOnly = true, NeverSkipped = true)]
public partial struct EventBPConfirmHero
{
    public QString64 UserId;
    public int HeroIndex;
}

/// <summary>The player completes a lesson of the tutorial.</summary>
[Event(40, VerifiedOnly = true)]
public partial struct EventNoviceGuidanceStep
{
    public EntityRef Owner;
    /// <summary>The lesson that follows, a <see cref="TutorialLesson"/>.</summary>
    public int Step;
}

/// <summary>A player sends a message.</summary>
[Event(41, VerifiedOnly = true)]
public partial struct EventMessageBroadcast
{
    public EntityRef Owner;
    public InputMessageData InputMessage;
}

/// <summary>A player raises the stake of a ladder match.</summary>
[Event(42, VerifiedOnly = true)]
public partial struct EventRaise
{
    public EntityRef Owner;
    /// <summary>Total number of tickets by which the player has raised the stake.</summary>
    public Fp RaiseCount;
}

/// <summary>The player aims an ability. The client then shows the ability's range and target.</summary>
[Event(43)]
public partial struct EventSkillData
{
    public EntityRef Owner;
    public AbilityData AbilityData;
    /// <summary>Position at which the ability would act.</summary>
    public FpVec2 TargetPos;
    /// <summary>Whether the ability is a dash in the direction in which the hero walks.</summary>
    public bool IsMoveDirectionDrift;
    /// <summary>Direction in which the hero walks or looks.</summary>
    public FpVec2 MoveDirection;
}

/// <summary>A hero has been created. The client doesn't use this event, but partners do.</summary>
[Event(44)]
public partial struct EventPlayerActive
{
    public PlayerRef Player;
    public EntityRef Hero;
    public int TeamID;
}

/// <summary>A player sets a pin on the map.</summary>
[Event(45, VerifiedOnly = true)]
public partial struct EventPin
{
    public PlayerRef Player;
    public int TeamID;
    public PinedMessageType Type;
    public FpVec2 Position;
}

/// <summary>Plays a sound that is the same for all heroes.</summary>
[Event(46, VerifiedOnly = true)]
public partial struct EventPlayCommonSfx
{
    public EntityRef Owner;
    public CommonSfxType SfxType;
}

/// <summary>A recall is interrupted, so its sound stops.</summary>
[Event(47, VerifiedOnly = true)]
public partial struct EventStopRecallSfx
{
    public EntityRef Owner;
}

/// <summary>A bot takes over an absent player's hero, or the player returns.</summary>
[Event(48, VerifiedOnly = true)]
public partial struct EventChangePlayerAITakeoverStatus
{
    public EntityRef Owner;
    public bool IsAITakeover;
}

/// <summary>Warns a player who has been idle for too long.</summary>
[Event(49, VerifiedOnly = true)]
public partial struct EventHangUpPrompt
{
    public QString64 UserId;
}

/// <summary>
/// A skill object hits a unit. The client needs this event to show objects that only exist for one tick.
/// </summary>
[Event(50)]
public partial struct EventItemHit
{
    public EntityRef Item;
    public EntityRef Target;
    public AssetRefEntityPrototype Prototype;
}
