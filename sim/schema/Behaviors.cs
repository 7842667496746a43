using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What a skill object does from tick to tick.</summary>
[Union]
public partial struct BehaviorData
{
    [UnscopedRef] public partial ref FollowBehavior Follow { get; }
    [UnscopedRef] public partial ref TimedDestroyBehavior TimedDestroy { get; }
    [UnscopedRef] public partial ref MoveDirectionBehavior MoveDirection { get; }
    [UnscopedRef] public partial ref ApplyOnTouchBehavior ApplyOnTouch { get; }
    [UnscopedRef] public partial ref ApplyWhenCloseBehavior ApplyWhenClose { get; }
    [UnscopedRef] public partial ref InstantiateOnTouchBehavior InstantiateOnTouch { get; }
    [UnscopedRef] public partial ref ApplyOnTimeBehavior ApplyOnTime { get; }
    [UnscopedRef] public partial ref ChainBehavior Chain { get; }
    [UnscopedRef] public partial ref TrailBehavior Trail { get; }
    [UnscopedRef] public partial ref RotationBehavior Rotation { get; }
    [UnscopedRef] public partial ref DistanceIncreasesDamageBehavior DistanceIncreasesDamage { get; }
    [UnscopedRef] public partial ref TankBehavior Tank { get; }
    [UnscopedRef] public partial ref EjectionBehavior Ejection { get; }
    [UnscopedRef] public partial ref RandomInstantiationBehavior RandomInstantiation { get; }
}

[Record]
public partial struct FollowBehavior
{
    /// <summary>InitOwnerAsTarget homes on the owner, Snap sticks to the target.</summary>
    public BehaviorConditions Conditions;

    [State] public EntityRef Target;

    /// <summary>How far it flies ahead when it has no target.</summary>
    public Fp Distance;

    /// <summary>Units a second.</summary>
    public Fp Speed;

    [State] public FpVec2 Direction;

    /// <summary>An arc in place of the straight way.</summary>
    public BezierCurveData BezierCurve;
}

[Record]
public partial struct TimedDestroyBehavior
{
    /// <summary>Sent out when it ends.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    [State] public Fp Time;

    /// <summary>Seconds until it ends. Toughness shortens what only slows.</summary>
    public Fp Timeout;

    [State] public FpVec2 Direction;
}

[Record]
public partial struct MoveDirectionBehavior
{
    /// <summary>How far before its owner it appears.</summary>
    public Fp InitOffset;

    /// <summary>Units a second. What a trail leaves is as fast as its head, and what a tank shoots takes a second to its target.</summary>
    public Fp Speed;

    /// <summary>What its speed gains in a second; negative slows it until it stands.</summary>
    public Fp SpeedAttenuation;

    /// <summary>Seconds until its speed changes.</summary>
    public Fp StartAttenuationTime;

    /// <summary>Where on its owner it appears; written for a flight to the right.</summary>
    public FpVec2 AnchorOffset;

    [State] public FpVec2 Direction;

    /// <summary>It flies to the place aimed at, and ends there.</summary>
    public MoveToFixedPosition MoveToFixedPos;

    /// <summary>An arc on the way to a fixed place.</summary>
    public BezierCurveData BezierCurve;
}

[Record]
public partial struct ApplyOnTouchBehavior
{
    /// <summary>TriggerEnter acts when somebody comes in, Trigger in each tick in which he is there.</summary>
    public CollisionType TouchType;

    [State] public bool IsApplyBuilding;

    /// <summary>Whom it reaches, and whether it ends with that. On its way back a trail reaches nobody.</summary>
    public BehaviorConditions Conditions;

    [Unread] public Fp ApplyTime;
    [State] public Fp CreationTime;
}

[Record]
public partial struct ApplyWhenCloseBehavior
{
    /// <summary>InitOwnerAsTarget acts on the owner, Destroy acts once.</summary>
    public BehaviorConditions Conditions;

    [State] public EntityRef Target;

    /// <summary>How near its target has to be.</summary>
    public Fp Distance;
}

[Record]
public partial struct InstantiateOnTouchBehavior
{
    /// <summary>TriggerEnter acts when somebody comes in, Trigger in each tick in which he is there.</summary>
    public CollisionType TouchType;

    [State] public bool IsApply;
    [State] public bool IsApplyBuilding;

    /// <summary>Sent out at each touch.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>Whom it reaches, and whether it ends with that.</summary>
    public BehaviorConditions Conditions;

    [State] public FpVec2 Direction;
}

[Record]
public partial struct ApplyOnTimeBehavior
{
    /// <summary>Trigger reaches who is there at that time; TriggerEnter only who comes in that very tick.</summary>
    public CollisionType TouchType;

    [State] public bool IsApply;

    /// <summary>It acts again and again.</summary>
    public bool IsLoopApply;

