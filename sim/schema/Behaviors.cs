using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A behaviour of a skill object: how it moves, how long it lasts or when it acts.</summary>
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
    /// <summary>InitOwnerAsTarget: the object follows its owner. Snap: it stays exactly on its target.</summary>
    public BehaviorConditions Conditions;

    [State] public EntityRef Target;

    /// <summary>Distance that the object flies ahead if it has no target.</summary>
    public Fp Distance;

    /// <summary>Speed in units per second.</summary>
    public Fp Speed;

    /// <summary>Direction in which the object flies if it has no target.</summary>
    [State] public FpVec2 Direction;

    /// <summary>Arc in which the object flies instead of a straight line.</summary>
    public BezierCurveData BezierCurve;
}

[Record]
public partial struct TimedDestroyBehavior
{
    /// <summary>Objects spawned at the end.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>The object's full lifetime in seconds.</summary>
    [State] public Fp Time;

    /// <summary>
    /// Seconds until the object ends. Toughness shortens this time for objects that only slow a unit.
    /// </summary>
    public Fp Timeout;

    /// <summary>Direction of the objects spawned at the end.</summary>
    [State] public FpVec2 Direction;
}

[Record]
public partial struct MoveDirectionBehavior
{
    /// <summary>Distance in front of its owner at which the object appears.</summary>
    public Fp InitOffset;

    /// <summary>
    /// Speed in units per second. TANK replaces it with the speed for a flight of one second. TRAIL replaces it when
    /// the trail stops or returns.
    /// </summary>
    public Fp Speed;

    /// <summary>Change of the speed per second. Negative: the object slows down until it stops.</summary>
    public Fp SpeedAttenuation;

    /// <summary>Seconds until the speed begins to change.</summary>
    public Fp StartAttenuationTime;

    /// <summary>Offset from the owner at which the object appears, for a flight to the right.</summary>
    public FpVec2 AnchorOffset;

    [State] public FpVec2 Direction;

    /// <summary>Flight to the place that the player has aimed at, where the object ends.</summary>
    public MoveToFixedPosition MoveToFixedPos;

    /// <summary>Arc in which the object flies to the place that the player has aimed at.</summary>
    public BezierCurveData BezierCurve;
}

[Record]
public partial struct ApplyOnTouchBehavior
{
    /// <summary>
    /// TriggerEnter: acts once on each unit that enters. Trigger: acts on the units inside in every tick.
    /// </summary>
    public CollisionType TouchType;

    /// <summary>Whether the object has touched a wall.</summary>
    [State] public bool IsApplyBuilding;

    /// <summary>
    /// Which units the object affects, and whether it ends after the first one. A trail affects nobody on its way back.
    /// </summary>
    public BehaviorConditions Conditions;

    [Unread] public Fp ApplyTime;
    /// <summary>Tick in which the object appeared. Nothing reads it.</summary>
    [State] public Fp CreationTime;
}

[Record]
public partial struct ApplyWhenCloseBehavior
{
    /// <summary>InitOwnerAsTarget: acts on the owner. Destroy: acts only once.</summary>
    public BehaviorConditions Conditions;

    [State] public EntityRef Target;

    /// <summary>Distance from the target within which the object acts.</summary>
    public Fp Distance;
}

[Record]
public partial struct InstantiateOnTouchBehavior
{
    /// <summary>
    /// TriggerEnter: acts once on each unit that enters. Trigger: acts on the units inside in every tick.
    /// </summary>
    public CollisionType TouchType;

    /// <summary>Whether the object has already spawned others.</summary>
    [State] public bool IsApply;
    /// <summary>Whether the object has touched a wall.</summary>
    [State] public bool IsApplyBuilding;

    /// <summary>Objects spawned for each contact.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>Which units the object reacts to, and whether it ends after the first one.</summary>
    public BehaviorConditions Conditions;

    /// <summary>Direction of the spawned objects.</summary>
    [State] public FpVec2 Direction;
}

[Record]
public partial struct ApplyOnTimeBehavior
{
    /// <summary>
    /// Trigger: each time, the object affects all units inside. TriggerEnter: only units that enter in that tick.
    /// </summary>
    public CollisionType TouchType;

    /// <summary>
    /// Whether the object has acted. For a repeating object: whether it has acted in the current interval.
    /// </summary>
    [State] public bool IsApply;

    /// <summary>Whether the object acts repeatedly.</summary>
    public bool IsLoopApply;

    /// <summary>Objects spawned for each unit affected.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>
    /// Which units the object affects. Destroy: the object ends after the first unit. DestroyAfterApply: it ends after
    /// all units.
    /// </summary>
    public BehaviorConditions Conditions;

    /// <summary>Maximum number of times that the object affects the same unit.</summary>
    public Fp LoopApplyCount;

    /// <summary>Seconds between two actions of a repeating object.</summary>
    public Fp LoopApplyTime;

    /// <summary>Seconds until a repeating object acts again.</summary>
    [State] public Fp LoopApplyTimed;

    /// <summary>Seconds until the object acts for the first time.</summary>
    public Fp TimedApply;
}

[Record, State]
public partial struct ChainBehavior
{
    /// <summary>The object itself.</summary>
    public EntityRef Item;
    public EntityRef Owner;
    public EntityRef Target;
}

[Record]
public partial struct TrailBehavior
{
    /// <summary>Whether the trail has hit something.</summary>
    [State] public bool IsApply;

    /// <summary>Object that forms a piece of the trail.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Seconds between two pieces.</summary>
    public Fp Interval;

    /// <summary>Added to the interval after each piece.</summary>
    public Fp IntervalPerAdd;

