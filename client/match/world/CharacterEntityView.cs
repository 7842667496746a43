using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A unit: it glides, but jumps when it is put somewhere. A hero stands in a ring that tells his side; another ring shows
/// whom the local hero strikes.
/// </summary>
public sealed class CharacterEntityView(EntityRef entity, EntityPrototype prototype) : EntityView(entity, prototype)
{
    public UnitType Type { get; } = MatchSimulation.Predicted?.Get<CharacterData>(entity).Type ?? default;

    /// <summary>Where the match has it, and how far beside that it is shown.</summary>
    internal Vector2 Spot, Aside;

    /// <summary>The match is over, and here he is shown from now on.</summary>
    internal Vector2? Post;

    /// <summary>Everybody knows where towers and palaces stand: the fog hides only what happens to them.</summary>
    public override float BodyAlpha => IsBuilding ? 1 : LookAlpha;

    public override void ApplyTransform(in EntityTransform to)
    {
        if (!IsAlive) return;
        Spot = Has<CharacterData>() && Get<CharacterData>().IsTeleport ? to.UninterpolatedPosition : to.Position + to.ErrorCorrection;
        Ground = Spot + Aside;
        Arrived = Arrival();
        Fallen = Type == UnitType.Hero && Has<CharacterData>() && Get<CharacterData>() is { IsDead: true } unit
            ? Math.Clamp((unit.TimeSinceCooldown.ToFloat() - Falling) / Fading, 0, 1) : 0;
    }

    /// <summary>Seconds between the first two who come when play begins. The own hero is there already.</summary>
    const float Next = .12f;

    float Arrival()
    {
        float since = Frame!.Global.GameTime.ToFloat() - Next;
        if (Type != UnitType.Hero || since > 1 || !Has<PlayerData>() || GameManager.IsLocalPlayer(Entity, true)) return 1;
        return Math.Max(0, Ease.OutBack.At(Math.Clamp((since - Get<PlayerData>().Index.ToFloat() * Next) / ArrivalTime, 0, 1)));
    }

    /// <summary>Seconds until a hero who has fallen begins to leave the fight, and until he is but a shadow in it.</summary>
    const float Falling = .6f, Fading = .5f;

    internal bool HasFallen => Fallen > 0;

    bool IsBuilding => Type is UnitType.Tower or UnitType.Base;

    bool IsOwn => Type == UnitType.Hero && GameManager.IsLocalPlayer(Entity, true);

    // ---- a line of light round the own hero

    Contour? contour;

    internal override Contour? Contour =>
        contour = IsOwn && LookAlpha > 0 && Player is { Alpha: > 0 } && !IsInside && !IsBodyOff && !HasFallen ? contour ?? new(this) : null;

    public override void DrawBody(Painter painter)
    {
        if (!isHidden) contour?.Draw(painter, Feet, Seen);
        base.DrawBody(painter);
    }

    // ---- seen through what stands before him

    /// <summary>How much of him is seen there, and of the own hero.</summary>
    const float Glimpsed = .75f, OwnGlimpsed = .92f;

    Glimpse? glimpse;
    Box look;
    bool isHidden;
    float? place;

    /// <summary>All heroes, and whom the own one strikes: the others would only be in the way.</summary>
    internal bool MayShineThrough =>
        !IsBuilding && (Type == UnitType.Hero || World.Target == Entity) && LookAlpha > 0 && Player is { Alpha: > 0 } && !IsInside && !IsBodyOff && !HasFallen;

    internal override bool IsHidden => isHidden;

    /// <summary>Who can't see his toes still knows where he is.</summary>
    internal bool IsHiddenBy(IStanding thing) => thing.SortingY < SortingY && IsUnder(thing.Cover, .4f);

    bool IsUnder(Box cover, float share)
    {
        var body = new Box(Feet + new Vector2(-.6f, -1.9f) * World.Unit, new Vector2(1.2f, 1.9f) * World.Unit);
        var hidden = cover.Meet(body);
        return !hidden.IsEmpty && hidden.Width * hidden.Height > body.Width * body.Height * share;
    }

    /// <summary>Foes who meet in a bush see each other, so each head is clear there. Who is pale all over hides from them.</summary>
    internal override float HeadSeen => IsInBush && !Get<CharacterData>().Invisible.IsInvisible && Player!.Alpha > 0 ? LookAlpha : 0;

    /// <summary>Eyes, nose and mouth, which tell players whom they see.</summary>
    internal Box Face => new(Feet + new Vector2(-.5f, -1.8f) * World.Unit * LookScale / HeroScale, new Vector2(1, .9f) * World.Unit * LookScale / HeroScale);

    public override Box Cover => IsBuilding ? Figure : default;

    internal Box Figure
    {
        get
        {
            if (Player == null) return default;
            if (look.IsEmpty) look = Player.Look.Cover();
            return new(Feet + look.At * Density, look.Size * Density);
        }
    }

    /// <summary>Who has fallen lies behind those who fight there.</summary>
    public override float SortingY => place ?? Depth;

