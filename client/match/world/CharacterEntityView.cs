using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The view of a unit. It moves smoothly, except when the unit is teleported. A ring on the ground
/// shows a hero's team. Another ring marks the local hero's target.
/// </summary>
public sealed class CharacterEntityView(EntityRef entity, EntityPrototype prototype) : EntityView(entity, prototype)
{
    public UnitType Type { get; } = MatchSimulation.Predicted?.Get<CharacterData>(entity).Type ?? default;

    /// <summary>The unit's position in the match, and the offset from that position at which it is drawn.</summary>
    internal Vector2 MatchPosition, DisplayOffset;

    /// <summary>Where a winning hero is drawn after the match; null for its real position.</summary>
    internal Vector2? EndPosition;

    /// <summary>Opacity of the body. Towers and palaces stay visible in the fog, but not their effects.</summary>
    public override float BodyAlpha => IsBuilding ? 1 : LookAlpha;

    public override void ApplyTransform(in EntityTransform transform)
    {
        if (!IsAlive) return;
        MatchPosition = Has<CharacterData>() && Get<CharacterData>().IsTeleport
            ? transform.UninterpolatedPosition : transform.Position + transform.ErrorCorrection;
        Ground = MatchPosition + DisplayOffset;
        ArrivedShare = GetArrivedShare();
        DeathFade = GetDeathFade();
    }

    /// <summary>
    /// Seconds between the appearances of two heroes when play begins. The local hero is visible from the start.
    /// </summary>
    const float NextHeroDelay = .12f;

    /// <summary>Units only change their order if a larger share of a hero's face than this is covered.</summary>
    const float MinCoveredShare = .15f;

    float GetArrivedShare()
    {
        // The first of the other heroes appears one delay after the local hero.
        float secondsSinceFirst = Frame!.Global.GameTime.ToFloat() - NextHeroDelay;
        if (Type != UnitType.Hero || secondsSinceFirst > 1 || !Has<PlayerData>()
            || GameManager.IsLocalPlayer(Entity, true))
            return 1;
        float share = (secondsSinceFirst - Get<PlayerData>().Index.ToFloat() * NextHeroDelay) / ArrivalTime;
        return Math.Max(0, Ease.OutBack.Apply(Math.Clamp(share, 0, 1)));
    }

    /// <summary>Seconds after a hero's death until its figure begins to fade, and the duration of the fade.</summary>
    const float DeathFadeDelay = .6f, DeathFadeTime = .5f;

    float GetDeathFade()
    {
        if (Type != UnitType.Hero || !Has<CharacterData>()) return 0;
        ref readonly var unit = ref Get<CharacterData>();
        if (!unit.IsDead) return 0;
        return Math.Clamp((unit.TimeSinceCooldown.ToFloat() - DeathFadeDelay) / DeathFadeTime, 0, 1);
    }

    /// <summary>Whether the unit is a dead hero that has begun to fade.</summary>
    internal bool HasFallen => DeathFade > 0;

    bool IsBuilding => Type is UnitType.Tower or UnitType.Base;

    protected override bool IsFixed => IsBuilding;

    internal override bool IsTranslucent =>
        ClipPlayer != null && !IsReplacedByEffect && !IsBuilding && FigureAlpha is > 0 and < 1;

    bool IsLocalHero => Type == UnitType.Hero && GameManager.IsLocalPlayer(Entity, true);

    bool IsBodyShown => LookAlpha > 0 && ClipPlayer is { Alpha: > 0 } && !IsReplacedByEffect && !IsBodyHidden
        && !HasFallen;

    // ---- the golden outline of the local hero

    Contour? contour;

    internal override Contour? UpdateContour()
    {
        if (IsLocalHero && IsBodyShown) contour ??= new(this);
        else contour = null;
        return contour;
    }

    public override void DrawBody(Painter painter)
    {
        if (!isBehindObstacle) contour?.Draw(painter, Feet, FigureAlpha);
        base.DrawBody(painter);
    }

    // ---- behind obstacles

    /// <summary>Opacity of a hero behind an obstacle, and of the local hero behind an obstacle.</summary>
    const float HiddenAlpha = .75f, OwnHiddenAlpha = .92f;

    Silhouette? silhouette;
    Box drawingBounds;
    bool isBehindObstacle;
    float? adjustedSortingY;

