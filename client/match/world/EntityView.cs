using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>
/// What stands for one entity of the match: its look at its place on the ground. Behaviour is in its components; widgets
/// over its head are its kids, whose zero is the point on the ground.
/// </summary>
public sealed class EntityView(EntityRef entity, EntityPrototype? prototype) : Node, IStanding
{
    public EntityRef Entity => entity;
    public EntityPrototype? Prototype => prototype;

    /// <summary>Moves the look; null for what is never seen.</summary>
    public SpriteClipPlayer? Player { get; set; }

    /// <summary>On the ground, smooth between two ticks.</summary>
    public Vector2 Ground;

    /// <summary>Above the ground: jumps, arcs, knock-ups.</summary>
    public float Height;

    /// <summary>Units of the ground behind or before its feet, for the order of drawing.</summary>
    public float SortingOffset;

    /// <summary>Of the drawing: 0.30 for heroes, 0.26 for mice, 0.5 for buildings.</summary>
    public float LookScale = .3f;

    /// <summary>Turned by so much, radians clockwise on the screen.</summary>
    public float Turn;

    /// <summary>The parts of the look that are drawn now: areas lie below everybody, their rays above.</summary>
    public bool IsArea;
    public float LookAlpha = 1;

    /// <summary>Stays when its entity has gone, until somebody destroys it: closing pictures, deaths.</summary>
    public bool IsKept;

    public World World => (World)Parent!;
    public float SortingY => Ground.Y - SortingOffset;

    public Frame? Frame => MatchSimulation.Predicted;
    public bool IsAlive => Frame?.Exists(entity) ?? false;

    public bool Has<T>() where T : unmanaged => Frame?.Has<T>(entity) ?? false;

    /// <summary>A component of its entity; look with <see cref="Has{T}"/> first. Read only.</summary>
    public ref readonly T Get<T>() where T : unmanaged => ref Frame!.Get<T>(entity);

    Vector2 Feet => World.ToCanvas(Ground, Height) + World.Place.At;

    float Scale2D => LookScale * World.Unit / 62;

    internal void Follow() => (Anchor, At) = (Vector2.Zero, World.ToCanvas(Ground, Height));

    internal void DrawGround(Painter painter)
    {
        if (IsArea) Player?.Draw(painter, Feet, Scale2D, Turn, Layer.Below, LookAlpha);
    }

    public void DrawBody(Painter painter)
    {
        if (!IsArea) Player?.Draw(painter, Feet, Scale2D, Turn, alpha: LookAlpha);
    }

    internal void DrawAbove(Painter painter)
    {
        if (IsArea) Player?.Draw(painter, Feet, Scale2D, Turn, Layer.Above, LookAlpha);
    }
}
