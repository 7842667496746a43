using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The bar above a unit, and the numbers of damage, healing and gold that fly up from it. For
/// the local hero, it also updates the panels of the screen.
/// </summary>
public sealed class CharacterUIMain : Component
{
    /// <summary>Canvas units between the top of a drawing and its bar.</summary>
    const float Gap = 12;

    /// <summary>
    /// How far a head may rise before its bar moves with it, in drawing units. Breathing and walking don't reach this
    /// height.
    /// </summary>
    const float MaxNod = 24;

    /// <summary>
    /// Where numbers start, beside the face: distance below the bar, and to the side from the middle of the body, in
    /// ground units.
    /// </summary>
    const float NumberDrop = 1.25f, NumberSideOffset = 1.1f;

    /// <summary>Seconds for which a bar marks its hero as an attacker of the local hero.</summary>
    const float AttackMarkTime = 1;

    /// <summary>Seconds for which the local hero's bar shows a new level larger, and its maximum scale.</summary>
    const float LevelUpTime = .5f, LevelUpScale = 1.8f;

    /// <summary>Rate per second at which a hero's bar fades in.</summary>
    const float FadeRate = 6;

    /// <summary>Seconds for which continuous damage or healing is added up in one number.</summary>
    static readonly Fp continuousTime = Fp.Half;

    readonly List<CharacterUIObserver> observers = [];
    CharacterUIObserver? healthBar;
    DamageTakenLabel? damageTaken;
    Node? attackMark, line;
    Widget? name;
    List<Node> barParts = [];
    Puppet? look;
    float headHeight, lookScale, attackMarkTimeLeft;
    string barName = "";
    Fp healthToastCD;                                   // seconds until the sum of continuous changes is shown
    Fp healthToastAmount;                               // that sum; negative for damage
    DamageType damageType;                              // the type of the continuous damage
    ChangeDetector<int> level;