    /// <summary>Whether obstacles don't hide the unit: it is a hero, or the local hero's target.</summary>
    internal bool ShowsSilhouette => !IsBuilding && (Type == UnitType.Hero || World.Target == Entity) && IsBodyShown;

    internal override bool IsBehindObstacle => isBehindObstacle;

    /// <summary>Returns whether an object in front hides the unit. Hidden feet alone don't count.</summary>
    internal bool IsHiddenBy(IDepthSorted obstacle) =>
        obstacle.SortingY < SortingY && IsCoveredBy(obstacle.ScreenBounds, .4f);

    bool IsCoveredBy(Box cover, float minShare)
    {
        var body = new Box(Feet + new Vector2(-.6f, -1.9f) * World.Unit, new Vector2(1.2f, 1.9f) * World.Unit);
        var hidden = cover.Intersect(body);
        return !hidden.IsEmpty && hidden.Width * hidden.Height > body.Width * body.Height * minShare;
    }

    /// <summary>
    /// Opacity of the head. A visible hero in a bush is translucent except for the head, so that opponents in the bush
    /// recognise each other. Invisible heroes are completely translucent.
    /// </summary>
    internal override float HeadAlpha =>
        IsInBush && !Get<CharacterData>().Invisible.IsInvisible && ClipPlayer!.Alpha > 0 ? LookAlpha : 0;

    /// <summary>The area with eyes, nose and mouth, in canvas units of the window.</summary>
    internal Box Face => new(Feet + new Vector2(-.5f, -1.8f) * World.Unit * LookScale / HeroScale,
        new Vector2(1, .9f) * World.Unit * LookScale / HeroScale);

    public override Box ScreenBounds => IsBuilding ? FigureBounds : default;

    /// <summary>The area that the unit's drawing covers, in canvas units of the window.</summary>
    internal Box FigureBounds
    {
        get
        {
            if (ClipPlayer == null) return default;
            if (drawingBounds.IsEmpty) drawingBounds = ClipPlayer.Puppet.GetBounds();
            return new(Feet + drawingBounds.Position * Density, drawingBounds.Size * Density);
        }
    }

    /// <summary>Position in the drawing order. Dead heroes are drawn behind living units in the same place.</summary>
    public override float SortingY => adjustedSortingY ?? DefaultSortingY;

    /// <summary>
    /// Changes the drawing order so that faces of heroes stay visible in a crowd. Minions and creatures move behind
    /// heroes that they would cover. The local hero moves in front of heroes that would cover it.
    /// </summary>
    internal void AdjustSorting(List<EntityView> crowd)
    {
        adjustedSortingY = null;
        if (IsBuilding || HasFallen) return;
        bool isLocalHero = IsLocalHero;
        if (Type == UnitType.Hero && !isLocalHero) return;
        float ownSortingY = base.SortingY;
        foreach (var view in crowd)
        {
            if (view is not CharacterEntityView { Type: UnitType.Hero, BodyAlpha: > 0, HasFallen: false } other)
                continue;
            if (other == this) continue;
            float otherSortingY = other.DefaultSortingY;
            // The effects on a unit are sorted .01 in front of it or behind it. A difference of .02 also passes them.
            if (isLocalHero)
            {
                // The local hero stays behind if it would cover more than twice as much of the other hero's face.
                float minShare = Math.Max(MinCoveredShare, GetCoveredFaceShare(other) / 2);
                bool isCovered = otherSortingY <= ownSortingY && other.GetCoveredFaceShare(this) > minShare;
                if (isCovered) adjustedSortingY = Math.Min(adjustedSortingY ?? ownSortingY, otherSortingY - .02f);
            }
            else
            {
                bool coversFace = otherSortingY > ownSortingY && GetCoveredFaceShare(other) > MinCoveredShare;
                if (coversFace) adjustedSortingY = Math.Max(adjustedSortingY ?? ownSortingY, otherSortingY + .02f);
            }
        }
    }

    /// <summary>Position in the drawing order before <see cref="AdjustSorting"/>.</summary>
    float DefaultSortingY => base.SortingY + DeathFade;

    /// <summary>Returns the share of the other unit's face that this unit covers when it is drawn in front.</summary>
    float GetCoveredFaceShare(CharacterEntityView other)
    {
        var face = other.Face;
        var hidden = FigureBounds.Intersect(face);
        return hidden.IsEmpty ? 0 : hidden.Width * hidden.Height / (face.Width * face.Height);
    }