    /// <summary>Sent out for each whom it reaches.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>Whom it reaches. Destroy ends it with the first, DestroyAfterApply when all have got theirs.</summary>
    public BehaviorConditions Conditions;

    /// <summary>How often it reaches the same unit at most.</summary>
    public Fp LoopApplyCount;

    /// <summary>Seconds from one time to the next.</summary>
    public Fp LoopApplyTime;

    [State] public Fp LoopApplyTimed;

    /// <summary>Seconds until it acts.</summary>
    public Fp TimedApply;
}

[Record, State]
public partial struct ChainBehavior
{
    public EntityRef Item;
    public EntityRef Owner;
    public EntityRef Target;
}

[Record]
public partial struct TrailBehavior
{
    [State] public bool IsApply;

    /// <summary>A piece of the trail.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Seconds from one piece to the next.</summary>
    public Fp Interval;

    /// <summary>What each piece adds to the interval.</summary>
    public Fp IntervalPerAdd;

    /// <summary>The least that the interval shrinks to.</summary>
    public Fp MinInterval;

    /// <summary>Seconds until the first piece; 0: it is there at once.</summary>
    public Fp StartInterval;

    [State] public Fp Timed;
    [State] public FpVec2 Direction;

    /// <summary>All pieces begin at one place.</summary>
    public Chain Chain;

    /// <summary>It fades.</summary>
    public FadeOut FadeOut;

    /// <summary>It comes back.</summary>
    public TakeBack TakeBack;
}

/// <summary>Turns the object.</summary>
[Record]
public partial struct RotationBehavior
{
    /// <summary>Its first angle, in radians.</summary>
    public Fp InitRotation;

    /// <summary>Radians by which it turns in a second, counter-clockwise.</summary>
    public Fp UpdateRotation;
}

[Record]
public partial struct DistanceIncreasesDamageBehavior
{
    /// <summary>For so many seconds of flight it gains.</summary>
    public Fp MaxTime;

    [State] public Fp Timed;

    /// <summary>MinValue is what its damage gains for each level of the skill.</summary>
    public Range DamageRange;

    /// <summary>MaxValue is how many seconds its stun gains.</summary>
    public Range StunnedRange;
}

[Record]
public partial struct TankBehavior;

[Record]
public partial struct EjectionBehavior
{
    /// <summary>Sent to the next one.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    [State] public Fp EjectedCount;

    /// <summary>How near to the one who was hit he has to be.</summary>
    public Fp EjectionRange;

    /// <summary>How often it bounces.</summary>
    public Fp MaxEjectionCount;

    /// <summary>What it does to the next one: damage is negative. 0: as the object has it.</summary>
    public Fp Value;
}

[Record]
public partial struct RandomInstantiationBehavior
{
    /// <summary>What it sends out then.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>How likely it is, from 0 to 1.</summary>
    public Fp Random;
}

/// <summary>A flight in an arc.</summary>
[Record]
public partial struct BezierCurveData
{
    /// <summary>The flight goes in an arc.</summary>
    public bool IsEnabled;

    /// <summary>How high above the ground it begins; it comes down on the way.</summary>
    public Fp InitialHeight;

    /// <summary>How far aside every second object of a volley flies.</summary>
    public Fp MaxRandomHeight;

    /// <summary>How far aside the others fly.</summary>
    public Fp MinRandomHeight;

    [State] public Fp Time;
    [State] public Fp Timer;
    [State] public FpVec2 AngleDir;
    [State] public FpVec2 EndPos;
    [State] public FpVec2 StartPos;
    [State] public FpVec2 ThirdPointPos;
}

[Record]
public partial struct MoveToFixedPosition
{
    /// <summary>The flight ends where the player aimed.</summary>
    public bool IsEnabled;

    /// <summary>Units a second.</summary>
    public Fp Speed;

    [State] public Fp Time;
    [State] public FpVec2 MoveDirection;
}

[Record]
public partial struct Chain
{
    /// <summary>All pieces of the trail begin at StartPos.</summary>
    public bool IsEnabled;

    /// <summary>Counted from the owner, for a trail to the right.</summary>
    public FpVec2 StartPos;
}

[Record]
public partial struct FadeOut
{
    /// <summary>How much of it fades in a second: 1 is all.</summary>
    public Fp Speed;

    /// <summary>Seconds until it begins to fade.</summary>
    public Fp StartTime;

    [State] public Fp Value;
}

[Record]
public partial struct TakeBack
{
    /// <summary>It comes back also when it has hit somebody.</summary>
    public bool IsApplyTakeBack;

    /// <summary>The trail can be taken back.</summary>
    public bool IsEnabled;

    [State] public bool IsTakeBack;

    /// <summary>Units a second on the way back; negative, as it goes backwards.</summary>
    public Fp Speed;

    /// <summary>For how many seconds it lies still before that.</summary>
    public Fp StopTime;

    /// <summary>Seconds until it stops.</summary>
    public Fp Time;

    [State] public Fp Timer;
}
