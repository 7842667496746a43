using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Keeps an effect as large as its object's collider. All areas have this component. Other drawings can name it in
/// their JSON file.
/// </summary>
public sealed class ScaleWithCollider : LookComponent
{
    /// <summary>The factor for areas, whose drawings all have the same radius.</summary>
    public const float OfArea = World.PixelsPerUnit / PooledEntityView.AreaRadius;

    /// <summary>Scale of the drawing for a radius of one ground unit.</summary>
    public float Factor = OfArea;

    protected override void Begin() => Read();
    protected override void OnUpdate(float time) => Read();

    void Read()
    {
        if (View.Has<PhysicsCollider2D>()) View.LookScale = View.Get<PhysicsCollider2D>().Radius.ToFloat() * Factor;
    }
}
