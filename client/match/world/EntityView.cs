using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Screen.Sound;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Where an entity is now: on its way between two ticks, and as the last tick has it.</summary>
public readonly record struct EntityTransform(Vector2 Position, Vector2 UninterpolatedPosition, Vector2 ErrorCorrection);

/// <summary>
/// What stands for one entity of the match: its look at its place on the ground. Behaviour is in its components; widgets
/// over its head are its kids, whose zero is the point on the ground.
/// </summary>
public class EntityView(EntityRef entity, EntityPrototype? prototype) : Node, IStanding
{
    /// <summary>No look reaches farther from the middle of its body, in units of its drawing.</summary>
    const float Reach = 480;

    /// <summary>Of the drawing of a hero as he comes: some grow.</summary>
    internal const float HeroScale = .3f;

    /// <summary>
    /// What the hardest blow does to a body: radians by which it leans back, units by which it is pushed, its colour, and how much of that it
    /// takes on. Everybody is known by his own colours in every picture.
    /// </summary>
    const float Lean = .3f, Push = .22f, Redness = .4f;
    static readonly Color struck = new(255, 100, 86);

    /// <summary>Who has fallen is a pale ghost, whatever he wears: how he shines, and how much of him is seen.</summary>
    static readonly Color ghost = new Color(214, 226, 255) * .7f;
    const float Faint = .85f;

    public EntityRef Entity { get; internal set; } = entity;
    public EntityPrototype? Prototype => prototype;

    /// <summary>Views with the same can stand in for each other.</summary>
    public long AssetId { get; init; } = prototype?.Id ?? 0;

    /// <summary>On whose side it is; -1: nobody's.</summary>
    public int Team = -1;

    /// <summary>Moves the look; null for what is never seen.</summary>
    public SpriteClipPlayer? Player { get; set; }

    /// <summary>On the ground, smooth between two ticks.</summary>
    public Vector2 Ground;

    /// <summary>Above the ground: jumps, arcs, knock-ups.</summary>
    public float Height;

    /// <summary>Canvas units by which its bar hangs higher than at rest, and from the ground to the upper edge of what hangs there.</summary>
    public float BarLift, Top;

    /// <summary>How far to the right and upwards its bar gives way to others.</summary>
    internal Vector2 BarRoom;

    /// <summary>Rolled up in an effect that shows him in his place.</summary>
    public bool IsInside;

    /// <summary>Gone for a moment, into somebody's shadow, with all that hangs on it.</summary>
    public bool IsAway;

    /// <summary>The player has switched his own picture off.</summary>
    public bool IsBodyOff;

    /// <summary>What hangs on it.</summary>
    public readonly List<PooledEntityView> Effects = [];

    /// <summary>Units of the ground behind or before its feet, for the order of drawing.</summary>
    public float SortingOffset;

    /// <summary>Of the drawing: 0.30 for heroes, 0.26 for mice, 0.5 for buildings.</summary>
    public float LookScale = HeroScale;

    /// <summary>Looks to the right of the ground, whatever side it is seen from.</summary>
    public bool FaceRight = true;

    /// <summary>Turned by so much, radians clockwise on the screen; squashed by so much.</summary>
    public float Turn;
    public Vector2 Stretch = Vector2.One;
    public float LookAlpha = 1;

    /// <summary>How hard a blow has just struck it, at most 1; below zero it came from the right of the ground.</summary>
    public float Blow;

    /// <summary>How brightly that lights it up for a moment, 0 to 1.</summary>
    internal float Flash;

    /// <summary>Seconds in which somebody comes, and how much of his size he has by then.</summary>
    internal const float ArrivalTime = .3f;
    internal float Arrived = 1;

    /// <summary>How far he has gone from the fight, who has fallen: at 1 he is but a shadow.</summary>
    protected float Fallen;

    /// <summary>What floats over others throws no shadow beside their feet.</summary>
    public bool HasShadow = true;

    /// <summary>It has got its entity; its entity has gone. Views are used again: what begins anew each time begins here.</summary>
    public event Action? Bound, Gone;

    internal void OnBound() => Bound?.Invoke();
    internal void OnGone() => Gone?.Invoke();

    /// <summary>Stays when its entity has gone, until somebody destroys it: closing pictures, deaths.</summary>
    public bool IsKept;

    /// <summary>There has never been such an entity: nothing is left of its view, not even a last clip.</summary>
    internal virtual void Vanish()
    {
        LookAlpha = 0;
        OnGone();
        Destroy();
    }

    public World World => (World)Parent!;
    public virtual float SortingY => Ground.Y - SortingOffset;
    public virtual Box Cover => default;

    public Frame? Frame => MatchSimulation.Predicted;
    public bool IsAlive => Frame?.Exists(Entity) ?? false;

    public bool Has<T>() where T : unmanaged => Frame?.Has<T>(Entity) ?? false;

    /// <summary>What is heard of it is the own hero's, or one of many around him.</summary>
    internal SoundKind SoundKind => GameManager.IsLocalPlayer(Entity, true) ? SoundKind.Own : SoundKind.Around;

