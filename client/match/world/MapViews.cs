using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A flat map object that units stand in, such as the fountain. It is drawn with the ground, below all units.
/// </summary>
public sealed class FlatView : EntityView
{
    public FlatView(EntityRef entity, EntityPrototype prototype) : base(entity, prototype) => IsKept = true;

    internal override void Collect(List<IDepthSorted> objects) { }

    internal override void DrawGround(Painter painter)
    {
        FaceRight = Ground.X < GameData.Map.Middle;
        DrawBody(painter);
    }
}

/// <summary>
/// A bush. Units inside are drawn between its back and front leaves. A long bush is drawn as several in a row.
/// </summary>
public sealed class BushView : EntityView
{
    const float Wide = 2.3f, Thick = .6f;

    readonly Leaves back, front;
    readonly int count;

    public BushView(EntityRef entity, EntityPrototype prototype) : base(entity, prototype)
    {
        (back, front) = (new(this, EffectLayer.Below, Thick), new(this, EffectLayer.Above, -Thick));
        count = Has<PhysicsCollider2D>() ? Math.Max(1, (int)(Get<PhysicsCollider2D>().Extents.X.ToFloat() * 2 / Wide))
            : 1;
    }

    internal float FrontLeaves => Ground.Y - Thick;

    internal bool Covers(Vector2 at) => Vector2.Abs(at - Ground) - new Vector2(Wide * count / 2 + 1, 2) is { X: < 0,
        Y: < 0 };

    sealed class Leaves(BushView bush, EffectLayer layer, float behind) : IDepthSorted
    {
        public float SortingY => bush.Ground.Y + behind;

        public void DrawBody(Painter painter)
        {
            for (int i = 0; i < bush.count; i++)
            {
                var at = bush.Ground + new Vector2((i - (bush.count - 1) / 2f) * Wide, 0);
                bush.ClipPlayer!.Draw(painter, bush.World.ToCanvas(at) + bush.World.Bounds.Position, bush.Density,
                    layer: layer);
            }
        }
    }

    internal override void Collect(List<IDepthSorted> objects)
    {
        objects.Add(back);
        objects.Add(front);
    }
}
