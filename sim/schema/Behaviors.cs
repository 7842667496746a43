using System.Diagnostics.CodeAnalysis;
using Velmora.Simulation;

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
    public BehaviorConditions Conditions;
    public EntityRef Target;
    public Fp Distance;
    public Fp Speed;
    public FpVec2 Direction;
    public BezierCurveData BezierCurve;
}

[Record]
public partial struct TimedDestroyBehavior
{
    public ListOf<ProjectileData> ProjectileDatas;
    public Fp Time;
    public Fp Timeout;
    public FpVec2 Direction;
}

[Record]
public partial struct MoveDirectionBehavior
{
    public Fp InitOffset;
    public Fp Speed;
    public Fp SpeedAttenuation;
    public Fp StartAttenuationTime;
    public FpVec2 AnchorOffset;
    public FpVec2 Direction;
    public MoveToFixedPosition MoveToFixedPos;
    public BezierCurveData BezierCurve;
}

[Record]
public partial struct ApplyOnTouchBehavior
{
    public CollisionType TouchType;
    public bool IsApplyBuilding;
    public BehaviorConditions Conditions;
    public Fp ApplyTime;
    public Fp CreationTime;
}

[Record]
public partial struct ApplyWhenCloseBehavior
{
    public BehaviorConditions Conditions;
    public EntityRef Target;
    public Fp Distance;
}

[Record]
public partial struct InstantiateOnTouchBehavior
{
    public CollisionType TouchType;
    public bool IsApply;
    public bool IsApplyBuilding;
    public ListOf<ProjectileData> ProjectileDatas;
    public BehaviorConditions Conditions;
    public FpVec2 Direction;
}

[Record]
public partial struct ApplyOnTimeBehavior
{
    public CollisionType TouchType;
    public bool IsApply;
    public bool IsLoopApply;
    public ListOf<ProjectileData> ProjectileDatas;
    public BehaviorConditions Conditions;
    public Fp LoopApplyCount;
    public Fp LoopApplyTime;
    public Fp LoopApplyTimed;
    public Fp TimedApply;
}

[Record]
public partial struct ChainBehavior
{
    public EntityRef Item;
    public EntityRef Owner;
    public EntityRef Target;
}

[Record]
public partial struct TrailBehavior
{
    public bool IsApply;
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp Interval;
    public Fp IntervalPerAdd;
    public Fp MinInterval;
    public Fp StartInterval;
    public Fp Timed;
    public FpVec2 Direction;
    public Chain Chain;
    public FadeOut FadeOut;
    public TakeBack TakeBack;
}

[Record]
public partial struct RotationBehavior
{
    public Fp InitRotation;
    public Fp UpdateRotation;
}

[Record]
public partial struct DistanceIncreasesDamageBehavior
{
    public Fp MaxTime;
    public Fp Timed;
    public Range DamageRange;
    public Range StunnedRange;
}

[Record]
public partial struct TankBehavior;

[Record]
public partial struct EjectionBehavior
{
    public AssetRefEntityPrototype ProjectilePrototype;
    public Fp EjectedCount;
    public Fp EjectionRange;
    public Fp MaxEjectionCount;
    public Fp Value;
}

[Record]
public partial struct RandomInstantiationBehavior
{
    public ListOf<ProjectileData> ProjectileDatas;
    public Fp Random;
}

/// <summary>A flight in an arc.</summary>
[Record]
public partial struct BezierCurveData
{
    public bool IsEnabled;
    public Fp InitialHeight;
    public Fp MaxRandomHeight;
    public Fp MinRandomHeight;
    public Fp Time;
    public Fp Timer;
    public FpVec2 AngleDir;
    public FpVec2 EndPos;
    public FpVec2 StartPos;
    public FpVec2 ThirdPointPos;
}

[Record]
public partial struct MoveToFixedPosition
{
    public bool IsEnabled;
    public Fp Speed;
    public Fp Time;
    public FpVec2 MoveDirection;
}

[Record]
public partial struct Chain
{
    public bool IsEnabled;
    public FpVec2 StartPos;
}

[Record]
public partial struct FadeOut
{
    public Fp Speed;
    public Fp StartTime;
    public Fp Value;
}

[Record]
public partial struct TakeBack
{
    public bool IsApplyTakeBack;
    public bool IsEnabled;
    public bool IsTakeBack;
    public Fp Speed;
    public Fp StopTime;
    public Fp Time;
    public Fp Timer;
}
