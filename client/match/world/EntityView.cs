using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Sound;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// An entity's smoothed position, its position in the last tick, and the offset that makes the correction of a
/// misprediction gradual.
/// </summary>
public readonly record struct EntityTransform(Vector2 Position, Vector2 UninterpolatedPosition,
    Vector2 ErrorCorrection);

/// <summary>The place of a figure in its separate picture, in canvas units.</summary>
/// <param name="Feet">position of the feet</param>
/// <param name="Area">the area that the figure covers</param>
/// <param name="Size">
/// factor by which the picture is enlarged on the screen, because the figure is too large for it
/// </param>
readonly record struct FigurePlace(Vector2 Feet, Box Area, float Size);

/// <summary>
/// Shows one entity of the match. Components add its behaviour. Child nodes are positioned relative to the point on
/// which the entity stands.
/// </summary>
public class EntityView(EntityRef entity, EntityPrototype? prototype) : Node, IDepthSorted
{
    /// <summary>Width and height in which every pose of a hero fits, in drawing units.</summary>
    internal const float MaxFigureSize = 1024;

    /// <summary>Scale of a hero's drawing before the hero grows.</summary>
    internal const float HeroScale = .3f;

    /// <summary>
    /// Reaction to the hardest hit: lean in radians, push in ground units, and the strength of the red tint. The tint
    /// is weak, because players recognise heroes by their colours.
    /// </summary>
    const float Lean = .3f, Push = .22f, Redness = .4f;
    static readonly Color hitTint = new(255, 100, 86);

    /// <summary>Tint and opacity of dead heroes.</summary>
    static readonly Color deadTint = new Color(214, 226, 255) * .7f;
    const float DeadAlpha = .85f;

    public EntityRef Entity { get; internal set; } = entity;
    public EntityPrototype? Prototype => prototype;

    /// <summary>
    /// ID of the prototype or effect that is shown. Views with the same ID can be reused for each other.
    /// </summary>
    public long AssetId { get; init; } = prototype?.Id ?? 0;

    /// <summary>Team ID; -1 for none.</summary>
    public int Team = -1;

    /// <summary>Plays the clips of the drawing; null for entities that are never visible.</summary>
    public SpriteClipPlayer? ClipPlayer { get; set; }

    /// <summary>Position on the ground, smoothed between two ticks.</summary>
    public Vector2 Ground;

    /// <summary>Height above the ground, such as in jumps and knock-ups.</summary>
    public float Height;

    /// <summary>
    /// Canvas units by which the health bar is raised, and height of the upper edge of the bar above the ground.
    /// </summary>
    public float BarLift, BarTop;

    /// <summary>How far the health bar moves to the right and up to avoid other bars, in canvas units.</summary>
    internal Vector2 BarOffset;

    /// <summary>Whether an effect is drawn instead of the unit.</summary>
    public bool IsReplacedByEffect;

    /// <summary>Whether an ability hides the unit for a moment, with everything attached to it.</summary>
    public bool IsHiddenByAbility;

    /// <summary>Whether the player has hidden their own hero in the practice settings.</summary>
    public bool IsBodyHidden;

    /// <summary>Effects attached to this view.</summary>
    public readonly List<PooledEntityView> Effects = [];

    /// <summary>Moves the view forward in the drawing order, in ground units; negative values move it back.</summary>
    public float SortingOffset;

    /// <summary>Scale of the drawing: 0.30 for heroes, 0.26 for minions, 0.5 for buildings.</summary>
    public float LookScale = HeroScale;

    /// <summary>Whether the entity faces right on the ground. A mirrored map shows it facing left.</summary>
    public bool FaceRight = true;

    /// <summary>Rotation in radians, clockwise on the screen, and scale factors for squash and stretch.</summary>
    public float Rotation;
    public Vector2 Stretch = Vector2.One;

    /// <summary>Opacity of the drawing, 0 to 1. The fog of war lowers it.</summary>
    public float LookAlpha = 1;

    /// <summary>Strength of the latest hit, 0 to 1. Negative if it came from the right on the ground.</summary>
    public float HitStrength;

    /// <summary>Brightness of the flash after a hit, 0 to 1.</summary>
    internal float Flash;

    /// <summary>Seconds that a hero takes to appear, and the share of its full size that it has reached.</summary>
    internal const float ArrivalTime = .3f;
    internal float ArrivedShare = 1;

    /// <summary>How far a dead hero has faded, 0 to 1.</summary>
    protected float DeathFade;

    /// <summary>Whether the view casts a shadow. Views that float in the air as decoration don't.</summary>
    public bool HasShadow = true;

