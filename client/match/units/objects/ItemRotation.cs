using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Turns a shot in the direction of its flight. Shots from towers and palaces come down on the way.</summary>
public sealed unsafe class ItemRotation : Component
{
    /// <summary>Height of the yarn ball on a tower or palace above the chest of a hero, in ground units.</summary>
    const float TowerTop = 2.8f, PalaceTop = 3.6f;

    float lastHeight;

    PooledEntityView View => (PooledEntityView)Node;

    protected override void OnCreate() => View.Bound += () =>
    {
        if (View.Kind != EffectKind.Shot || View.Frame is not { } frame) return;
        var item = frame.Find<ItemData>(View.Entity);
        if (item == null) return;
        var owner = frame.Find<CharacterData>(item->Owner);
        if (owner == null || owner->Type is not (UnitType.Tower or UnitType.Base)) return;
        lastHeight = owner->Type == UnitType.Tower ? TowerTop : PalaceTop;
        View.Height = lastHeight;
    };

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<ItemRotation, EventSyncFollow>(e => e.Owner, (component, e) =>
        {
            component.Follow(e.Direction);
            component.Descend(e.Position, e.Direction, e.ProjectileSpeed);
        });
        events.Route<ItemRotation, EventProjectileDirection>(e => e.Owner,
            (component, e) => component.Follow(e.Direction));
    }

    /// <summary>Points the shot in a direction on the ground.</summary>
    void Follow(FpVec2 direction)
    {
        if (direction != FpVec2.Zero) View.Direction = new(direction.X.ToFloat(), direction.Y.ToFloat());
    }

    /// <param name="direction">from the shot to its target</param>
    void Descend(FpVec2 target, FpVec2 direction, Fp speed)
    {
        if (lastHeight <= 0 || target == FpVec2.Zero || direction == FpVec2.Zero || speed <= 0) return;
        float secondsLeft = Math.Max((direction.Length / speed).ToFloat(), App.FrameTime);
        View.Height = Math.Max(0, lastHeight - lastHeight / secondsLeft * App.FrameTime);
        // The direction ends at the target, where the shot reaches the ground.
        View.Climb = -View.Height;
        lastHeight = View.Height;
    }

    /// <summary>Turns the effect of a dash in the direction in which its hero runs.</summary>
    protected override void OnUpdate(float time)
    {
        if (View is not { Kind: EffectKind.Shot, Carrier: { } carrier } || !carrier.Has<KCC>()) return;
        var speed = carrier.Get<KCC>().Velocity;
        if (speed.SqrLength > 1) Follow(speed);
    }
}