    EntityView View => (EntityView)Node;
    bool IsLocal => GameManager.IsLocalPlayer(View.Entity, true);

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<CharacterUIMain, EventChangesHealth>(e => e.Target,
            (component, e) => component.OnChangesHealth(e));
        events.Route<CharacterUIMain, EventAddCoin>(e => e.Target, (component, e) => component.OnAddCoin(e));
    }

    /// <summary>The widgets of the bar; null while the unit has none.</summary>
    internal Node? Bar => healthBar?.Widgets;

    /// <summary>
    /// The edges of the bar, including the widgets beside it and a name that is wider, in canvas units from the bar's
    /// left edge.
    /// </summary>
    internal (float Left, float Right) BarEdges
    {
        get
        {
            float right = damageTaken?.RightEdge
                ?? Bar!.Size.X + (attackMark is { Visible: true } ? attackMark.Size.X : 0);
            if (name == null) return (0, right);
            name.FitsText();                            // lays out the text, so that its bounds are up to date
            if (name.TextBounds.IsEmpty) return (0, right);
            float left = Math.Min(0, name.TextBounds.X - Bar!.Bounds.X);
            return (left, Math.Max(right, name.TextBounds.Right - Bar.Bounds.X));
        }
    }

    /// <summary>
    /// Seconds for which the whole bar is replaced by a thin line with the hero's health, because it has no room.
    /// </summary>
    internal float SecondsWithoutRoom { get; set => field = Math.Max(0, value); }

    internal bool IsLine => SecondsWithoutRoom > 0 && line != null;

    /// <summary>The area of the thin line and the attack mark, relative to the upper left corner of the bar.</summary>
    internal Box Line
    {
        get
        {
            var box = new Box(line!.Position + Bar!.Size * line.Anchor - line.Size * line.Pivot, line.Size);
            return attackMark is { Visible: true } ? box with { Width = Bar.Size.X + attackMark.Size.X - box.X } : box;
        }
    }

    /// <summary>The visible area of the bar, in canvas units of the window.</summary>
    internal Box VisibleArea => IsLine ? new(Bar!.Bounds.Position + Line.Position, Line.Size)
        : Bar!.Bounds.Shrink(BarEdges.Left, 0, Bar.Size.X - BarEdges.Right, 0);

    /// <summary>
    /// Height of the bar above the ground while the unit stands still, in drawing units:
    /// <see cref="World.PixelsPerUnit"/> are one ground unit.
    /// </summary>
    public float Offset => headHeight + Gap + View.BarLift;

    protected override void OnStart()
    {
        if (View.Has<CharacterData>()) InitBasicUIs();
    }

    void InitBasicUIs()
    {
        GeneratePlayerHealthBar();
        RegisterUIs();
    }

    void GeneratePlayerHealthBar()
    {
        ref readonly var unit = ref View.Get<CharacterData>();
        barName = GetBarName(unit);
        if (Scene.Root.FindOrNull("CanvasHealthBar") is not { } canvas) return;
        healthBar = new(App.Screens.BuildPart("hud", barName));
        var layer = unit.Type == UnitType.Hero ? OverlayLayer.HeroBars : OverlayLayer.Bars;
        if (barName == "ownBar") layer = OverlayLayer.OwnBar;
        canvas.LayerOf(layer).Add(healthBar.Widgets);
        healthBar.Widgets.Visible = false;
        damageTaken = barName == "ownBar" ? new(healthBar.Widgets.Find<Widget>("taken")) : null;
        attackMark = healthBar.Widgets.FindOrNull("strikes");
        name = healthBar.Widgets.FindOrNull("State") as Widget;
        line = healthBar.Widgets.FindOrNull("line");
        barParts = healthBar.Widgets.FindAll<Node>("whole");
        Register(healthBar);
    }

    /// <summary>Returns the name of the bar for a unit, which depends on the viewer's team.</summary>
    string GetBarName(in CharacterData unit)
    {
        bool isFriend = unit.TeamID == ForOfWar.Instance?.teamID;
        return unit.Type switch
        {
            UnitType.Hero when IsLocal => "ownBar",
            UnitType.Hero => isFriend ? "mateBar" : "foeBar",
            UnitType.Tower or UnitType.Base => isFriend ? "postBar" : "foePostBar",
            _ => isFriend ? "mouseBar" : "foeMouseBar",
        };
    }

    /// <summary>Connects the panels of the screen that show the local hero.</summary>
    void RegisterUIs()
    {
        if (!IsLocal) return;
        foreach (var panel in Scene.Root.FindAll<Node>("Observers")) Register(new(panel));
    }

    /// <summary>Adds a bar or panel that is updated with the unit's data.</summary>
    public void Register(CharacterUIObserver? observer)
    {
        if (observer == null) Log.Error("Trying to Register a null observer");
        else observers.Add(observer);
    }

    protected override unsafe void OnLateUpdate(float time)
    {
        var frameTime = (Fp)(double)time;
        if (healthToastCD > 0) healthToastCD -= frameTime;
        if (healthToastCD <= 0 && healthToastAmount != 0)
        {
            ShowChangesHealthFeedbacks((int)healthToastAmount, damageType, false);
            healthToastAmount = 0;
        }
        if (MatchSimulation.Verified is not { } frame) return;
        if (frame.Global.Status == GamePlayStatus.Finished)
        {
            RemoveBar();
            return;
        }
        var unit = CharacterProxy.Resolve(frame, View.Entity);
        bool wasVisible = healthBar is { Widgets.Visible: true };
        bool isAlive = unit.CharacterData != null && !unit.CharacterData->IsDead;
        if (healthBar != null) healthBar.Widgets.Visible = isAlive && IsBarVisible(*unit.CharacterData);
        if (unit.CharacterData == null) return;
        // A bar that has just appeared begins fully transparent.
        if (unit.CharacterData->Type is not (UnitType.Minion or UnitType.NPC)) FadeIn(wasVisible ? time : 0);
        if (barName != GetBarName(*unit.CharacterData)) ReplaceBar();
        damageTaken?.Update(time);
        bool hasNewLevel = level.DetectChange(unit.CharacterData->Level);
        if (hasNewLevel && healthBar?.Widgets.FindOrNull("badge") is { } badge)
            new ScaleFeedback(badge, LevelUpTime, LevelUpScale).Play(App);
        attackMarkTimeLeft = EntityViews.Instance is { HasJumped: true } ? 0 : attackMarkTimeLeft - time;
        if (attackMark != null) attackMark.Visible = attackMarkTimeLeft > 0;
        foreach (var part in barParts) part.Alpha = IsLine ? 0 : Math.Min(1, part.Alpha + time * FadeRate);
        foreach (var observer in observers)
            if (observer.Widgets.Visible || !observer.IsBar) observer.UpdateData(unit, UISettings.Default, frameTime);
        if (!wasVisible) PlaceBar();
    }

    /// <summary>
    /// Places the bar above the unit's head, with its last offset from <see cref="BarSpacing"/>. For all units,
    /// <see cref="BarSpacing"/> calls this method before it computes new offsets.
    /// </summary>
    internal void PlaceBar()
    {
        MeasureHead();
        float rise = View.ClipPlayer!.GetHeadRise();
        // Above MaxNod, the bar rises twice as fast as the head until it has caught up.
        float leap = Math.Clamp((rise - MaxNod) * 2, 0, Math.Max(0, rise)) * View.LookScale;
        float height = (headHeight + leap) * View.World.Unit / World.PixelsPerUnit + Gap + View.BarLift
            + View.BarOffset.Y;
        View.BarTop = height + (healthBar?.Widgets.Size.Y ?? 0);
        healthBar?.RepositionHealthBar(View.World.ToCanvas(View.Ground, View.Height)
            + new Vector2(View.BarOffset.X, -height));
    }

    /// <summary>Replaces the bar after the player has switched to another hero.</summary>
    void ReplaceBar()
    {
        RemoveBar();
        InitBasicUIs();
    }

    /// <summary>Fades in the bar of a hero or building.</summary>
    void FadeIn(float time)
    {
        if (healthBar?.Widgets is { } bar) bar.Alpha = bar.Visible ? Math.Min(1, bar.Alpha + time * FadeRate) : 0;
    }

    void MeasureHead()
    {
        if (look == View.ClipPlayer!.Puppet && lookScale == View.LookScale) return;
        look = View.ClipPlayer.Puppet;
        lookScale = View.LookScale;
        headHeight = -look.GetBounds().Y * View.LookScale;
    }

    /// <summary>Returns whether the bar is visible. Minions show it only after they have lost health.</summary>
    bool IsBarVisible(in CharacterData unit) =>
        Setting.Instance is not { settingInfo.isShowHealth: false }
            && View is { LookAlpha: > 0, ClipPlayer.Alpha: > 0, ArrivedShare: > .5f }
            && (unit.Type != UnitType.Minion || unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue);

    // ---- numbers

    void OnChangesHealth(in EventChangesHealth e)
    {
        if (e.IsImmunity)
        {
            ShowChangesHealthFeedbacks((int)e.Amount, e.DamageType, true);
            return;
        }
        if (e.Amount < 0 && damageTaken != null)        // only the local hero's bar has this label
        {
            damageTaken.Add(-e.Amount.ToFloat());
            if (GameManager.GetEntityTransform(e.Owner)?.GetComponent<CharacterUIMain>() is { } attacker)
                attacker.attackMarkTimeLeft = AttackMarkTime;
            return;
        }
        if ((int)e.Amount == 0) return;
        if (!GameManager.IsLocalPlayer(e.Target, true) && !GameManager.IsLocalPlayer(e.Owner, true)) return;
        if ((e.Flags & EffectFlags.Continuous) == 0)
        {
            ShowChangesHealthFeedbacks((int)e.Amount, e.DamageType, false);
            return;
        }
        damageType = e.DamageType;
        if (healthToastCD <= 0) healthToastCD = continuousTime;
        healthToastAmount += e.Amount;
    }

    /// <summary>Shows the number for damage or healing.</summary>
    void ShowChangesHealthFeedbacks(int value, DamageType type, bool immunity)
    {
        // A single point of damage isn't shown.
        if (value == -1 || !View.Has<CharacterData>() || FloatingNumbers.Instance is not { } numbers) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        var start = new Vector2(FreeSide * NumberSideOffset, Offset / World.PixelsPerUnit - NumberDrop);
        if (immunity) numbers.Play(FloatingNumberType.Immunity, value, View, start, 1);
        else if (value > 0) numbers.Play(FloatingNumberType.Health, value, View, start, 1);
        else numbers.Play(TypeOf(type), value, View, start, unit.IsCriticalHit ? 1.35f : 1);
    }

    /// <summary>
    /// The side of the unit on which a number covers neither the unit nor the local hero: 1 for right, −1 for left.
    /// </summary>
    float FreeSide
    {
        get
        {
            if (GameManager.GetEntityTransform(GameManager.GetLocalPlayer()) is not { } localHero) return 1;
            bool isOtherOnRight = localHero == View ? View.FaceRight : localHero.Ground.X > View.Ground.X;
            return isOtherOnRight != View.World.IsMirrored ? -1 : 1;
        }
    }

    static FloatingNumberType TypeOf(DamageType type) => type switch
    {
        DamageType.Physical => FloatingNumberType.PhysicalDamage,
        DamageType.Magic => FloatingNumberType.MagicDamage,
        DamageType.None or DamageType.Percentage => FloatingNumberType.TrueDamage,
        _ => FloatingNumberType.Damage,
    };

    void OnAddCoin(in EventAddCoin e)
    {
        if ((int)e.Amount <= 0 || !GameManager.IsLocalPlayer(e.Owner, true)) return;
        bool isMinion = View.Has<CharacterData>() && View.Get<CharacterData>().Type == UnitType.Minion;
        // Minions often die among fighters, so their gold is smaller than the damage numbers.
        FloatingNumbers.Instance?.Play(FloatingNumberType.Coin, (int)e.Amount, View, new(0, isMinion ? .2f : 1),
            isMinion ? .9f : 1.5f);
    }

    void RemoveBar()
    {
        healthBar?.Widgets.Destroy();
        healthBar = null;
        damageTaken = null;
        attackMark = null;
        name = null;
        line = null;
        barParts = [];
        observers.Clear();
    }

    protected override void OnDestroy() => RemoveBar();
}
