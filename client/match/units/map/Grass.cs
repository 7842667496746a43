using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A bush that shakes when the local hero walks in.</summary>
public sealed class Grass : Component
{
    bool isInside;

    EntityView View => (EntityView)Node;

    protected override void OnUpdate(float time)
    {
        var clip = View.Player!;
        clip.Update(time);
        if (clip.IsEnded) clip.Play("idle");
        bool now = GameManager.GetEntityTransform(GameManager.GetLocalPlayer()) is { } hero && Contains(hero.Ground);
        if (now && !isInside) clip.Play(GameManager.GetEntityTransform(GameManager.GetLocalPlayer())!.FaceRight ? "shake" : "shake_2");
        isInside = now;
    }

    bool Contains(Vector2 at)
    {
        if (!View.Has<PhysicsCollider2D>()) return false;
        ref readonly var body = ref View.Get<PhysicsCollider2D>();
        var way = at - View.Ground;
        return body.Shape == ShapeType.Box ? Math.Abs(way.X) < body.Extents.X.ToFloat() && Math.Abs(way.Y) < body.Extents.Y.ToFloat()
            : way.Length() < body.Radius.ToFloat();
    }
}
