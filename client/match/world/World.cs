using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The battlefield as a node: ground, then what lies on it, then everybody from back to front, then what flies over them.
/// The ground plane is seen from 45 degrees, so its depth shrinks; what stands upright keeps its height.
/// </summary>
public sealed class World : Node
{
    public const float Depth = .707f;

    /// <summary>So many units of a drawing in its full size cover one of the ground.</summary>
    public const float PixelsOfUnit = 62;

    /// <summary>So far beyond the edge something may stand and still be seen.</summary>
    const float Margin = 8;

    readonly List<EntityView> views = [];
    readonly List<IStanding> standing = [];

    /// <summary>Places in <see cref="standing"/>, the farthest first. Who stands equally far keeps his place from picture to picture.</summary>
    readonly List<(float SortingY, int Index)> order = [];
    SpriteClipPlayer? shade;

    /// <summary>The point of the ground in the middle of the picture.</summary>
    public Vector2 Center;

    /// <summary>Half the height of the picture in units of the ground as seen from the front.</summary>
    public float OrthographicSize = 8.66f;

    /// <summary>The second team sees the garden from the other side, so its palace stands left, too.</summary>
    public bool IsMirrored;

    /// <summary>Canvas units of a unit of the ground.</summary>
    public float Unit => Inner.Y / (2 * OrthographicSize);

    /// <summary>
    /// The size once the opening zoom is over. In a narrow window it is no higher than the garden, in the widest ones no lower than both lanes.
    /// </summary>
    public float RestSize => Math.Clamp(Inner.Y * 2.2f / Inner.X * 7, LeastSize, MostSize);

    const float LeastSize = 6.4f;

    /// <summary>In such a picture the whole garden has room from bottom to top.</summary>
    public static float MostSize => (GameData.Map.Top - GameData.Map.Bottom) * Depth / 2;

    /// <summary>Canvas units of a unit of the ground at rest.</summary>
    public float RestUnit => Inner.Y / (2 * RestSize);

    public Battlefield? Ground { get; set; }

    /// <summary>Whom the local hero strikes.</summary>
    public EntityRef Target;

    /// <summary>The nearest point to look at from which the picture shows nothing but garden.</summary>
    public Vector2 Inside(Vector2 center)
    {
        float high = OrthographicSize / Depth, wide = OrthographicSize * Inner.X / Inner.Y;
        return new(Within(center.X, GameData.Map.Left, GameData.Map.Right, wide), Within(center.Y, GameData.Map.Bottom, GameData.Map.Top, high));
    }

    static float Within(float at, float from, float to, float half) => half * 2 < to - from ? Math.Clamp(at, from + half, to - half) : (from + to) / 2;

    /// <param name="height">above the ground</param>
    public Vector2 ToCanvas(Vector2 at, float height = 0)
    {
        var from = at - Center;
        return Inner / 2 + new Vector2(IsMirrored ? -from.X : from.X, -from.Y * Depth - height) * Unit;
    }

    internal Vector2 ToGround(Vector2 canvas)
    {
        var from = (canvas - Inner / 2) / Unit;
        return Center + new Vector2(IsMirrored ? -from.X : from.X, -from.Y / Depth);
    }

    /// <summary>Where a sound comes from, for who sees the garden from this side.</summary>
    public Vector2 Heard(Vector2 ground) => IsMirrored ? ground with { X = -ground.X } : ground;

    /// <summary>Of what the match hurries through nothing is heard but its end.</summary>
    public bool IsHeard(Vector2 ground) =>
        (MatchSimulation.Session is { IsHurrying: false } || MatchSimulation.Verified?.Global.Status == GamePlayStatus.Finished)
            && Vector2.DistanceSquared(ground, Center) < Scene!.App.Sound.Far * Scene.App.Sound.Far;

    /// <summary>The shadow of somebody who is in the air.</summary>
    internal void DrawShade(Painter painter, Vector2 ground, float scale, float alpha)
    {
        shade ??= new(Scene!.App.Looks.Get("fx/lob_shadow"), "loop");
        shade.Draw(painter, ToCanvas(ground) + Place.At, scale * Unit / PixelsOfUnit, alpha: alpha);
    }

    public override void DrawAll(Painter painter)
    {
        views.Clear();
        standing.Clear();
        float half = Inner.X / 2 / Unit + Margin;
        painter.Parts.Zoom = RestUnit / Unit;
        foreach (var kid in Kids)
            if (kid is EntityView { Visible: true } view && Math.Abs(view.Ground.X - Center.X) < half) views.Add(view);
        foreach (var view in views) view.Collect(standing);
        Ground?.Collect(standing);
        FindHidden();
        DrawApart(painter);
        Ground?.DrawBelow(painter);
        Order();
        foreach (var view in views) view.DrawGround(painter);
        foreach (var (_, index) in order) standing[index].DrawBody(painter);
        foreach (var view in views) view.DrawAbove(painter);
        Ground?.DrawAbove(painter);
        painter.Parts.Zoom = 1;
        foreach (var kid in Kids)
            if (kid.Visible) kid.DrawAll(painter);
    }

    void Order()
    {
        order.Clear();
        for (int i = 0; i < standing.Count; i++) order.Add((standing[i].SortingY, i));
        order.Sort(static (a, b) => a.SortingY != b.SortingY ? b.SortingY.CompareTo(a.SortingY) : a.Index - b.Index);
    }

    /// <summary>Who fights behind a building, a hedge or a tree is seen through it.</summary>
    void FindHidden()
    {
        int count = standing.Count;
        foreach (var view in views) (view as CharacterEntityView)?.FindPlace(views);
        foreach (var view in views)
        {
            if (view is not CharacterEntityView unit) continue;
            float cover = unit.SortingY;
            if (unit.MayShineThrough)
                for (int i = 0; i < count; i++)
                    if (standing[i].SortingY < cover && unit.IsHiddenBy(standing[i])) cover = standing[i].SortingY;
            if (unit.Hide(cover) is { } glimpse) standing.Add(glimpse);
        }
    }

    /// <summary>Where the front leaves stand of the bush in which somebody is.</summary>
    internal float LeavesBefore(Vector2 ground)
    {
        float front = ground.Y;
        foreach (var view in views)
            if (view is BushView bush && bush.Holds(ground)) front = Math.Min(front, bush.FrontLeaves);
        return front;
    }

    void DrawApart(Painter painter)
    {
        bool hasBegun = false;
        foreach (var view in views)
        {
            var contour = view.Contour;
            if (!view.IsApart && contour == null) continue;
            if (!hasBegun) painter.BeginGroups(EntityView.GroupSize(this));
            hasBegun = true;
            contour?.DrawApart(painter);
            if (view.IsApart) view.DrawApart(painter);
        }
        if (hasBegun) painter.EndGroups();
    }
}
