using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>How an effect is drawn; its canvas tells the kind.</summary>
public enum EffectKind
{
    /// <summary>Flies at the height of the chest, turned to its way.</summary>
    Shot,

    /// <summary>Lies on the ground; its rim is the radius that counts.</summary>
    Area,

    /// <summary>Hangs on a unit, partly behind it.</summary>
    OnUnit,

    /// <summary>Stands above the bar of a unit.</summary>
    Mark,

    /// <summary>Runs from one to another.</summary>
    Line,

    /// <summary>Lies about and waits to be taken.</summary>
    Thing,
}

/// <summary>
/// The view of a skill object. It outlives its object until its last clip has played, then waits in the pool for the next
/// one of its kind.
/// </summary>
public class PooledEntityView(EntityRef entity, EntityPrototype? prototype) : EntityView(entity, prototype)
{
    /// <summary>The rim of an area in units of its drawing.</summary>
    public const float AreaRadius = 288;

    const float Chest = .85f, LineLength = 280, MarkStep = 44;

    Shade? behind;

    public EffectKind Kind;

    EntityView? carrier;

    /// <summary>The unit that it hangs on; null: it goes its own way.</summary>
    public EntityView? Carrier
    {
        get => carrier;
        set
        {
            carrier?.Effects.Remove(this);
            carrier = value;
            carrier?.Effects.Add(this);
        }
    }

    /// <summary>Where a line ends, and where it goes from there.</summary>
    public readonly List<EntityView> Ends = [];

    /// <summary>The way of a shot over the ground, and how much it rises on it.</summary>
    public Vector2 Way = new(1, 0);
    public float Climb;

    public static EffectKind KindOf(Puppet look) => (look.Ground.X, look.Ground.Y) switch
    {
        (320, 320) => EffectKind.Area, (320, 560) => EffectKind.OnUnit, (80, 150) => EffectKind.Mark,
        (20, 40) => EffectKind.Line, (130, 246) => EffectKind.Thing, _ => EffectKind.Shot,
    };

    /// <summary>Gives the view back: called when its last clip has ended.</summary>
    public void OnDestroyEntity()
    {
        Carrier = null;
        Ends.Clear();
        PooledEntityViewUpdater.Instance?.StoreOnPool(this);
    }

    internal override void Vanish()
    {
        LookAlpha = 0;
        OnGone();
        if (Visible) OnDestroyEntity();
    }

    /// <summary>The size of its kind; on a unit it is as large as he.</summary>
    public void SetSize() => LookScale = Kind switch { EffectKind.OnUnit or EffectKind.Mark => .3f, EffectKind.Thing => .34f, _ => .5f };

    public void SetRadius(float units) => LookScale = units * World.PixelsOfUnit / AreaRadius;

    public void FollowCarrier()
    {
        if (Carrier == null) return;
        if (Carrier.IsDestroyed)
        {
            Carrier = null;
            return;
        }
        (Ground, Height) = (Carrier.Ground, Carrier.Height);
        if (Kind == EffectKind.OnUnit) LookScale = Carrier.LookScale;
    }

    /// <summary>Just behind its carrier lies one part of it, just before him the other.</summary>
    public override float SortingY => Kind == EffectKind.OnUnit ? Middle - .01f : Ground.Y;

    float Middle => Carrier?.SortingY ?? Ground.Y;

    internal override void Collect(List<IStanding> standing)
    {
        if (Kind is EffectKind.OnUnit) standing.Add(behind ??= new(this));
        if (Kind is EffectKind.OnUnit or EffectKind.Shot or EffectKind.Line or EffectKind.Thing) standing.Add(this);
    }

    sealed class Shade(PooledEntityView view) : IStanding
    {
        public float SortingY => view.Middle + .01f;
        public void DrawBody(Painter painter) => view.Draw(painter, Layer.Below);
    }

    internal override void DrawGround(Painter painter)
    {
        if (Kind == EffectKind.Area) Draw(painter, Layer.Below);
    }

    public override void DrawBody(Painter painter) => Draw(painter, Kind == EffectKind.OnUnit ? Layer.Above : Layer.All);

    internal override void DrawAbove(Painter painter)
    {
        if (Kind == EffectKind.Area) Draw(painter, Layer.Above);
        if (Kind == EffectKind.Mark) Draw(painter, Layer.All);
    }

    void Draw(Painter painter, Layer layer)
    {
        if (Player == null || LookAlpha <= 0) return;
        float size = Density;
        var at = Feet;
        var chest = new Vector2(0, Chest * World.Unit);
        switch (Kind)
        {
            case EffectKind.Shot:
                // Drawn flying right. To the left it is mirrored, so that nothing lies on its back.
                Vector2 way = new(World.IsMirrored ? -Way.X : Way.X, -Way.Y * World.Depth - Climb);
                float side = way.X < 0 ? -1 : 1;
                Put(painter, Matrix3x2.CreateScale(side * size * Stretch.X,
                    size * Stretch.Y) * Matrix3x2.CreateRotation(MathF.Atan2(way.Y * side, way.X * side) + Turn), at - chest, layer);
                if (Height > 0 && !Entity.IsNone) World.DrawShade(painter, Ground, LookScale / 3, LookAlpha);
                break;
            case EffectKind.Line:
                var from = at - chest;
                foreach (var end in Ends)
                {
                    var to = World.ToCanvas(end.Ground, end.Height) + World.Place.At - chest;
                    var along = to - from;
                    Put(painter, Matrix3x2.CreateScale(along.Length() / LineLength, size) * Matrix3x2.CreateRotation(MathF.Atan2(along.Y, along.X)),
                        from, layer);
                    from = to;
                }
                break;
            case EffectKind.Mark:
                if (Carrier != null)
                    Put(painter, Matrix3x2.CreateScale(size), at + new Vector2(Carrier.BarRoom.X + MarksBefore(Carrier) * MarkStep, -Carrier.Top - 8), layer);
                break;
            default:
                if (Kind == EffectKind.Thing && Height > 0) World.DrawShade(painter, Ground, LookScale / 2, LookAlpha);
                Put(painter, Matrix3x2.CreateScale(size * Stretch.X, size * Stretch.Y), at, layer);
                break;
        }
    }

    int MarksBefore(EntityView unit)
    {
        int count = 0;
        foreach (var effect in unit.Effects)
            if (effect == this) break;
            else if (effect.Kind == EffectKind.Mark) count++;
        return count;
    }

    /// <summary>Who isn't seen shows nothing of what happens to him.</summary>
    void Put(Painter painter, in Matrix3x2 to, Vector2 at, Layer layer)
    {
        if (Carrier is not { IsAway: true }) Player!.Draw(painter, to * Matrix3x2.CreateTranslation(at), layer, Math.Min(LookAlpha, Carrier?.LookAlpha ?? 1));
    }
}
