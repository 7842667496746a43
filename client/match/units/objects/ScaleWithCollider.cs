using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps an effect as large as its object's collider. All areas have this component. Other drawings have the
/// component if their JSON file names it.
/// </summary>
public sealed class ScaleWithCollider : LookComponent
{
    /// <summary>The factor for areas, whose drawings all have the same radius.</summary>
    public const float AreaFactor = World.PixelsPerUnit / PooledEntityView.AreaRadius;

    /// <summary>Scale of the drawing for a radius of one ground unit.</summary>
    public float Factor = AreaFactor;

    protected override void Begin() => UpdateScale();
    protected override void OnUpdate(float time) => UpdateScale();

    void UpdateScale()
    {
        if (View.Has<PhysicsCollider2D>()) View.LookScale = View.Get<PhysicsCollider2D>().Radius.ToFloat() * Factor;
    }
}
