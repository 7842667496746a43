using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Draws the battlefield: the ground, marks on it, all units from back to front, and effects above them. The camera
/// looks down at 45 degrees. That shortens depth on the ground, but not the height of upright objects.
/// </summary>
public sealed class World : Node
{
    /// <summary>Factor by which the camera shortens depth.</summary>
    public const float Depth = .707f;

    /// <summary>Drawing units per ground unit, for a drawing in its full size.</summary>
    public const float PixelsPerUnit = 62;

    /// <summary>
    /// Objects up to this many ground units outside the window are drawn, too, because parts of them may be visible.
    /// </summary>
    const float Margin = 8;

    readonly List<EntityView> views = [];
    readonly List<IDepthSorted> uprightObjects = [];

    /// <summary>
    /// Indices into <see cref="uprightObjects"/>, the farthest object first. Objects at the same distance keep their
    /// order.
    /// </summary>
    readonly List<(float SortingY, int Index)> drawingOrder = [];
    SpriteClipPlayer? shadow;
    Contour? localContour;                              // the outline of the local hero, if it is visible

    /// <summary>The ground point in the middle of the window.</summary>
    public Vector2 Center;

    /// <summary>
    /// Half the height of the window, in ground units. More than this is visible of the ground, because the camera
    /// shortens its depth.
    /// </summary>
    public float OrthographicSize = 8.66f;

    /// <summary>
    /// Whether the map is mirrored, so that players of the second team also see their palace on the left.
    /// </summary>
    public bool IsMirrored;

    /// <summary>Canvas units per ground unit.</summary>
    public float Unit => LocalSize.Y / (2 * OrthographicSize);

    /// <summary>
    /// The <see cref="OrthographicSize"/> after the opening zoom. Narrow windows show at most the garden's whole
    /// height. Wide windows show at least both lanes. In between, 2.2 * 7 = 15.4 ground units are visible on each side
    /// of the middle.
    /// </summary>
    public float DefaultSize => Math.Clamp(LocalSize.Y * 2.2f / LocalSize.X * 7, MinSize, MaxSize);

    const float MinSize = 6.4f;

    /// <summary>The <see cref="OrthographicSize"/> that shows the whole height of the garden.</summary>
    public static float MaxSize => (GameData.Map.Top - GameData.Map.Bottom) * Depth / 2;

    /// <summary>Canvas units per ground unit after the opening zoom.</summary>
    public float DefaultUnit => LocalSize.Y / (2 * DefaultSize);

    /// <summary>The lawn, hedges, trees and light of the garden.</summary>
    public Battlefield? Ground { get; set; }

    /// <summary>The unit that the local hero attacks.</summary>
    public EntityRef Target;

    /// <summary>Returns the nearest camera centre from which only the garden is visible.</summary>
    public Vector2 ClampCenter(Vector2 center)
    {
        float halfHeight = OrthographicSize / Depth;
        float halfWidth = OrthographicSize * LocalSize.X / LocalSize.Y;
        return new(ClampToRange(center.X, GameData.Map.Left, GameData.Map.Right, halfWidth),
            ClampToRange(center.Y, GameData.Map.Bottom, GameData.Map.Top, halfHeight));
    }

    static float ClampToRange(float value, float min, float max, float halfSize) =>
        halfSize * 2 < max - min ? Math.Clamp(value, min + halfSize, max - halfSize) : (min + max) / 2;

    /// <param name="height">height above the ground, in ground units</param>
    public Vector2 ToCanvas(Vector2 ground, float height = 0)
    {
        var offset = ground - Center;
        return LocalSize / 2 + new Vector2(IsMirrored ? -offset.X : offset.X, -offset.Y * Depth - height) * Unit;
    }

    /// <summary>
    /// The offset that moves the whole garden, with its buildings, to whole pixels. If each piece were rounded by
    /// itself, the pieces would shake against each other while the camera moves.
    /// </summary>
    internal Vector2 PixelShift { get; private set; }

    Vector2 GetPixelShift(float pixelsPerUnit)
    {
        var origin = ToCanvas(Vector2.Zero) * pixelsPerUnit;
        return (Vector2.Round(origin) - origin) / pixelsPerUnit;
    }

    internal Vector2 ToGround(Vector2 canvas)
    {
        var offset = (canvas - LocalSize / 2) / Unit;
        return Center + new Vector2(IsMirrored ? -offset.X : offset.X, -offset.Y / Depth);
    }

    /// <summary>Returns the position from which the viewer hears a sound. It is mirrored with the map.</summary>
    public Vector2 ToSoundPosition(Vector2 ground) => IsMirrored ? ground with { X = -ground.X } : ground;

