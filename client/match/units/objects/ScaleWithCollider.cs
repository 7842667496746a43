using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Is as large as what its object touches, and grows with it. All areas are; other looks ask for it.</summary>
public sealed class ScaleWithCollider : LookComponent
{
    /// <summary>The rim of areas is drawn for this one.</summary>
    public const float OfArea = World.PixelsOfUnit / PooledEntityView.AreaRadius;

    /// <summary>Scale of the drawing for a radius of one map unit.</summary>
    public float Factor = OfArea;

    protected override void Begin() => Read();
    protected override void OnUpdate(float time) => Read();

    void Read()
    {
        if (View.Has<PhysicsCollider2D>()) View.LookScale = View.Get<PhysicsCollider2D>().Radius.ToFloat() * Factor;
    }
}