    /// <summary>Minimum interval.</summary>
    public Fp MinInterval;

    /// <summary>Seconds until the first piece. 0: it appears at once.</summary>
    public Fp StartInterval;

    /// <summary>Seconds until the next piece.</summary>
    [State] public Fp Timed;
    [State] public FpVec2 Direction;

    /// <summary>Lets all pieces start at the same place.</summary>
    public Chain Chain;

    /// <summary>Lets the trail fade.</summary>
    public FadeOut FadeOut;

    /// <summary>Lets the trail return.</summary>
    public TakeBack TakeBack;
}

/// <summary>Turns the object.</summary>
[Record]
public partial struct RotationBehavior
{
    /// <summary>Initial angle in radians.</summary>
    public Fp InitRotation;

    /// <summary>Rotation in radians per second, counter-clockwise.</summary>
    public Fp UpdateRotation;
}

[Record]
public partial struct DistanceIncreasesDamageBehavior
{
    /// <summary>Seconds of flight in which damage and stun increase.</summary>
    public Fp MaxTime;

    /// <summary>Seconds since the start of the flight.</summary>
    [State] public Fp Timed;

    /// <summary>MinValue: damage added during MaxTime for each skill level.</summary>
    public Range DamageRange;

    /// <summary>MaxValue: seconds added to the stun during MaxTime.</summary>
    public Range StunnedRange;
}

/// <summary>Aims the object so that it reaches its target after one second.</summary>
[Record]
public partial struct TankBehavior;

/// <summary>Lets a hit bounce from unit to unit.</summary>
[Record]
public partial struct EjectionBehavior
{
    /// <summary>Object sent to the next unit.</summary>
    public AssetRefEntityPrototype ProjectilePrototype;

    /// <summary>Number of bounces so far.</summary>
    [State] public Fp EjectedCount;

    /// <summary>Maximum distance between the last unit hit and the next one.</summary>
    public Fp EjectionRange;

    /// <summary>Maximum number of bounces.</summary>
    public Fp MaxEjectionCount;

    /// <summary>Damage to the next unit, as a negative number. 0: the damage set in the object's prototype.</summary>
    public Fp Value;
}

[Record]
public partial struct RandomInstantiationBehavior
{
    /// <summary>Objects to spawn.</summary>
    public ListOf<ProjectileData> ProjectileDatas;

    /// <summary>Probability that the objects are spawned, from 0 to 1.</summary>
    public Fp Random;
}

/// <summary>A flight in an arc, to a fixed place or to a unit that may be moving.</summary>
[Record]
public partial struct BezierCurveData
{
    /// <summary>Whether the object flies in an arc.</summary>
    public bool IsEnabled;

    /// <summary>Height above the ground at the start of the flight.</summary>
    public Fp InitialHeight;

    /// <summary>How far the arc bends to the side, for every second object of a volley.</summary>
    public Fp MaxRandomHeight;

    /// <summary>How far the arc bends to the side, for the first object of a volley, the third and so on.</summary>
    public Fp MinRandomHeight;

    /// <summary>Duration of the flight in seconds.</summary>
    [State] public Fp Time;
    /// <summary>Seconds since the start of the flight.</summary>
    [State] public Fp Timer;
    /// <summary>Direction in which the drawn object points.</summary>
    [State] public FpVec2 AngleDir;
    /// <summary>End of a flight to a fixed place.</summary>
    [State] public FpVec2 EndPos;
    [State] public FpVec2 StartPos;
    /// <summary>Control point of the curve.</summary>
    [State] public FpVec2 ThirdPointPos;
}

/// <summary>A straight flight to the place at which the player has aimed.</summary>
[Record]
public partial struct MoveToFixedPosition
{
    /// <summary>Whether the flight ends where the player has aimed.</summary>
    public bool IsEnabled;

    /// <summary>Speed in units per second.</summary>
    public Fp Speed;

    /// <summary>Seconds until the object arrives.</summary>
    [State] public Fp Time;
    [State] public FpVec2 MoveDirection;
}

/// <summary>Lets all pieces of a trail start at the same place.</summary>
[Record]
public partial struct Chain
{
    /// <summary>Whether all pieces of the trail start at StartPos.</summary>
    public bool IsEnabled;

    /// <summary>Offset from the owner, for a trail to the right.</summary>
    public FpVec2 StartPos;
}

/// <summary>Lets a trail fade.</summary>
[Record]
public partial struct FadeOut
{
    /// <summary>Share of the trail that fades per second. 1: all of it.</summary>
    public Fp Speed;

    /// <summary>Seconds until the trail begins to fade.</summary>
    public Fp StartTime;

    /// <summary>Opacity of the trail. 1: opaque, 0: invisible.</summary>
    [State] public Fp Value;
}

/// <summary>Lets a trail stop, wait and return to its owner.</summary>
[Record]
public partial struct TakeBack
{
    /// <summary>Whether the trail also returns after it has hit something.</summary>
    public bool IsApplyTakeBack;

    /// <summary>Whether the trail returns.</summary>
    public bool IsEnabled;

    /// <summary>Whether the trail is returning.</summary>
    [State] public bool IsTakeBack;

    /// <summary>Speed on the way back in units per second. Negative, because the trail moves backwards.</summary>
    public Fp Speed;

    /// <summary>Seconds for which the trail waits before it returns.</summary>
    public Fp StopTime;

    /// <summary>Seconds until the trail stops.</summary>
    public Fp Time;

    /// <summary>Seconds that the trail took on its way out.</summary>
    [State] public Fp Timer;
}
