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
/// A bush. Units inside are drawn between its back and front leaves. A long bush is drawn as a row of bushes.
/// </summary>
public sealed class BushView : EntityView
{
    const float Wide = 2.3f, Thick = .6f;

    readonly Leaves back, front;
    readonly int count;

    public BushView(EntityRef entity, EntityPrototype prototype) : base(entity, prototype)
    {
        back = new(this, EffectLayer.Below, Thick);
        front = new(this, EffectLayer.Above, -Thick);
        float width = Has<PhysicsCollider2D>() ? Get<PhysicsCollider2D>().Extents.X.ToFloat() * 2 : 0;
        count = Math.Max(1, (int)(width / Wide));
    }

    internal float FrontLeaves => Ground.Y - Thick;

    internal bool Covers(Vector2 at) =>
        Math.Abs(at.X - Ground.X) < Wide * count / 2 + 1 && Math.Abs(at.Y - Ground.Y) < 2;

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
