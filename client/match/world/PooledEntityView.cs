using Velmora.Screen.Drawing;
using Velmora.Screen.Puppets;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Decides how an effect is drawn. <see cref="PooledEntityView.KindOf"/> finds the kind by the position of the ground
/// point in the drawing.
/// </summary>
public enum EffectKind
{
    /// <summary>Flies at chest height and points in its direction.</summary>
    Shot,

    /// <summary>Lies on the ground. Its edge shows the effective radius.</summary>
    Area,

    /// <summary>Surrounds a unit, partly behind it.</summary>
    OnUnit,

    /// <summary>Floats above a unit's health bar.</summary>
    Mark,

    /// <summary>Connects units.</summary>
    Line,

    /// <summary>Lies on the ground until a hero picks it up.</summary>
    Pickup,
}

/// <summary>
/// The view of a skill object. When the object has disappeared, the view plays its closing clip and returns to the
/// pool.
/// </summary>
public class PooledEntityView(EntityRef entity, EntityPrototype? prototype) : EntityView(entity, prototype)
{
    /// <summary>Radius of an area's edge in its drawing.</summary>
    public const float AreaRadius = 288;

    const float ChestHeight = .85f;             // height at which shots fly and lines begin, in ground units
    const float LineLength = 280;               // length of the drawing of a line, in drawing units
    const float MarkStep = 44;                  // distance between two marks above a unit, in canvas units

    protected override bool IsFixed => false;

    BackPart? backPart;

    public EffectKind Kind;

    EntityView? carrier;

    /// <summary>The unit that the effect is attached to; null if it moves by itself.</summary>
    public EntityView? Carrier
    {
        get => carrier;
        set
        {
            carrier?.Effects.Remove(this);
            carrier = value;
            carrier?.Effects.Add(this);
            sizeOnUnit = 0;
        }
    }

    /// <summary>The units that a line connects, in this order, starting from the view itself.</summary>
    public readonly List<EntityView> LinkedUnits = [];

    /// <summary>Direction of a shot on the ground, and how much it rises on the way.</summary>
    public Vector2 Direction = new(1, 0);
    public float Climb;

    public static EffectKind KindOf(Puppet puppet) => (puppet.Ground.X, puppet.Ground.Y) switch
    {
        (320, 320) => EffectKind.Area,
        (320, 560) => EffectKind.OnUnit,
        (80, 150) => EffectKind.Mark,
        (20, 40) => EffectKind.Line,
        (130, 246) => EffectKind.Pickup,
        _ => EffectKind.Shot,
    };

    /// <summary>Returns the view to the pool. Called after its closing clip.</summary>
    public void OnDestroyEntity()
    {
        Carrier = null;
        LinkedUnits.Clear();
        PooledEntityViewUpdater.Instance?.StoreOnPool(this);
    }

    internal override void Vanish()
    {
        LookAlpha = 0;
        OnUnbound();
        if (Visible) OnDestroyEntity();
    }

    /// <summary>
    /// Sets the default size for <see cref="Kind"/>. <see cref="FollowCarrier"/> adapts effects on a unit to its size.
    /// </summary>
    public void SetSize() => LookScale = Kind switch
    {
        EffectKind.OnUnit or EffectKind.Mark => .3f,
        EffectKind.Pickup => .34f,
        _ => .5f,
    };

    public void SetRadius(float units) => LookScale = units * World.PixelsPerUnit / AreaRadius;

    public void FollowCarrier()
    {
        if (Carrier == null) return;
        if (Carrier.IsDestroyed)
        {
            Carrier = null;
            return;
        }
        Ground = Carrier.Ground;
        Height = Carrier.Height;
        if (Kind == EffectKind.OnUnit) FollowSize();
    }

    /// <summary>How fast an effect adapts to the size of its unit, per second.</summary>
    const float SizeFollowRate = 14;

    /// <summary>Scale in which the effect on a unit is drawn; 0 before its first frame.</summary>
    float sizeOnUnit;

    /// <summary>Scale in which an effect that surrounds a unit is drawn.</summary>
    internal float ShownSize => sizeOnUnit > 0 ? sizeOnUnit : LookScale;

    /// <summary>
    /// Adapts the effect to the size of its unit. While the unit changes into another form, the clip enlarges it, and
    /// then another drawing replaces it. The effect changes its size smoothly.
    /// </summary>
    void FollowSize()
    {
        LookScale = Carrier!.LookScale;
        float unitSize = LookScale * (Carrier.ClipPlayer?.GetGrowth() ?? 1);
        float share = sizeOnUnit == 0 ? 1 : Math.Min(1, Scene!.App.FrameTime * SizeFollowRate);
        sizeOnUnit += (unitSize - sizeOnUnit) * share;
    }

    /// <summary>
    /// Position in the drawing order. For an effect on a unit, this is the part in front of the unit.
    /// <see cref="BackPart"/> is the part behind the unit.
    /// </summary>
    public override float SortingY => Kind == EffectKind.OnUnit ? CarrierSortingY - .01f : Ground.Y;

