using Velmora.Engine;

namespace Velmora.Sim;

// Subscribers choose an event by its type, as in Subscribe<EventStunned>. Events therefore have no common base type.

[Event(0)]
public partial struct EventAbilityTriggered
{
    public EntityRef Owner;
    public AbilityType Type;
    public Fp ReductionFactor;
    public Fp AnimationTime;
    public Fp AbilityDuration;
    public FpVec2 FireDirection;
}

[Event(1)]
public partial struct EventAbilityTriggeredPre
{
    public EntityRef Owner;
    public AbilityType Type;
    public Fp AnimationTime;
}

[Event(2)]
public partial struct EventHideHeroImage
{
    public EntityRef Owner;
    public bool IsHide;
}

[Event(3)]
public partial struct EventJumpEvent
{
    public EntityRef Owner;
    public Fp Speed;
    public Fp Distance;
}

[Event(4)]
public partial struct EventPlayCompositeAnimation
{
    public EntityRef Owner;
    public CompositeAnimationState State;
    public Fp AnimationTime;
    public Fp HealthBarHeight;
    public AbilityType Type;
    public Fp Duration;
}

/// <summary>For partners only, who rely on its number. The client reads the state of the ability instead.</summary>
[Event(5)]
public partial struct EventCompositeAnimationDuration
{
    public EntityRef Owner;
    public AbilityType Type;
    public Fp Duration;
}

[Event(6)]
public partial struct EventStopSound
{
    public EntityRef Owner;
}

[Event(7)]
public partial struct EventCancelSkill
{
    public EntityRef Owner;
    public Fp SkillId;
}

[Event(8)]
public partial struct EventChangesCD
{
    public EntityRef Owner;
    public AbilityType Type;
    public Fp CD;
}

/// <summary>
/// For partners only, who rely on its number. The client reads <see cref="Abilities.ShotTarget"/> instead.
/// </summary>
[Event(9)]
public partial struct EventShowSkillShotTarget
{
    public EntityRef Owner;
    public EntityRef Target;
}

[Event(10)]
public partial struct EventGolemGrow
{
    public EntityRef Owner;
    public Fp ShapeAddition;
    public Fp Layers;
}

/// <summary>Never raised. It keeps the number reserved.</summary>
[Event(11)]
public partial struct EventXPGained;

[Event(12)]
public partial struct EventCharacterState
{
    public EntityRef Owner;
    public bool IsDead;
    public UnitType Type;
}

[Event(13)]
public partial struct EventChangesHealth
{
    public EntityRef Target;
    public EntityRef Owner;
    public Fp Amount;
    public EffectFlags Flags;
    public bool IsImmunity;
    public DamageType DamageType;
}

[Event(14)]
public partial struct EventAddCoin
{
    public EntityRef Target;
    public EntityRef Owner;
    public Fp Amount;
}

[Event(15)]
public partial struct EventShowRangeCircle
{
    public EntityRef Owner;
    public EntityRef Player;
    public Fp Range;
    public bool NearRange;
    public bool InRange;
    public bool SafeInRange;
}

[Event(16)]
public partial struct EventKillEnemy
{
    public EntityRef Owner;
    public EntityRef Enemy;
}

[Event(17)]
public partial struct EventOnRevive
{
    public EntityRef Owner;
}

[Event(18)]
public partial struct EventShowPushTowerButtonHighlight
{
    public EntityRef Tower;
    public bool IsShow;
}

[Event(19, Synced = true)]
public partial struct EventInventoryAction
{
    public EntityRef Owner;

    /// <summary>For a purchase, the number of the equipment. For a sale, its slot, from 0.</summary>
    public int ItemIndex;

    public InventoryActionType ActionType;
}

[Event(20)]
public partial struct EventProjectileSize
{
    public EntityRef Owner;
    public Fp Size;
    public FpVec2 Direction;
}

[Event(21)]
public partial struct EventProjectileDirection
{
    public EntityRef Owner;
    public FpVec2 Direction;
}

[Event(22)]
public partial struct EventStunned
{
    public EntityRef Target;
    public Fp StunnedTime;
}

[Event(23)]
public partial struct EventStrike
{
    public EntityRef Target;
    public StrikeEffectType Type;
}