    /// <summary>
    /// Returns whether a sound at this point is near enough to be heard. While the match fast-forwards, there are no
    /// sounds until it ends.
    /// </summary>
    public bool IsAudible(Vector2 ground) =>
        (MatchSimulation.Session is { IsFastForwarding: false }
            || MatchSimulation.Verified?.Global.Status == GamePlayStatus.Finished)
            && Vector2.DistanceSquared(ground, Center) < Scene!.App.Sound.MaxDistance * Scene.App.Sound.MaxDistance;

    /// <summary>Draws the shadow of a unit in the air.</summary>
    internal void DrawShadow(Painter painter, Vector2 ground, float scale, float alpha)
    {
        shadow ??= new(Scene!.App.PuppetFiles.Get("fx/lob_shadow"), "loop");
        shadow.Draw(painter, ToCanvas(ground) + Bounds.Position, scale * Unit / PixelsPerUnit, alpha: alpha);
    }

    public override void DrawAll(Painter painter)
    {
        views.Clear();
        uprightObjects.Clear();
        float halfWidth = LocalSize.X / 2 / Unit + Margin;
        // During the opening zoom, parts are already drawn for their final size.
        painter.Parts.Zoom = DefaultUnit / Unit;
        PixelShift = GetPixelShift(painter.PixelsPerUnit);
        foreach (var child in Children)
            if (child is EntityView { Visible: true } view && Math.Abs(view.Ground.X - Center.X) < halfWidth)
                views.Add(view);
        foreach (var view in views) view.Collect(uprightObjects);
        Ground?.Collect(uprightObjects);
        AddSilhouettes();
        DrawFiguresSeparately(painter);
        Ground?.DrawBelow(painter);
        SortByDepth();
        foreach (var view in views) view.DrawGround(painter);
        foreach (var (_, index) in drawingOrder) uprightObjects[index].DrawBody(painter);
        foreach (var view in views) view.DrawAbove(painter);
        Ground?.DrawAbove(painter);
        painter.Parts.Zoom = 1;
        foreach (var child in Children)
            if (child.Visible) child.DrawAll(painter);
    }

    void SortByDepth()
    {
        drawingOrder.Clear();
        for (int i = 0; i < uprightObjects.Count; i++) drawingOrder.Add((uprightObjects[i].SortingY, i));
        drawingOrder.Sort(static (a, b) => a.SortingY != b.SortingY ? b.SortingY.CompareTo(a.SortingY)
            : a.Index - b.Index);
    }

    /// <summary>Finds units behind buildings, hedges and trees, and adds their silhouettes in front of these.</summary>
    void AddSilhouettes()
    {
        int count = uprightObjects.Count;
        foreach (var view in views) (view as CharacterEntityView)?.AdjustSorting(views);
        foreach (var view in views)
        {
            if (view is not CharacterEntityView unit) continue;
            float coverSortingY = unit.SortingY;
            if (unit.ShowsSilhouette)
                for (int i = 0; i < count; i++)
                    if (uprightObjects[i].SortingY < coverSortingY && unit.IsHiddenBy(uprightObjects[i]))
                        coverSortingY = uprightObjects[i].SortingY;
            if (unit.UpdateSilhouette(coverSortingY) is { } silhouette) uprightObjects.Add(silhouette);
        }
    }

    /// <summary>Returns the sorting position of the front leaves of the bush at this point.</summary>
    internal float GetFrontLeavesY(Vector2 ground)
    {
        float frontY = ground.Y;
        foreach (var view in views)
            if (view is BushView bush && bush.Covers(ground)) frontY = Math.Min(frontY, bush.FrontLeavesY);
        return frontY;
    }

    void DrawFiguresSeparately(Painter painter)
    {
        bool hasBegun = false;
        localContour = null;
        // Heroes come first, because there isn't room for a whole wave of minions that appears from the fog.
        DrawSeparately(painter, isHero: true, ref hasBegun);
        DrawSeparately(painter, isHero: false, ref hasBegun);
        if (!hasBegun) return;
        localContour?.Compose(painter);
        painter.EndFigures();
    }

    void DrawSeparately(Painter painter, bool isHero, ref bool hasBegun)
    {
        foreach (var view in views)
        {
            if (view is CharacterEntityView { Type: UnitType.Hero } != isHero) continue;
            var contour = view.UpdateContour();
            if (!view.IsDrawnSeparately && contour == null) continue;
            if (!hasBegun) painter.BeginFigures(EntityView.GetFigureSize(this));
            hasBegun = true;
            localContour ??= contour;
            contour?.DrawSeparately(painter);
            if (view.IsDrawnSeparately) view.DrawSeparately(painter);
        }
    }
}
