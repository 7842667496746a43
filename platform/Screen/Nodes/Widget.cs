using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;
using Velmora.Screen.Pictures;
using Velmora.Screen.Text;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A node that shows a picture, a text or both, and can be tapped. All widgets of the tables are of this kind: code
/// finds one by its id and sets what changes.
/// <code>
/// var level = hud.Find&lt;Widget&gt;("Level");
/// level.Text = "7";
/// hud.Find&lt;Widget&gt;("shopBtn").Clicked += OpenShop;
/// </code>
/// </summary>
public class Widget : Node
{
    /// <summary>How bright it is under a finger; how much larger and brighter under the mouse.</summary>
    const float Held = .88f, Raised = 1.03f, Shine = .1f;

    readonly TextBlock block = new();
    Look look = Looks.Look.None;
    Picture? picture;
    Part? piece;
    (Look Look, int Width, int Height, int Edition, LookDetail Detail, bool Flat) drawn;

    /// <summary>What it shows; see <see cref="Looks.Look"/>.</summary>
    public string Look
    {
        get => look.Text;
        set { if (look.Text != value) look = Looks.Look.Of(value); }
    }

    public LookDetail Detail = LookDetail.None;

    /// <summary>Colour over the picture.</summary>
    public Color Tint = Color.White;

    /// <summary>
    /// The share of the picture that shows: from the left, below zero from the right, with <see cref="Pie"/> round from the top. Of
    /// a clock's face: what is left.
    /// </summary>
    public float Fill = 1;
    public bool Pie;
    public bool Flip;

    /// <summary>Shows only some cells of the picture.</summary>
    public CellMask? Mask;

    /// <summary>Degrees clockwise, for its own picture.</summary>
    public float Turn;

    public string Text = "";
    public TextStyle Style = new(28, Colours.Parse("#2C1838"));

    /// <summary>l, c or r.</summary>
    public char Align = 'l';

    /// <summary>The text begins at the upper edge in place of the middle.</summary>
    public bool Top;

    /// <summary>Room around the text: left, top, right, bottom. Null: as its look needs it.</summary>
    public Vector4? Pad;

    /// <summary>Takes touches only inside its circle.</summary>
    public bool IsRound;

    Action? clicked;

    /// <summary>A finger that went down on it lifts over it. Whoever listens makes it take touches.</summary>
    public event Action? Clicked
    {
        add => (clicked, Solid) = (clicked + value, true);
        remove => clicked -= value;
    }

    /// <summary>Everything a finger does that went down on it; also while the widget is disabled.</summary>
    public event Action<Touch>? Touched;

    /// <summary>What it does is heard otherwise: it makes no click.</summary>
    public bool IsQuiet;

    /// <summary>A finger is on it.</summary>
    public bool IsPressed { get; private set; }

    /// <summary>The mouse is over it, and nothing lies between.</summary>
    public bool IsHovered { get; internal set; }

    /// <summary>How large it is under a finger. 1: it shows that in a way of its own.</summary>
    public float Yield = .96f;

    public override bool Contains(Vector2 at) => base.Contains(at) && (!IsRound || Vector2.DistanceSquared(at, Place.Middle) <= Place.Width * Place.Width / 4);

    protected internal override void OnTouch(in Touch touch)
    {
        bool inside = touch.Phase != Phase.Cancel && Contains(touch.At), was = IsPressed;
        IsPressed = touch.Phase is Phase.Down or Phase.Move && inside;
        Touched?.Invoke(touch);
        if (touch.Phase == Phase.Up && inside && IsActive && (was || !IsRound)) Click();
    }

    public void Click()
    {
        if (clicked == null) return;
        var stage = Scene?.App.Stage;                        // its page may be gone afterwards
        clicked();
        if (!IsQuiet) stage?.Click(this);
    }

    /// <summary>A tap on it does something.</summary>
    public bool IsButton => clicked != null;

