using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Leaves a trail of pieces behind the object. The trail can stop, wait and retract.</summary>
public unsafe partial struct TrailBehavior
{
    /// <summary>
    /// Length of a tick in seconds from which <see cref="RoundInterval"/> rounds short intervals to 0.
    /// </summary>
    static readonly Fp LongTick = (Fp)0.03;

    /// <summary>Factor by which the trail returns faster than it has flown out.</summary>
    static readonly Fp TakeBackHaste = (Fp)1.5;

    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner,
        FpVec2 direction)
    {
        IsApply = false;
        TakeBack.IsTakeBack = false;
        Direction = direction;
        Timed = RoundInterval(frame, StartInterval);
        FadeOut.Value = 1;

        var items = frame.Open(item.Items);
        items.Clear();
        items.Add(entity);

        if (Chain.IsEnabled)
        {
            if (Direction.X < 0) Chain.StartPos.X = -Chain.StartPos.X;
            var ownerBody = frame.Find<Transform2D>(owner);
            if (ownerBody != null) Chain.StartPos += ownerBody->Position;
        }
        if (Timed <= 0)
        {
            TryInstantiateProjectile(frame, entity, ref item, target);
            Timed = RoundInterval(frame, Interval);
        }
    }

    public void Update(Frame frame, EntityRef entity, ref ItemData item)
    {
        var dt = frame.DeltaTime;
        if (TakeBack.IsEnabled)
        {
            UpdateTakeBack(frame, entity, ref item, dt);
            if (TakeBack.Time <= 0) return;
        }

        FadeOut.StartTime -= dt;
        if (Timed <= 0)
        {
            TryInstantiateProjectile(frame, entity, ref item, EntityRef.None);
            Interval = FpMath.Max(MinInterval, Interval + IntervalPerAdd);
            Timed = RoundInterval(frame, Interval);
        }
        else
        {
            Timed -= dt;
        }
        if (FadeOut.StartTime < 0)
        {
            FadeOut.Value -= FadeOut.Speed * dt;
            frame.Events.FadeOut(entity, FadeOut.Value);
        }
    }

    /// <summary>Stops the trail in the next tick, because it has hit something.</summary>
    public void Stop(Frame frame)
    {
        IsApply = true;
        TakeBack.Time = frame.DeltaTime;
    }

    void UpdateTakeBack(Frame frame, EntityRef entity, ref ItemData item, Fp dt)
    {
        TakeBack.Time -= dt;
        if (TakeBack.Time > 0)
        {
            TakeBack.Timer += dt;
        }
        else if (TakeBack.Time > -dt)
        {
            foreach (var piece in frame.Open(item.Items))
            {
                var part = frame.Find<ItemData>(piece);
                if (part != null) SetSpeed(frame, ref *part, 0);
            }
        }

        if (TakeBack.Time <= -TakeBack.StopTime && !TakeBack.IsTakeBack) OnTakeBack(frame, entity, ref item, dt);

        bool stopsNow = TakeBack.Time > 0 && TakeBack.Time <= dt;
        if (stopsNow || StaysWhereItHit)
        {
            SetSpeed(frame, ref item, 0);
            DisableTouch(frame, ref item);
        }
    }

    /// <summary>Whether the trail has hit something, and doesn't return from there.</summary>
    readonly bool StaysWhereItHit => IsApply && !TakeBack.IsApplyTakeBack;

    /// <summary>Makes the trail return.</summary>
    void OnTakeBack(Frame frame, EntityRef entity, ref ItemData item, Fp dt)
    {
        TakeBack.IsTakeBack = true;
        var abilities = frame.Find<Abilities>(item.Owner);
        if (abilities != null) abilities->SetPlayAbilityAnim(frame, item.Owner, TakeBack.Timer / TakeBackHaste + dt);
        DisableTouch(frame, ref item);

        var speed = StaysWhereItHit ? 0 : TakeBack.Speed;
        foreach (var piece in frame.Open(item.Items))
        {
            var part = frame.Find<ItemData>(piece);
            if (part == null) continue;
            SetSpeed(frame, ref *part, speed);
            foreach (ref var behavior in frame.Open(part->BehaviorData))
            {
                if (behavior.Field != BehaviorData.TIMEDDESTROY || behavior.TimedDestroy.Timeout <= 0) continue;
                Fp age = behavior.TimedDestroy.Time - behavior.TimedDestroy.Timeout;
                behavior.TimedDestroy.Timeout = TimeToReturn(age, piece == entity, dt);
            }
        }
    }

    /// <summary>Returns the seconds until a piece of the trail is back at the owner.</summary>
    /// <param name="age">seconds since the piece appeared</param>
    /// <param name="isHead">whether the piece is the object that leaves the trail</param>
    readonly Fp TimeToReturn(Fp age, bool isHead, Fp dt)
    {
        if (Chain.IsEnabled) return dt + (age - TakeBack.StopTime) / TakeBackHaste;
        return isHead ? (age - TakeBack.StopTime) / TakeBackHaste - dt : (TakeBack.Timer - age) / TakeBackHaste;
    }

    static void SetSpeed(Frame frame, ref ItemData item, Fp speed)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
            if (behavior.Field == BehaviorData.MOVEDIRECTION) behavior.MoveDirection.Speed = speed;
    }

    /// <summary>After this call, the object doesn't affect the units that it touches.</summary>
    static void DisableTouch(Frame frame, ref ItemData item)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field == BehaviorData.APPLYONTOUCH)
                behavior.ApplyOnTouch.Conditions = BehaviorConditions.Destroy;
            if (behavior.Field == BehaviorData.INSTANTIATEONTOUCH)
                behavior.InstantiateOnTouch.Conditions = BehaviorConditions.Destroy;
        }
    }

    /// <summary>Adds a piece to the trail.</summary>
    void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target)
    {
        if (ProjectilePrototype.IsNone) return;
        var piece = frame.Create(ProjectilePrototype);
        frame.Open(item.Items).Add(piece);
        var skillObject = item.CreateSpawnSettings(frame, entity, target);
        skillObject.Direction = Direction;
        skillObject.Position = Chain.IsEnabled ? Chain.StartPos : frame.Get<Transform2D>(entity).Position;
        skillObject.HasFeedback = false;
        skillObject.SetUp(frame, piece);
    }

    /// <summary>
    /// If ticks are long, returns 0 for intervals shorter than half a tick. The trail then gets a piece in every tick.
    /// </summary>
    static Fp RoundInterval(Frame frame, Fp interval) =>
        frame.DeltaTime >= LongTick && interval < frame.DeltaTime / 2 ? 0 : interval;
}