/// <summary>For partners only, who rely on its number. The client reads the positions of both ends instead.</summary>
[Event(24)]
public partial struct EventChainLength
{
    public EntityRef Owner;
    public Fp Length;
}

[Event(25)]
public partial struct EventFadeOut
{
    public EntityRef Owner;
    public Fp Value;
}

[Event(26)]
public partial struct EventSyncFollow
{
    public EntityRef Owner;
    public FpVec2 Position;
    public FpVec2 Direction;
    public Fp ProjectileSpeed;
    public EntityRef TrailFollowRef;
}

[Event(27)]
public partial struct EventSwitchImage
{
    public EntityRef Owner;
}

[Event(28)]
public partial struct EventPlayMMFeedback
{
    public EntityRef Item;
}

[Event(29)]
public partial struct EventPlayAudioEffect
{
    public EntityRef Item;
    public AssetRefAudioPlaybackData SfxOnCreate;
}

[Event(30)]
public partial struct EventUseBezierCurve
{
    public EntityRef Item;
    public Fp Angle;
    public Fp Height;
}

[Event(31)]
public partial struct EventChangeFruitState
{
    public EntityRef Owner;
    public FruitState State;
}

[Event(32, Synced = true)]
public partial struct EventSurrenderMessage
{
    public int TeamID;
}

[Event(33, Synced = true)]
public partial struct EventSurrender
{
    public EntityRef Owner;
    public int TeamID;
}

[Event(34, Synced = true)]
public partial struct EventKillMessage
{
    public EntityRef Owner;
    public EntityRef Target;
    public int TeamID;

    public readonly string Text => "DEFEATED";
}

/// <summary>Never raised. It keeps the number reserved.</summary>
[Event(35)]
public partial struct EventMobaMessage;

[Event(36, Synced = true, Lasts = true)]
public partial struct EventGameEnded
{
    public int VictoriousTeam;
}

[Event(37, Synced = true, Lasts = true)]
public partial struct EventGameStarted;

/// <summary>For partners only, who rely on its number. The client reads the players' heroes instead.</summary>
[Event(38, Synced = true)]
public partial struct EventConfirmCloneHero
{
    public PlayerRef Player;
    public int HeroIndex;
}

[Event(39, Synced = true, Lasts = true)]
public partial struct EventBPConfirmHero
{
    public QString64 UserId;
    public int HeroIndex;
}

[Event(40, Synced = true)]
public partial struct EventNoviceGuidanceStep
{
    public EntityRef Owner;
    public int Step;
}

[Event(41, Synced = true)]
public partial struct EventMessageBroadcast
{
    public EntityRef Owner;
    public InputMessageData InputMessage;
}

[Event(42, Synced = true)]
public partial struct EventRaise
{
    public EntityRef Owner;
    public Fp RaiseCount;
}

[Event(43)]
public partial struct EventSkillData
{
    public EntityRef Owner;
    public AbilityData AbilityData;
    public FpVec2 TargetPos;
    public bool IsMoveDirectionDrift;
    public FpVec2 MoveDirection;
}

/// <summary>For partners only, who rely on its number. The client reads the heroes that exist instead.</summary>
[Event(44)]
public partial struct EventPlayerActive
{
    public PlayerRef Player;
    public EntityRef Hero;
    public int TeamID;
}

[Event(45, Synced = true)]
public partial struct EventPin
{
    public PlayerRef Player;
    public int TeamID;
    public PinedMessageType Type;
    public FpVec2 Position;
}

[Event(46, Synced = true)]
public partial struct EventPlayCommonSfx
{
    public EntityRef Owner;
    public CommonSfxType SfxType;
}

[Event(47, Synced = true)]
public partial struct EventStopRecallSfx
{
    public EntityRef Owner;
}

[Event(48, Synced = true)]
public partial struct EventChangePlayerAITakeoverStatus
{
    public EntityRef Owner;
    public bool IsAITakeover;
}

[Event(49, Synced = true)]
public partial struct EventHangUpPrompt
{
    public QString64 UserId;
}

/// <summary>A hit. The client needs this event, because the skill object often only exists within one tick.</summary>
[Event(50)]
public partial struct EventItemHit
{
    public EntityRef Item;
    public EntityRef Target;
    public AssetRefEntityPrototype Prototype;
}