    float CarrierSortingY => Carrier?.SortingY ?? Ground.Y;

    internal override void Collect(List<IDepthSorted> objects)
    {
        if (Kind is EffectKind.OnUnit)
        {
            backPart ??= new(this);
            objects.Add(backPart);
        }
        if (Kind is EffectKind.OnUnit or EffectKind.Shot or EffectKind.Line or EffectKind.Pickup) objects.Add(this);
    }

    sealed class BackPart(PooledEntityView view) : IDepthSorted
    {
        public float SortingY => view.CarrierSortingY + .01f;
        public void DrawBody(Painter painter) => view.Draw(painter, EffectLayer.Below);
    }

    internal override void DrawGround(Painter painter)
    {
        if (Kind == EffectKind.Area) Draw(painter, EffectLayer.Below);
    }

    public override void DrawBody(Painter painter) =>
        Draw(painter, Kind == EffectKind.OnUnit ? EffectLayer.Above : EffectLayer.All);

    internal override void DrawAbove(Painter painter)
    {
        if (Kind == EffectKind.Area) Draw(painter, EffectLayer.Above);
        if (Kind == EffectKind.Mark) Draw(painter, EffectLayer.All);
    }

    void Draw(Painter painter, EffectLayer layer)
    {
        if (ClipPlayer == null || LookAlpha <= 0) return;
        float density = Density;
        var feet = Feet;
        var chest = new Vector2(0, ChestHeight * World.Unit);
        switch (Kind)
        {
            case EffectKind.Shot:
                // The drawing points right. Shots to the left are mirrored, because a rotated drawing is upside down.
                Vector2 direction = new(World.IsMirrored ? -Direction.X : Direction.X,
                    -Direction.Y * World.Depth - Climb);
                float side = direction.X < 0 ? -1 : 1;
                var flight = Matrix3x2.CreateRotation(MathF.Atan2(direction.Y * side, direction.X * side) + Rotation);
                var shape = Matrix3x2.CreateScale(side * density * Stretch.X, density * Stretch.Y);
                DrawLayer(painter, shape * flight, feet - chest, layer);
                // Pieces of a trail have no entity, and cast no shadow.
                if (Height > 0 && !Entity.IsNone) World.DrawShadow(painter, Ground, LookScale / 3, LookAlpha);
                break;
            case EffectKind.Line:
                var lineStart = feet - chest;
                foreach (var linkedUnit in LinkedUnits)
                {
                    var lineEnd = World.ToCanvas(linkedUnit.Ground, linkedUnit.Height) + World.Bounds.Position - chest;
                    var lineVector = lineEnd - lineStart;
                    var slope = Matrix3x2.CreateRotation(MathF.Atan2(lineVector.Y, lineVector.X));
                    var lineShape = Matrix3x2.CreateScale(lineVector.Length() / LineLength, density);
                    DrawLayer(painter, lineShape * slope, lineStart, layer);
                    lineStart = lineEnd;
                }
                break;
            case EffectKind.Mark:
                if (Carrier == null) break;
                float sideOffset = Carrier.BarOffset.X + CountMarksBefore(Carrier) * MarkStep;
                DrawLayer(painter, Matrix3x2.CreateScale(density), feet + new Vector2(sideOffset, -Carrier.BarTop - 8),
                    layer);
                break;
            default:
                if (Kind == EffectKind.Pickup && Height > 0)
                    World.DrawShadow(painter, Ground, LookScale / 2, LookAlpha);
                if (Kind == EffectKind.OnUnit)
                {
                    density *= ShownSize / LookScale;
                    // Up to this factor, the pictures for a hero are still sharp when they are enlarged.
                    const float maxEnlargement = 2.5f;
                    float preparedSize = HeroScale;
                    while (ShownSize > preparedSize * maxEnlargement) preparedSize *= maxEnlargement;
                    ClipPlayer.SizeShare = ShownSize / preparedSize;
                }
                DrawLayer(painter, Matrix3x2.CreateScale(density * Stretch.X, density * Stretch.Y), feet, layer);
                break;
        }
    }

    int CountMarksBefore(EntityView unit)
    {
        int count = 0;
        foreach (var effect in unit.Effects)
        {
            if (effect == this) break;
            if (effect.Kind == EffectKind.Mark) count++;
        }
        return count;
    }

    /// <summary>Draws the effect, unless its unit is hidden.</summary>
    void DrawLayer(Painter painter, in Matrix3x2 transform, Vector2 position, EffectLayer layer)
    {
        if (Carrier is { IsHiddenByAbility: true }) return;
        float alpha = Math.Min(LookAlpha, Carrier?.LookAlpha ?? 1);
        ClipPlayer!.Draw(painter, transform * Matrix3x2.CreateTranslation(position), layer, alpha);
    }
}