    /// <summary>
    /// No hero's face is lost in a crowd: mice and creatures go behind whom they would cover, and the own hero is drawn before mates
    /// and foes who would cover him.
    /// </summary>
    internal void FindPlace(List<EntityView> crowd)
    {
        place = null;
        if (IsBuilding || HasFallen) return;
        bool isOwn = IsOwn;
        if (Type == UnitType.Hero && !isOwn) return;
        float mine = base.SortingY;
        foreach (var view in crowd)
        {
            if (view is not CharacterEntityView { Type: UnitType.Hero, BodyAlpha: > 0, HasFallen: false } other || other == this) continue;
            float his = other.Depth;
            if (isOwn ? his <= mine && other.Covering(this) > Math.Max(.15f, Covering(other) / 2) : his > mine && Covering(other) > .15f)
                place = isOwn ? Math.Min(place ?? mine, his - .02f) : Math.Max(place ?? mine, his + .02f);       // also what hangs on them
        }
    }

    float Depth => base.SortingY + Fallen;

    /// <summary>How much of another's face he hides when he is drawn before him.</summary>
    float Covering(CharacterEntityView other)
    {
        var (face, hidden) = (other.Face, Figure.Meet(other.Face));
        return hidden.IsEmpty ? 0 : hidden.Width * hidden.Height / (face.Width * face.Height);
    }

    /// <param name="cover">where the nearest thing stands that hides him; his own place if there is none</param>
    internal IStanding? Hide(float cover)
    {
        isHidden = cover < SortingY;
        if (!isHidden) return null;
        glimpse ??= new(this);
        glimpse.SortingY = cover - .001f + (SortingY - cover) * .0001f;              // who stands nearer stays before him
        return glimpse;
    }

    sealed class Glimpse(CharacterEntityView unit) : IStanding
    {
        public float SortingY { get; set; }
        public void DrawBody(Painter painter)
        {
            unit.contour?.Draw(painter, unit.Feet, unit.Seen);
            unit.DrawAsOne(painter, unit.IsPale ? unit.Seen : unit.contour != null ? OwnGlimpsed : Glimpsed);
        }
    }

    // ---- rings

    RingOnLeaves? ringOnLeaves;

    bool IsInBush => Type == UnitType.Hero && Has<CharacterData>() && Get<CharacterData>().InTheGrass;

    /// <summary>Leaves would cover the ring of who stands among them: it lies upon them.</summary>
    sealed class RingOnLeaves(CharacterEntityView unit) : IStanding
    {
        public float SortingY => unit.World.LeavesBefore(unit.Ground) - .01f;
        public void DrawBody(Painter painter) => unit.DrawRings(painter);
    }

    internal override void Collect(List<IStanding> standing)
    {
        base.Collect(standing);
        if (IsInBush) standing.Add(ringOnLeaves ??= new(this));
    }

    internal override void DrawGround(Painter painter)
    {
        if (Type == UnitType.Hero && LookAlpha > 0 && Player!.Alpha > 0 && !HasFallen)
            DrawRing(painter, "foot_light", IsOwn ? UISettings.Default.TargetColor : SideColour, 1);
        if (!IsInBush) DrawRings(painter);
    }

    void DrawRings(Painter painter)
    {
        if (LookAlpha <= 0 || Player!.Alpha <= 0 || !Has<CharacterData>()) return;
        ref readonly var unit = ref Get<CharacterData>();
        if (unit.IsDead) return;
        if (IsBuilding) Component<RangeWarningUI>()?.Draw(painter);
        var colours = UISettings.Default;
        if (World.Target == Entity)
            DrawRing(painter, "foot_ring", colours.TargetColor,
                unit.Type switch { UnitType.Minion => .8f, UnitType.Tower => 2.2f, UnitType.Base => 3, _ => 1.25f });
        if (unit.Type != UnitType.Hero) return;
        if (IsOwn)
        {
            Indicator.Instance?.Draw(painter);
            DrawRing(painter, "foot_ring_own", Color.White, 1);
        }
        else DrawRing(painter, "foot_ring", SideColour, 1);
    }

    Color SideColour => Has<CharacterData>() && Get<CharacterData>().TeamID == ForOfWar.Instance?.teamID
        ? UISettings.Default.HeroFriendTeamHealthColor : UISettings.Default.HeroEnemyTeamHealthColor;

    void DrawRing(Painter painter, string name, Color tint, float scale)
    {
        if (painter.Book.Piece(name) is not { } piece) return;
        var size = piece.Rect!.Value.Size * (World.Unit / World.PixelsOfUnit * scale);
        painter.Picture(painter.Book.Whole(piece, painter.K), new Box(World.ToCanvas(Ground) + World.Place.At - size / 2, size), tint * LookAlpha);
    }
}

/// <summary>The light that carries a hero home never glides.</summary>
public sealed class RecallEntityView(EntityRef entity, EntityPrototype prototype) : PooledEntityView(entity, prototype)
{
    public override void ApplyTransform(in EntityTransform to) => Ground = to.UninterpolatedPosition;
}