    /// <summary>A component of its entity; look with <see cref="Has{T}"/> first. Read only.</summary>
    public ref readonly T Get<T>() where T : unmanaged => ref Frame!.Get<T>(Entity);

    /// <summary>Called for every picture with its place.</summary>
    public virtual void ApplyTransform(in EntityTransform to) => Ground = to.Position + to.ErrorCorrection;

    /// <summary>How much of its body is seen; <see cref="LookAlpha"/> is what the viewer's side knows of it.</summary>
    public virtual float BodyAlpha => LookAlpha;

    /// <summary>Its feet, in canvas units of the window.</summary>
    protected Vector2 Feet => World.ToCanvas(Ground, Height) + World.Place.At;

    /// <summary>Canvas units of a unit of its drawing.</summary>
    protected float Density => LookScale * World.Unit / World.PixelsOfUnit;

    internal void Follow() => (Anchor, At) = (Vector2.Zero, World.ToCanvas(Ground, Height));

    /// <summary>Takes its place among all that stands upright, the farthest first.</summary>
    internal virtual void Collect(List<IStanding> standing) => standing.Add(this);

    /// <summary>What lies on the ground, below everybody.</summary>
    internal virtual void DrawGround(Painter painter) { }

    public virtual void DrawBody(Painter painter)
    {
        if (Player == null || BodyAlpha <= 0 || IsInside || IsBodyOff) return;
        if (Height > 0 && HasShadow) World.DrawShade(painter, Ground, LookScale, BodyAlpha * Player.Alpha);
        if (!IsApart) group = before = -1;
        if (!IsPale || before < 0) Draw(painter, Feet, BodyAlpha);
        else if (!IsHidden) DrawAsOne(painter, Seen);
    }

    void Draw(Painter painter, Vector2 feet, float alpha, bool shadow = true)
    {
        float size = Density * Arrived;
        Player!.Flip = FaceRight == World.IsMirrored;
        Player.Shadow = shadow && HasShadow && Height <= 0;
        Player.Tint = Blow == 0 ? Color.White : Color.Lerp(Color.White, struck, Math.Abs(Blow) * Redness);
        var to = Matrix3x2.CreateScale((Player.Flip ? -size : size) * Stretch.X, size * Stretch.Y);
        float lean = LookScale > HeroScale ? 0 : World.IsMirrored ? -Blow : Blow;           // buildings stand fast
        if (Turn != 0 || lean != 0) to *= Matrix3x2.CreateRotation(Turn + lean * Lean);
        feet.X += lean * Push * World.Unit;
        to *= Matrix3x2.CreateTranslation(feet);
        Player.Draw(painter, to, alpha: alpha);
        if (Flash <= 0) return;
        (Player.Tint, Player.Shadow) = (new Color(Flash, Flash, Flash, 0), false);          // light upon light: it covers nothing
        Player.Draw(painter, to, alpha: alpha);
    }

    // ---- pale figures are drawn as one, or their parts would shine through each other

    int group = -1, before = -1;
    Vector2 feetInGroup;

    /// <summary>Something stands before it, through which it is seen.</summary>
    internal virtual bool IsHidden => false;

    internal bool IsApart => IsPale || IsHidden;
    internal virtual Contour? Contour => null;
    internal bool IsPale => Player != null && !IsInside && LookScale <= HeroScale && Seen is > 0 and < 1;

    /// <summary>How much of a pale figure is seen.</summary>
    protected float Seen => LookAlpha * Player!.Alpha * (1 - Fallen * (1 - Faint));

    /// <summary>How much of a pale figure's head is seen, if that is more.</summary>
    internal virtual float HeadSeen => 0;

    /// <summary>Units of the ground from a cat's feet to his chin.</summary>
    const float Chin = .9f;

    /// <summary>Room for any hero in any pose, in canvas units.</summary>
    internal static float GroupSize(World world) => Reach * 2 * HeroScale * world.Unit / World.PixelsOfUnit;

    internal static Vector2 FeetInGroup(World world) => new Vector2(.5f, .75f) * GroupSize(world);

    internal void DrawApart(Painter painter)
    {
        before = group;
        group = painter.NextGroup(out var at);
        if (group < 0) return;
        feetInGroup = FeetInGroup(World);
        DrawSolid(painter, at + feetInGroup, IsPale && Fallen == 0);
        if (Fallen > 0) painter.Veil(at, ghost * Fallen);
    }

    internal void DrawSolid(Painter painter, Vector2 feet, bool hasShadow)
    {
        float alpha = Player!.Alpha;
        Player.Alpha = 1;
        Draw(painter, feet, 1, hasShadow);
        Player.Alpha = alpha;
    }

    protected void DrawAsOne(Painter painter, float alpha)
    {
        if (before >= 0) painter.PutGroup(before, Feet - feetInGroup, alpha, HeadSeen, feetInGroup.Y - Chin * World.Unit);
    }

    /// <summary>What flies over everybody.</summary>
    internal virtual void DrawAbove(Painter painter) { }
}