    /// <summary>What fills the window isn't one thing that could be pressed.</summary>
    bool IsPressable => IsButton && IsActive && Place.Width * Place.Height < Stage.Design.X * Stage.Design.Y / 3;

    public override void DrawAll(Painter painter)
    {
        if (!IsPressed && !IsHovered || !IsPressable)
        {
            base.DrawAll(painter);
            return;
        }
        var before = painter.Lens;
        if (IsPressed) painter.Lens = new(Place.Middle, new(Yield), painter.Book.Piece(look.Pressed) == null ? Held : 1);
        else painter.Lens = new(Place.Middle, new(Raised), Shine: Shine);
        painter.FreeClip(Place);
        base.DrawAll(painter);
        painter.PopClip();
        painter.Lens = before;
    }

    protected override void Draw(Painter painter)
    {
        if (look.Kind != LookKind.None) DrawLook(painter, TotalAlpha);
    }

    protected override void DrawWords(Painter painter)
    {
        if (Text.Length == 0) return;
        float motion = TotalScale / TotalZoom;
        var room = TextRoom(Inner);
        block.Set(Text, Style, room.Size, isLabel: look.IsPlate, isEven: Align == 'c');
        var at = new Box(Place.At + room.At * TotalScale, room.Size * TotalScale);
        block.Draw(painter, painter.Glyphs, at, Align, Top, TotalZoom, motion, TotalAlpha, Color.White);
    }

    /// <summary>The text fits into its room; only known once it was drawn or measured.</summary>
    public bool Measure()
    {
        block.Set(Text, Style, TextRoom(Inner).Size, isLabel: look.IsPlate, isEven: Align == 'c');
        return block.Fits;
    }

    /// <summary>How small its text is printed, in canvas units; only known once it was drawn or measured.</summary>
    public float Print => block.Smallest * TotalZoom;

    /// <summary>Where in the window its text is printed; only known once it was drawn or measured.</summary>
    public Box Printed
    {
        get
        {
            var room = TextRoom(Inner);
            Vector2 size = block.Size * TotalScale, free = room.Size * TotalScale - size;
            return new(Place.X + room.X * TotalScale + free.X * (Align == 'l' ? 0 : Align == 'r' ? 1 : .5f),
                Place.Y + room.Y * TotalScale + (Top ? 0 : free.Y / 2), size.X, size.Y);
        }
    }

    /// <summary>Where a link of its text leads at that point of the window; null: there is none.</summary>
    public string? LinkAt(Vector2 at) => block.LinkAt((at - Place.At) / TotalScale - TextRoom(Inner).At, Align, Top);

    /// <summary>How large it has to be for its text, if it may be as large as this.</summary>
    public Vector2 SizeFor(Vector2 most)
    {
        var room = TextRoom(most).Size;
        block.Set(Text, Style, room);
        return block.Size + most - room;
    }

    Box TextRoom(Vector2 size)
    {
        if (Pad is { } p) return new Box(0, 0, size.X, size.Y).Inside(p.X, p.Y, p.Z, p.W);
        float lift = Down && look.Pressed != "" ? 3 : look.TextLift;
        return new(look.TextSide, -lift, size.X - look.TextSide * 2, size.Y);
    }

    bool Down => IsPressed && IsActive;

    // Buttons have looks of their own for a finger on them and for being disabled.
    Look Shown(Painter painter)
    {
        var other = !Enabled || Busy ? look.Disabled : Down ? look.Pressed : "";
        return other != "" && painter.Book.Piece(other) != null ? Looks.Look.Of(other) : look;
    }

