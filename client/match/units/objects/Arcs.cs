using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A way up and down again: a speed and what pulls at it.</summary>
public struct Arc
{
    public float Height, Power, Gravity;

    public readonly bool IsFlying => Power != 0 && Gravity != 0;

    /// <summary>Up and back within this time; the farther it goes, the higher.</summary>
    public static Arc Over(float distance, float time, float pull)
    {
        if (distance == 0) return default;
        float g = 25 / (time * time) + 4 * distance;
        return new() { Power = g * time / 2, Gravity = -g * pull };
    }

    public void Step(float time)
    {
        Height = Math.Max(0, Height + Power * time);
        Power += Gravity * time;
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

/// <summary>
/// A shot that is lobbed: at somebody, where he will be after a second, turning over; or at a place, each a little
/// differently. Whoever looks down on it sees it lower than it is.
/// </summary>
public sealed unsafe class TankShell : Component
{
    const float Spin = -6 * MathF.PI / 180, Seen = .35f, Flight = 1;
    static readonly Random chance = new();

    bool isAimed;

    PooledEntityView View => (PooledEntityView)Node;
    public Arc Arc { get; private set; }

    protected override void OnCreate() => View.Bound += () => Arc = Begin();

    Arc Begin()
    {
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null) return default;
        bool isLobbed = false;
        foreach (ref var behavior in frame.Open(item->BehaviorData)) isLobbed |= behavior.Field == BehaviorData.TANK;
        if (!isLobbed) return default;
        isAimed = frame.Has<Transform2D>(item->Target);
        return isAimed ? Arc.Over(Distance(frame, *item), Flight, 1.1f) : Arc.Over(item->SkillPosition.Length.ToFloat(), Flight, chance.Next(9, 13) / 10f);
    }

    static float Distance(Frame frame, in ItemData item)
    {
        var aim = frame.Get<Transform2D>(item.Target).Position;
        var unit = frame.Find<CharacterData>(item.Target);
        if (unit != null && unit->Type == UnitType.Minion) aim += frame.Get<KCC>(item.Target).Velocity;
        return FpVec2.Distance(aim, item.InitPosition).ToFloat();
    }

    protected override void OnUpdate(float time)
    {
        if (!Arc.IsFlying) return;
        var arc = Arc;
        arc.Step(time);
        Arc = arc;
        View.Height = arc.Height * Seen;
        if (isAimed) View.Turn += Spin * time * 60;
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
        (arc, isJump) = (new() { Power = g * time / 2, Gravity = -g }, true);
    }

    protected override void OnUpdate(float time)
    {
        if (!isJump || View.Carrier is not { } jumper) return;
        arc.Step(time);
        jumper.Height = arc.Height;
        if (arc.Height == 0 && arc.Power < 0) isJump = false;
    }
}
