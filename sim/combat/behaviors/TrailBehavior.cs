using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Leaves a trail of pieces behind the object. The trail can stop, wait and retract.</summary>
public unsafe partial struct TrailBehavior
{
    /// <summary>Seconds from which a tick counts as long.</summary>
    static readonly Fp LongTick = (Fp)0.03;

    /// <summary>Factor by which the way back is faster than the way out.</summary>
    static readonly Fp TakeBackHaste = (Fp)1.5;

    public void Init(Frame frame, EntityRef entity, ref ItemData item, EntityRef target, EntityRef owner,
        FpVec2 direction)
    {
        IsApply = false;
        TakeBack.IsTakeBack = false;
        Direction = direction;
        Timed = Rounded(frame, StartInterval);
        FadeOut.Value = 1;

        var items = frame.Open(item.Items);
        items.Clear();
        items.Add(entity);

        if (Chain.IsEnabled)
        {
            if (Direction.X < 0) Chain.StartPos.X = -Chain.StartPos.X;
            var from = frame.Find<Transform2D>(owner);
            if (from != null) Chain.StartPos += from->Position;
        }
        if (Timed <= 0)
        {
            TryInstantiateProjectile(frame, entity, ref item, target);
            Timed = Rounded(frame, Interval);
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
            Timed = Rounded(frame, Interval);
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

    /// <summary>Stops the trail in the next tick, after a contact.</summary>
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

        if (TakeBack.Time > 0 && TakeBack.Time <= dt || IsApply && !TakeBack.IsApplyTakeBack)
        {
            SetSpeed(frame, ref item, 0);
            EndTouches(frame, ref item);
        }
    }

    void OnTakeBack(Frame frame, EntityRef entity, ref ItemData item, Fp dt)
    {
        TakeBack.IsTakeBack = true;
        var abilities = frame.Find<Abilities>(item.Owner);
        if (abilities != null) abilities->SetPlayAbilityAnim(frame, item.Owner, TakeBack.Timer / TakeBackHaste + dt);
        EndTouches(frame, ref item);

        var speed = IsApply && !TakeBack.IsApplyTakeBack ? 0 : TakeBack.Speed;
        foreach (var piece in frame.Open(item.Items))
        {
            var part = frame.Find<ItemData>(piece);
            if (part == null) continue;
            SetSpeed(frame, ref *part, speed);
            foreach (ref var behavior in frame.Open(part->BehaviorData))
            {
                if (behavior.Field != BehaviorData.TIMEDDESTROY || behavior.TimedDestroy.Timeout <= 0) continue;
                Fp lived = behavior.TimedDestroy.Time - behavior.TimedDestroy.Timeout;
                behavior.TimedDestroy.Timeout = TimeToReturn(lived, piece == entity, dt);
            }
        }
    }

    readonly Fp TimeToReturn(Fp lived, bool isHead, Fp dt)
    {
        if (Chain.IsEnabled) return dt + (lived - TakeBack.StopTime) / TakeBackHaste;
        return isHead ? (lived - TakeBack.StopTime) / TakeBackHaste - dt : (TakeBack.Timer - lived) / TakeBackHaste;
    }

    static void SetSpeed(Frame frame, ref ItemData item, Fp speed)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
            if (behavior.Field == BehaviorData.MOVEDIRECTION) behavior.MoveDirection.Speed = speed;
    }

    /// <summary>Keeps the object from affecting the units that it touches from now on.</summary>
    static void EndTouches(Frame frame, ref ItemData item)
    {
        foreach (ref var behavior in frame.Open(item.BehaviorData))
        {
            if (behavior.Field == BehaviorData.APPLYONTOUCH)
                behavior.ApplyOnTouch.Conditions = BehaviorConditions.Destroy;
            if (behavior.Field == BehaviorData.INSTANTIATEONTOUCH)
                behavior.InstantiateOnTouch.Conditions = BehaviorConditions.Destroy;
        }
    }

    void TryInstantiateProjectile(Frame frame, EntityRef entity, ref ItemData item, EntityRef target)
    {
        if (ProjectilePrototype.IsNone) return;
        var piece = frame.Create(ProjectilePrototype);
        frame.Open(item.Items).Add(piece);
        var order = item.CreateSpawnSettings(frame, entity, target);
        order.Direction = Direction;
        order.Position = Chain.IsEnabled ? Chain.StartPos : frame.Get<Transform2D>(entity).Position;
        order.HasFeedback = false;
        order.SetUp(frame, piece);
    }

    /// <summary>
    /// Returns 0 for an interval of less than half a tick if ticks are long. The trail then gets a piece in every tick.
    /// </summary>
    static Fp Rounded(Frame frame, Fp interval) =>
        frame.DeltaTime >= LongTick && interval < frame.DeltaTime / 2 ? 0 : interval;
}
