using Velmora.Engine;

namespace Velmora.Sim;

public partial struct DriftData
{
    /// <summary>
    /// Sets the duration of the dash, and its end point relative to the caster. Doesn't start the dash.
    /// </summary>
    internal void Aim(in FpVec2 direction, Fp time)
    {
        Direction = direction;
        Time = time;
    }

    /// <summary>Starts a dash to a point relative to the caster.</summary>
    internal void Start(in FpVec2 direction, Fp time)
    {
        Aim(direction, time);
        Timed = time;
    }
}

// The dash or jump of an ability.
public unsafe partial struct Ability
{
    /// <summary>
    /// Returns the duration of the dash: until the ability fires, but at least one tick.
    /// </summary>
    readonly Fp DashTime(Frame frame, in FpVec2 offset) =>
        offset.Length == 0 ? 0 : FpMath.Max(DelayInstantiateProjectile, frame.DeltaTime);

    /// <summary>Prepares a dash that ends just before the target.</summary>
    void DashToward(Frame frame, EntityRef owner, ref Abilities abilities, EntityRef target)
    {
        if (target.IsNone)
        {
            Drift.Time = 0;
            return;
        }
        var offset = frame.Get<Transform2D>(target).Position - frame.Get<Transform2D>(owner).Position;
        int side = offset.X < 0 ? -1 : 1;
        offset.X -= side * DashGap;
        Drift.Aim(offset, DashTime(frame, offset));
        if (Drift.FaceTarget) Drift.FaceTargetDirection = side;
        abilities.MoveDirection = side;
    }

    void StartDrift(in CharacterData unit)
    {
        if (!Drift.IsMoveSkillEntityPosition) Drift.Timed = Drift.Time;
        Drift.StartDriftTimed = Drift.StartDriftTime;
        Drift.IntervalControl.Reset(false, 0, Type, unit);
    }

    void UpdateDrift(Frame frame, EntityRef owner, ref Abilities abilities, bool isOrdinaryAttack)
    {
        if (Drift.StartDriftTimed > 0)
        {
            Drift.StartDriftTimed -= frame.DeltaTime;
            return;
        }
        if (Drift.Timed <= 0) return;

        Fp speed = Drift.JumpSpeed != 0 ? Drift.JumpSpeed : Fp.SafeDiv(Drift.Direction.Length, Drift.Time);
        if (Drift.Timed < frame.DeltaTime) speed *= Drift.Timed / frame.DeltaTime;
        bool isFirstStep = Drift.Timed == Drift.Time;
        if (isFirstStep)
            Drift.TargetPos = frame.Get<Transform2D>(owner).Position + Drift.Direction;
        UpdatePathFinding(frame, owner, Drift.Direction.Normalized, speed, Drift.TargetPos, Drift.FaceTargetDirection);
        Drift.Timed -= frame.DeltaTime;

        if (!Drift.IntervalControl.Enabled || Drift.ProjectilePrototype.Id == 0) return;
        TryInstantiateProjectile(frame, owner, Target, new(abilities.MoveDirection, 0), FpVec2.Zero,
            Drift.ProjectilePrototype, out _, isOrdinaryAttack);
        Drift.IntervalControl.Reset(true, 0, Type, frame.Get<CharacterData>(owner));
    }

    /// <summary>Moves the caster by one step of the dash.</summary>
    public readonly void UpdatePathFinding(Frame frame, EntityRef owner, FpVec2 direction, Fp maxSpeed,
        in FpVec2 targetPosition, Fp forcedDirection)
    {
        var controller = frame.Find<KCC>(owner);
        if (controller == null || frame.Assets.Find(controller->Settings) is not { } settings) return;
        ref var unit = ref frame.Get<CharacterData>(owner);
        if (unit.IsDead || !IsExemptionControl
            && unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned or PlayerState.Unmovable)
        {
            var steering = frame.Find<NavMeshSteeringAgent>(owner);
            if (steering != null) steering->Velocity = FpVec2.Zero;
            direction = FpVec2.Zero;
            controller->Velocity = FpVec2.Zero;
        }
        var movement = settings.ComputeRawMovement(frame, owner, direction * maxSpeed, targetPosition);
        settings.SteerAndMove(frame, owner, movement, maxSpeed, forcedDirection);
    }

    /// <summary>Moves the caster onto a skill object within one tick.</summary>
    void MoveOnto(Frame frame, EntityRef owner, EntityRef item)
    {
        var body = frame.Find<Transform2D>(item);
        if (body != null) Drift.Start(body->Position - frame.Get<Transform2D>(owner).Position, frame.DeltaTime);
    }

    /// <summary>Makes the skill object of a jump last as long as the jump.</summary>
    public void OnJumpEvent(Frame frame, EntityRef item)
    {
        AnimationPlayTime = AnimationTime + Drift.Timed;
        frame.Events.JumpEvent(item, Drift.JumpSpeed, Drift.Direction.Length);
        var data = frame.Find<ItemData>(item);
        if (data != null) data->SetLifetime(frame, Drift.Timed + frame.DeltaTime);
    }
}