    void DrawLook(Painter painter, float alpha)
    {
        var tint = Tint * alpha;
        switch (look.Kind)
        {
            case LookKind.Fill:
                if (Fill == 0) return;
                Span<Color> shades = stackalloc Color[look.Colors.Length];
                for (int i = 0; i < shades.Length; i++) shades[i] = look.Colors[i].Times(tint);
                var part = Place with { X = Fill < 0 ? Place.Right + Place.Width * Fill : Place.X, Width = Place.Width * Math.Abs(Fill) };
                painter.Fill(part, shades, (Detail.Round ?? 0) * TotalScale);
                return;
            case LookKind.Clock: painter.Clock(Place, Fill, look.Colors[0].Times(tint), Detail.Ring * TotalScale); return;
            case LookKind.Ticks:
                var notch = new Color(28, 15, 44) * (alpha * .6f);
                for (int i = 1; i < Detail.Of; i++)
                    painter.Fill(new(Place.X + Place.Width * i / Detail.Of - 1, Place.Y, 2, i % 5 == 0 ? Place.Height : Place.Height * .6f), notch);
                return;
            case LookKind.Pips:
                for (int i = 0; i < Detail.Of; i++)
                    DrawPiece(painter, Looks.Look.Of(i < Detail.Filled ? "pip_on" : "pip_off"),
                        new(Place.X + i * Place.Height * 1.1f, Place.Y, Place.Height, Place.Height), tint);
                return;
            case LookKind.Hole when look.Numbers is [var x, var y, var radius]:
                var hole = new Box(Place.X + x - radius, Place.Y + y - radius, radius * 2, radius * 2);
                painter.Hole(Place, hole, radius * 2, look.Colors[0].Times(tint), look.Colors[^1].Times(tint), Detail.Ring);
                return;
        }
        DrawPicture(painter, Shown(painter), tint);
    }

    void DrawPiece(Painter painter, Look piece, Box box, Color tint)
    {
        int side = (int)MathF.Round(box.Height * painter.K);
        if (painter.Book.Get(piece, side, side, painter.K, LookDetail.None) is { } pip) painter.Picture(pip, box, tint);
    }

    /// <summary>The picture of a look in its size; it is looked for only when something has changed.</summary>
    internal void Find(Painter painter, Look shown)
    {
        float pixels = painter.K * TotalZoom;
        var size = Inner * pixels;
        int width = (int)MathF.Round(size.X), height = (int)MathF.Round(size.Y);
        bool flat = Fill != 1 || Pie || Turn != 0 || Flip || Mask != null;
        var want = (shown, width, height, painter.Book.Edition, Detail, flat);
        if (want == drawn) return;
        (drawn, piece, picture) = (want, null, null);
        if (width < 1 || height < 1) return;
        if (shown.Kind == LookKind.Piece && !flat && width * height >= 4096 && painter.Book.Piece(shown.Rest) is { Slice: not null } nine) piece = nine;
        picture = piece != null ? painter.Book.Whole(piece, pixels) : painter.Book.Get(shown, width, height, pixels, Detail);
    }

    void DrawPicture(Painter painter, Look shown, Color tint)
    {
        Find(painter, shown);
        if (picture == null) return;
        float pixels = painter.K * TotalZoom;
        if (piece != null)
        {
            painter.Nine(picture, Place, piece.Slice!.Value * TotalScale, pixels / TotalScale, tint);
            return;
        }
        var reach = picture.Reach;
        var place = new Box(Place.X + Place.Width * (Flip ? 1 - reach.Right : reach.X), Place.Y + Place.Height * reach.Y, Place.Width * reach.Width,
            Place.Height * reach.Height);
        if (Mask != null) painter.Cells(picture, place, Mask, TotalScale, tint);
        else if (Turn != 0)
            painter.Picture(picture, Matrix3x2.CreateTranslation(-.5f, -.5f) * Matrix3x2.CreateScale(place.Width * (Flip ? -1 : 1), place.Height)
                * Matrix3x2.CreateTranslation(place.Middle) * Matrix3x2.CreateRotation(Turn * MathF.PI / 180, Place.Middle), tint);
        else if (Pie) painter.Pie(picture, place, 0, Fill, tint);
        else if (Fill != 1) painter.Part(picture, place, Fill, tint);
        else painter.Picture(picture, place, tint, Flip);
    }
}
