using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The movement of an object that rises and falls. Power is the vertical speed.</summary>
public struct Arc
{
    public float Height, Power, Gravity;

    public readonly bool IsFlying => Power != 0 && Gravity != 0;

    /// <summary>
    /// Returns an arc that reaches the ground after the given time. Arcs over longer distances rise higher.
    /// </summary>
    public static Arc CreateThrow(float distance, float time, float gravityFactor)
    {
        if (distance == 0) return default;
        float gravity = 25 / (time * time) + 4 * distance;
        return new() { Power = gravity * time / 2, Gravity = -gravity * gravityFactor };
    }

    public void Step(float time)
    {
        Height = Math.Max(0, Height + Power * time);
        Power += Gravity * time;
    }
}

/// <summary>Draws an object at the height that the match gives it, and tilts it along its path.</summary>
public sealed class ItemBezierCurve : Component
{
    Vector2 lastGround;
    float lastHeight;

    PooledEntityView View => (PooledEntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<ItemBezierCurve, EventUseBezierCurve>(e => e.Item,
            (component, e) => component.SetHeight(e.Height.ToFloat()));

    void SetHeight(float height) => View.Height = height;

    protected override void OnUpdate(float time)
    {
        if (View.Height > 0 && lastGround != default && lastGround != View.Ground)
        {
            View.Direction = View.Ground - lastGround;
            View.Climb = View.Height - lastHeight;
        }
        lastGround = View.Ground;
        lastHeight = View.Height;
    }
}

/// <summary>
/// Throws an object in an arc to its target. The height of the arc varies at random. The arc is drawn lower than
/// computed, because the camera looks from above.
/// </summary>
public unsafe class ItemGravity : LookComponent
{
    const float HeightScale = .35f;
    static readonly Random random = Random.Shared;

    /// <summary>Duration of the flight in seconds.</summary>
    public float time = .5f;

    Arc arc;

    protected override void Begin() => arc = Item == null ? default : Aim(View.Frame!, *Item);

    private protected virtual Arc Aim(Frame frame, in ItemData item)
    {
        var distance = frame.Has<Transform2D>(item.Target)
            ? FpVec2.Distance(frame.Get<Transform2D>(item.Target).Position, item.InitPosition)
            : item.SkillPosition.Length;
        return Arc.CreateThrow(distance.ToFloat(), time, random.Next(9, 13) / 10f);
    }

    protected override void OnUpdate(float seconds)
    {
        if (!arc.IsFlying) return;
        arc.Step(seconds);
        View.Height = arc.Height * HeightScale;
    }
}

/// <summary>
/// A shell that rotates in the air. If the target is a walking minion, the shell lands where the minion will be.
/// </summary>
public sealed unsafe class TankShell : ItemGravity
{
    /// <summary>One rotation per second, in radians.</summary>
    const float Spin = -MathF.Tau;

    bool isAimed;

    public TankShell() => time = 1;

    private protected override Arc Aim(Frame frame, in ItemData item)
    {
        isAimed = frame.Has<Transform2D>(item.Target);
        if (!isAimed) return base.Aim(frame, item);
        var targetPosition = frame.Get<Transform2D>(item.Target).Position;
        var unit = frame.Find<CharacterData>(item.Target);
        if (unit != null && unit->Type == UnitType.Minion) targetPosition += frame.Get<KCC>(item.Target).Velocity;
        return Arc.CreateThrow(FpVec2.Distance(targetPosition, item.InitPosition).ToFloat(), time, 1.1f);
    }

    protected override void OnUpdate(float seconds)
    {
        base.OnUpdate(seconds);
        if (isAimed) View.Rotation += Spin * seconds;
    }
}

/// <summary>Lets an object fall from above onto its place.</summary>
[PartnerApi]
public sealed class ItemFall : LookComponent
{
    /// <summary>Height of the middle of an object that lies on the ground.</summary>
    const float RestHeight = 1;

    /// <summary>
    /// Start height, gravity and vertical speed, in ground units and seconds.
    /// </summary>
    public float height, gravity, power = -20;

    Arc arc;

    protected override void Begin()
    {
        arc = new() { Height = height - RestHeight, Power = power, Gravity = gravity };
        View.Height = arc.Height;
    }

    protected override void OnUpdate(float time)
    {
        arc.Step(time);
        View.Height = arc.Height;
    }
}

/// <summary>Lifts a hero that jumps with a skill, while the skill's object exists.</summary>
public sealed class Jump : Component
{
    Arc arc;
    bool isJump;                                        // whether the hero is in the air

    PooledEntityView View => (PooledEntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<Jump, EventJumpEvent>(e => e.Owner, (component, e) => component.Begin(e.Speed, e.Distance));

    void Begin(Fp speed, Fp distance)
    {
        if (speed == 0 || distance == 0) return;
        float time = (distance / speed).ToFloat();
        float g = 2 * distance.ToFloat() / (time * time);
        arc = new() { Power = g * time / 2, Gravity = -g };
        isJump = true;
    }

    protected override void OnUpdate(float time)
    {
        if (!isJump || View.Carrier is not { } jumper) return;
        arc.Step(time);
        jumper.Height = arc.Height;
        if (arc.Height == 0 && arc.Power < 0) isJump = false;
    }
}
