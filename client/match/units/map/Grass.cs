using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shakes a bush when the local hero walks into it.</summary>
public sealed class Grass : Component
{
    ChangeDetector<bool> isInside;

    EntityView View => (EntityView)Node;

    protected override void OnUpdate(float time)
    {
        var clip = View.ClipPlayer!;
        clip.Update(time);
        if (clip.IsEnded || EntityViews.Instance!.HasJumped) clip.Play("idle");
        var hero = GameManager.GetEntityTransform(GameManager.GetLocalPlayer());
        bool isHeroInside = hero != null && Contains(hero.Ground);
        bool hasChanged = isInside.DetectChange(isHeroInside);
        // The bush leans in the direction in which the hero walks on the screen.
        if (hasChanged && isHeroInside) clip.Play(hero!.FaceRight != View.World.IsMirrored ? "shake" : "shake_2");
    }

    bool Contains(Vector2 position)
    {
        if (!View.Has<PhysicsCollider2D>()) return false;
        ref readonly var body = ref View.Get<PhysicsCollider2D>();
        var offset = position - View.Ground;
        if (body.Shape != ShapeType.Box) return offset.Length() < body.Radius.ToFloat();
        return Math.Abs(offset.X) < body.Extents.X.ToFloat() && Math.Abs(offset.Y) < body.Extents.Y.ToFloat();
    }
}