    /// <summary>
    /// Notes whether an object hides the unit. Returns the silhouette to draw over that object, or null.
    /// </summary>
    /// <param name="coverSortingY">
    /// sorting position of the front object that hides the unit; the unit's own position if nothing hides it
    /// </param>
    internal IDepthSorted? UpdateSilhouette(float coverSortingY)
    {
        isBehindObstacle = coverSortingY < SortingY;
        if (!isBehindObstacle) return null;
        silhouette ??= new(this);
        // Units behind the same object keep their order.
        silhouette.SortingY = coverSortingY - .001f + (SortingY - coverSortingY) * .0001f;
        return silhouette;
    }

    sealed class Silhouette(CharacterEntityView unit) : IDepthSorted
    {
        public float SortingY { get; set; }
        public void DrawBody(Painter painter)
        {
            unit.contour?.Draw(painter, unit.Feet, unit.FigureAlpha);
            float alpha = unit.IsLocalHero ? OwnHiddenAlpha : HiddenAlpha;
            if (unit.IsTranslucent) alpha = unit.FigureAlpha;
            unit.DrawFlattened(painter, alpha);
        }
    }

    // ---- rings on the ground

    RingOnLeaves? ringOnLeaves;

    bool IsInBush => Type == UnitType.Hero && Has<CharacterData>() && Get<CharacterData>().InTheGrass;

    /// <summary>Draws the rings of a hero in a bush over the leaves, because the leaves would hide them.</summary>
    sealed class RingOnLeaves(CharacterEntityView unit) : IDepthSorted
    {
        public float SortingY => unit.World.GetFrontLeavesY(unit.Ground) - .01f;
        public void DrawBody(Painter painter) => unit.DrawRings(painter);
    }

    internal override void Collect(List<IDepthSorted> objects)
    {
        base.Collect(objects);
        if (!IsInBush) return;
        ringOnLeaves ??= new(this);
        objects.Add(ringOnLeaves);
    }

    internal override void DrawGround(Painter painter)
    {
        if (Type == UnitType.Hero && LookAlpha > 0 && ClipPlayer!.Alpha > 0 && !HasFallen)
            DrawRing(painter, "foot_light", IsLocalHero ? UISettings.Default.TargetColor : TeamColour, 1);
        if (!IsInBush) DrawRings(painter);
    }

    void DrawRings(Painter painter)
    {
        if (LookAlpha <= 0 || ClipPlayer!.Alpha <= 0 || !Has<CharacterData>()) return;
        ref readonly var unit = ref Get<CharacterData>();
        if (unit.IsDead) return;
        if (IsBuilding) GetComponent<RangeWarningUI>()?.Draw(painter);
        if (World.Target == Entity)
        {
            float size = unit.Type switch
            {
                UnitType.Minion => .8f,
                UnitType.Tower => 2.2f,
                UnitType.Base => 3,
                _ => 1.25f,
            };
            DrawRing(painter, "foot_ring", UISettings.Default.TargetColor, size);
        }
        if (unit.Type != UnitType.Hero) return;
        if (IsLocalHero)
        {
            Indicator.Instance?.Draw(painter);
            DrawRing(painter, "foot_ring_own", Color.White, 1);
        }
        else DrawRing(painter, "foot_ring", TeamColour, 1);
    }

    Color TeamColour => Has<CharacterData>() && Get<CharacterData>().TeamID == ForOfWar.Instance?.teamID
        ? UISettings.Default.HeroFriendTeamHealthColor : UISettings.Default.HeroEnemyTeamHealthColor;

    void DrawRing(Painter painter, string name, Color tint, float scale)
    {
        if (painter.LookCache.FindPart(name) is not { } piece) return;
        var size = piece.Rect!.Value.Size * (World.Unit / World.PixelsPerUnit * scale);
        var place = new Box(World.ToCanvas(Ground) + World.Bounds.Position - size / 2, size);
        painter.DrawPicture(painter.LookCache.GetUnscaled(piece, painter.PixelsPerUnit), place, tint * LookAlpha);
    }
}

/// <summary>The effect of a recall. It changes its position at once, without a smooth movement.</summary>
public sealed class RecallEntityView(EntityRef entity, EntityPrototype prototype) : PooledEntityView(entity, prototype)
{
    public override void ApplyTransform(in EntityTransform transform) => Ground = transform.UninterpolatedPosition;
}
