using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A flat map object that units stand in, such as the fountain. It is drawn with the ground, below all units.
/// </summary>
public sealed class FlatView(EntityRef entity, EntityPrototype prototype) : EntityView(entity, prototype)
{
    internal override bool BelongsToMap => true;

    internal override void Collect(List<IDepthSorted> objects) { }

    internal override void DrawGround(Painter painter)
    {
        FaceRight = Ground.X < GameData.Map.Middle;
        DrawBody(painter);
    }
}

/// <summary>
/// A bush. Units in the bush are drawn between its back and front leaves. A long bush is drawn as a row of bushes.
/// </summary>
public sealed class BushView : EntityView
{
    const float SectionWidth = 2.3f, LeavesOffset = .6f;

    readonly Leaves back, front;
    readonly int sectionCount;

    public BushView(EntityRef entity, EntityPrototype prototype) : base(entity, prototype)
    {
        back = new(this, EffectLayer.Below, LeavesOffset);
        front = new(this, EffectLayer.Above, -LeavesOffset);
        float width = Has<PhysicsCollider2D>() ? Get<PhysicsCollider2D>().Extents.X.ToFloat() * 2 : 0;
        sectionCount = Math.Max(1, (int)(width / SectionWidth));
    }

    internal float FrontLeavesY => Ground.Y - LeavesOffset;

    internal bool Covers(Vector2 position) =>
        Math.Abs(position.X - Ground.X) < SectionWidth * sectionCount / 2 + 1 && Math.Abs(position.Y - Ground.Y) < 2;

    sealed class Leaves(BushView bush, EffectLayer layer, float offset) : IDepthSorted
    {
        public float SortingY => bush.Ground.Y + offset;

        public void DrawBody(Painter painter)
        {
            for (int i = 0; i < bush.sectionCount; i++)
            {
                var position = bush.Ground + new Vector2((i - (bush.sectionCount - 1) / 2f) * SectionWidth, 0);
                var world = bush.World;
                bush.ClipPlayer!.Draw(painter, world.ToCanvas(position) + world.Bounds.Position + world.PixelShift,
                    bush.Density, layer: layer);
            }
        }
    }

    internal override void Collect(List<IDepthSorted> objects)
    {
        objects.Add(back);
        objects.Add(front);
    }
}
