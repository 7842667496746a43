using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A way up and down again: a speed and what pulls at it.</summary>
struct Arc
{
    public float Power, Gravity;

    public readonly bool IsFlying => Power != 0 && Gravity != 0;

    /// <summary>One picture of it. Answers the new height; on the ground 0.</summary>
    public float Step(float height, float time)
    {
        height = Math.Max(0, height + Power * time);
        Power += Gravity * time;
        return height;
    }
}

/// <summary>An object that flies along an arc is drawn as high as the match says, with its nose along the arc.</summary>
public sealed class ItemBezierCurve : Component
{
    Vector2 before;
    float heightBefore;

    PooledEntityView View => (PooledEntityView)Node;

    internal static void Hear(UnitEvents events) => events.To<ItemBezierCurve, EventUseBezierCurve>(e => e.Item, (me, e) => me.Fly(e.Height.ToFloat()));

    void Fly(float height) => View.Height = height;

    protected override void OnUpdate(float time)
    {
        if (View.Height > 0 && before != default && before != View.Ground) (View.Way, View.Climb) = (View.Ground - before, View.Height - heightBefore);
        (before, heightBefore) = (View.Ground, View.Height);
    }
}

/// <summary>A shell that is lobbed at somebody comes down on him after a second, turning over.</summary>
public sealed unsafe class TankShell : Component
{
    const float Spin = -6 * MathF.PI / 180, Flat = .35f;

    public float time = 1;
    Arc arc;

    PooledEntityView View => (PooledEntityView)Node;

    protected override void OnCreate() => View.Bound += () => arc = Begin();

    Arc Begin()
    {
        View.Turn = 0;
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null) return default;
        foreach (ref var behavior in frame.Open(item->BehaviorData))
            if (behavior.Field == BehaviorData.TANK) return Toward(Distance(frame, *item));
        return default;
    }

    static float Distance(Frame frame, in ItemData item)
    {
        var from = frame.Find<Transform2D>(item.Owner);
        var to = frame.Find<Transform2D>(item.Target);
        if (from == null || to == null) return item.SkillPosition.Length.ToFloat();
        var aim = to->Position;
        var unit = frame.Find<CharacterData>(item.Target);
        if (unit != null && unit->Type == UnitType.Minion) aim += frame.Get<KCC>(item.Target).Velocity;
        return FpVec2.Distance(aim, from->Position).ToFloat();
    }

    /// <summary>High enough to be a lob; seen from above it looks flatter than it is.</summary>
    Arc Toward(float distance)
    {
        float g = (25 / (time * time) + 4 * distance) * Flat;
        return new() { Power = g * time / 2, Gravity = -g };
    }

    protected override void OnUpdate(float time)
    {
        if (!arc.IsFlying) return;
        View.Height = arc.Step(View.Height, time);
        View.Turn += Spin * time * 60;
    }
}

/// <summary>Who jumps with a skill rises and comes down with its object.</summary>
public sealed class Jump : Component
{
    Arc arc;
    bool isJump;

    PooledEntityView View => (PooledEntityView)Node;

    internal static void Hear(UnitEvents events) => events.To<Jump, EventJumpEvent>(e => e.Owner, (me, e) => me.Begin(e.Speed, e.Distance));

    void Begin(Fp speed, Fp distance)
    {
        if (speed == 0 || distance == 0) return;
        float time = (distance / speed).ToFloat(), g = 2 * distance.ToFloat() / (time * time);
        (arc.Power, arc.Gravity, isJump) = (g * time / 2, -g, true);
    }

    protected override void OnUpdate(float time)
    {
        if (!isJump || View.Carrier is not { } jumper) return;
        jumper.Height = arc.Step(jumper.Height, time);
        if (jumper.Height == 0 && arc.Power < 0) isJump = false;
    }
}