    /// <summary>
    /// Raised when the view gets an entity, and when that entity has disappeared. Views are reused, so reset their
    /// state in Bound.
    /// </summary>
    public event Action? Bound, Unbound;

    internal void OnBound() => Bound?.Invoke();
    internal void OnUnbound() => Unbound?.Invoke();

    /// <summary>
    /// Whether the view stays after its entity has disappeared, for a closing clip or a death. A component must destroy
    /// it later.
    /// </summary>
    public bool OutlivesEntity;

    /// <summary>
    /// Whether the view stays when the match has ended. The match then removes all its objects, and the ground below
    /// them would appear.
    /// </summary>
    internal virtual bool BelongsToMap => false;

    /// <summary>Whether the view never moves, like a gate. It then moves with the garden to the pixel.</summary>
    protected virtual bool IsFixed => Prototype != null;

    /// <summary>
    /// Removes the view without a closing clip, because its entity was mispredicted and never existed.
    /// </summary>
    internal virtual void Vanish()
    {
        LookAlpha = 0;
        OnUnbound();
        Destroy();
    }

    public World World => (World)Parent!;
    public virtual float SortingY => Ground.Y - SortingOffset;
    public virtual Box ScreenBounds => default;

    public Frame? Frame => MatchSimulation.Predicted;
    public bool IsAlive => Frame?.Exists(Entity) ?? false;

    public bool Has<T>() where T : unmanaged => Frame?.Has<T>(Entity) ?? false;

    /// <summary>The kind of the entity's sounds: sounds of the local hero, or of any other entity.</summary>
    internal SoundKind SoundKind => GameManager.IsLocalPlayer(Entity, true) ? SoundKind.Own : SoundKind.Around;

    /// <summary>Returns a component of the entity. Check with <see cref="Has{T}"/> first.</summary>
    public ref readonly T Get<T>() where T : unmanaged => ref Frame!.Get<T>(Entity);

    /// <summary>Places the view. Called for every rendered frame.</summary>
    public virtual void ApplyTransform(in EntityTransform transform) =>
        Ground = transform.Position + transform.ErrorCorrection;

    /// <summary>Opacity of the body. For buildings, it stays 1 when the fog lowers <see cref="LookAlpha"/>.</summary>
    public virtual float BodyAlpha => LookAlpha;

    /// <summary>Position of the feet in canvas units of the window.</summary>
    protected Vector2 Feet =>
        World.ToCanvas(Ground, Height) + World.Bounds.Position + (IsFixed ? World.PixelShift : Vector2.Zero);

    /// <summary>Canvas units per drawing unit.</summary>
    protected float Density => LookScale * World.Unit / World.PixelsPerUnit;

    internal void UpdatePosition()
    {
        Anchor = Vector2.Zero;
        Position = World.ToCanvas(Ground, Height);
    }

    /// <summary>Adds what stands upright to the list, which is sorted and drawn from back to front.</summary>
    internal virtual void Collect(List<IDepthSorted> objects) => objects.Add(this);

    /// <summary>Draws what lies on the ground, below all units.</summary>
    internal virtual void DrawGround(Painter painter) { }

    public virtual void DrawBody(Painter painter)
    {
        if (ClipPlayer == null || BodyAlpha <= 0 || IsReplacedByEffect || IsBodyHidden) return;
        if (Height > 0 && HasShadow) World.DrawShadow(painter, Ground, LookScale, BodyAlpha * ClipPlayer.Alpha);
        if (!IsDrawnSeparately) figureNumber = -1;
        if (!IsTranslucent || figureNumber < 0) Draw(painter, Feet, BodyAlpha);
        else if (!IsBehindObstacle) DrawFlattened(painter, FigureAlpha);
    }

    /// <param name="size">scale, relative to the size on the screen</param>
    void Draw(Painter painter, Vector2 feet, float alpha, bool castsShadow = true, float size = 1)
    {
        float density = Density * ArrivedShare * size;
        ClipPlayer!.SizeShare = ArrivedShare * size * MathF.Sqrt(Math.Abs(Stretch.X * Stretch.Y));
        ClipPlayer.Flip = FaceRight == World.IsMirrored;
        ClipPlayer.HasShadow = castsShadow && HasShadow && Height <= 0;
        ClipPlayer.Tint = HitStrength == 0 ? Color.White
            : Color.Lerp(Color.White, hitTint, Math.Abs(HitStrength) * Redness);
        var transform = Matrix3x2.CreateScale((ClipPlayer.Flip ? -density : density) * Stretch.X, density * Stretch.Y);
        float hitStrength = World.IsMirrored ? -HitStrength : HitStrength;
        if (LookScale > HeroScale) hitStrength = 0;         // buildings and heroes that have grown don't lean
        if (Rotation != 0 || hitStrength != 0) transform *= Matrix3x2.CreateRotation(Rotation + hitStrength * Lean);
        feet.X += hitStrength * Push * World.Unit * size;
        transform *= Matrix3x2.CreateTranslation(feet);
        ClipPlayer.Draw(painter, transform, alpha: alpha);
        if (Flash <= 0) return;
        ClipPlayer.Tint = new Color(Flash, Flash, Flash, 0);                       // transparent, but it adds light
        ClipPlayer.HasShadow = false;
        ClipPlayer.Draw(painter, transform, alpha: alpha);
    }

