using Velmora.Sim;
using Velmora.Engine;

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

/// <summary>What is thrown comes down at its goal after its time, each a little differently. Whoever looks down on it sees it lower than it is.</summary>
public unsafe class ItemGravity : LookComponent
{
    const float Seen = .35f;
    static readonly Random chance = Random.Shared;

    /// <summary>Seconds of the flight.</summary>
    public float time = .5f;

    Arc arc;

    protected override void Begin() => arc = Item == null ? default : Aim(View.Frame!, *Item);

    private protected virtual Arc Aim(Frame frame, in ItemData item) =>
        Arc.Over(frame.Has<Transform2D>(item.Target) ? FpVec2.Distance(frame.Get<Transform2D>(item.Target).Position, item.InitPosition).ToFloat()
            : item.SkillPosition.Length.ToFloat(), time, chance.Next(9, 13) / 10f);

    protected override void OnUpdate(float passed)
    {
        if (!arc.IsFlying) return;
        arc.Step(passed);
        View.Height = arc.Height * Seen;
    }
}

/// <summary>A shell that is lobbed at somebody comes down where he will be by then, turning over.</summary>
public sealed unsafe class TankShell : ItemGravity
{
    const float Spin = -6 * MathF.PI / 180;

    bool isAimed;

    public TankShell() => time = 1;

    private protected override Arc Aim(Frame frame, in ItemData item)
    {
        isAimed = frame.Has<Transform2D>(item.Target);
        if (!isAimed) return base.Aim(frame, item);
        var aim = frame.Get<Transform2D>(item.Target).Position;
        var unit = frame.Find<CharacterData>(item.Target);
        if (unit != null && unit->Type == UnitType.Minion) aim += frame.Get<KCC>(item.Target).Velocity;
        return Arc.Over(FpVec2.Distance(aim, item.InitPosition).ToFloat(), time, 1.1f);
    }

    protected override void OnUpdate(float passed)
    {
        base.OnUpdate(passed);
        if (isAimed) View.Turn += Spin * passed * 60;
    }
}

/// <summary>Falls from above onto its place.</summary>
[ForPartners]
public sealed class ItemFall : LookComponent
{
    /// <summary>The middle of what lies on the ground is so high.</summary>
    const float Rest = 1;

    public float height, gravity, power = -20;

    Arc arc;

    protected override void Begin()
    {
        arc = new() { Height = height - Rest, Power = power, Gravity = gravity };
        View.Height = arc.Height;
    }

    protected override void OnUpdate(float time)
    {
        arc.Step(time);
        View.Height = arc.Height;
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