    // ---- translucent figures: drawn to a picture first, because their parts would be visible through each other

    int figureNumber = -1;
    FigurePlace figurePlace;

    /// <summary>Whether an obstacle hides the view, so that it must be drawn over the obstacle.</summary>
    internal virtual bool IsBehindObstacle => false;

    internal bool IsDrawnSeparately => IsTranslucent || IsBehindObstacle;

    /// <summary>
    /// Creates or removes the outline, and returns it. Called for each rendered frame before the view is drawn.
    /// </summary>
    internal virtual Contour? UpdateContour() => null;

    /// <summary>Whether the figure is drawn to a separate picture first, because it is translucent.</summary>
    internal virtual bool IsTranslucent => false;

    /// <summary>Opacity of a translucent figure.</summary>
    protected float FigureAlpha => LookAlpha * ClipPlayer!.Alpha * (1 - DeathFade * (1 - DeadAlpha));

    /// <summary>Opacity of a translucent figure's head, if it is higher than that of the body.</summary>
    internal virtual float HeadAlpha => 0;

    /// <summary>Height of a hero's chin above the feet, in ground units.</summary>
    const float Chin = .9f;

    /// <summary>Returns the size of a square in which any hero fits in any pose, in canvas units.</summary>
    internal static float GetFigureSize(World world) =>
        MaxFigureSize * HeroScale * world.Unit / World.PixelsPerUnit;

    /// <summary>Factor between two sizes in which figures are drawn if they are too large for the square.</summary>
    const float FigureSizeStep = 1.25f;

    /// <summary>
    /// Returns the place of the figure in that square. A pose that reaches far to one side, such as a thrust with a
    /// spear, is moved to the other side. A hero that has grown is drawn smaller.
    /// </summary>
    internal FigurePlace PlaceInFigure()
    {
        float size = GetFigureSize(World);
        var figure = ClipPlayer!.GetBounds() * Density;
        float enlargement = 1;
        while (Math.Max(figure.Width, figure.Height) > size * enlargement) enlargement *= FigureSizeStep;
        figure *= 1 / enlargement;
        if (FaceRight == World.IsMirrored) figure = figure with { X = -figure.Right };
        var usualFeet = new Vector2(.5f, .75f) * size;
        var feet = Vector2.Max(Vector2.Min(usualFeet, new(size - figure.Right, size - figure.Bottom)),
            -figure.Position);
        return new(feet, new(feet + figure.Position, figure.Size), enlargement);
    }

    /// <summary>Draws the figure into a separate picture.</summary>
    internal void DrawSeparately(Painter painter)
    {
        figureNumber = painter.BeginFigure(out var corner);
        if (figureNumber < 0) return;
        figurePlace = PlaceInFigure();
        DrawSolid(painter, corner, figurePlace, IsTranslucent && DeathFade == 0);
        if (DeathFade > 0) painter.TintFigure(corner, deadTint * DeathFade);
    }

    /// <summary>Draws the figure fully opaque into a separate picture.</summary>
    /// <param name="corner">the upper left corner of that picture</param>
    internal void DrawSolid(Painter painter, Vector2 corner, in FigurePlace place, bool hasShadow)
    {
        float alpha = ClipPlayer!.Alpha;
        ClipPlayer.Alpha = 1;
        Draw(painter, corner + place.Feet, 1, hasShadow, 1 / place.Size);
        ClipPlayer.Alpha = alpha;
    }

    /// <summary>Draws the figure from the separate picture, with one opacity for all its parts.</summary>
    protected void DrawFlattened(Painter painter, float alpha)
    {
        if (figureNumber < 0)
        {
            Draw(painter, Feet, alpha, castsShadow: false);
            return;
        }
        var (feet, _, size) = figurePlace;
        float chin = Chin * World.Unit * LookScale / HeroScale / size;
        painter.DrawFigure(figureNumber, Feet - feet * size, alpha, HeadAlpha, feet.Y - chin, size);
    }

    /// <summary>Draws what floats above all units.</summary>
    internal virtual void DrawAbove(Painter painter) { }
}
