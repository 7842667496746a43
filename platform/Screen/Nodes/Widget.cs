using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;
using Velmora.Screen.Pictures;
using Velmora.Screen.Text;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A node that shows a picture, a text or both, and can be tapped. All widgets in the tables are of this type: code
/// finds one by its ID and sets what changes.
/// <code>
/// var level = hud.Find&lt;Widget&gt;("Level");
/// level.Text = "7";
/// hud.Find&lt;Widget&gt;("shopBtn").Clicked += OpenShop;
/// </code>
/// </summary>
public class Widget : Node
{
    /// <summary>Brightness under a finger; scale and added brightness under the mouse.</summary>
    const float Held = .88f, Raised = 1.03f, Shine = .1f;

    readonly TextBlock block = new();
    Look look = Looks.Look.None;
    Picture? picture;
    Part? piece;
    (Look Look, int Width, int Height, int Edition, LookDetail Detail, bool Flat) drawn;

    /// <summary>What the widget shows, see <see cref="Looks.Look"/>.</summary>
    public string Look
    {
        get => look.Text;
        set { if (look.Text != value) look = Looks.Look.Of(value); }
    }

    public LookDetail Detail = LookDetail.None;

    /// <summary>The colour by which the picture is multiplied.</summary>
    public Color Tint = Color.White;

    /// <summary>
    /// The visible share of the picture: from the left, or from the right if negative. With <see cref="Pie"/>, clockwise from the top. For
    /// a clock's face, the share that is left.
    /// </summary>
    public float Fill = 1;
    public bool Pie;
    public bool Flip;

    /// <summary>The cells of the picture to show; null: all.</summary>
    public CellMask? Mask;

    /// <summary>Rotation of the picture in degrees, clockwise.</summary>
    public float Turn;

    public string Text = "";
    public TextStyle Style = new(28, Colours.Parse("#2C1838"));

    /// <summary>l, c or r for left, centre and right.</summary>
    public char Align = 'l';

    /// <summary>Whether the text begins at the upper edge instead of the middle.</summary>
    public bool Top;

    /// <summary>Room around the text: left, top, right, bottom. Null: the look's own.</summary>
    public Vector4? Pad;

    /// <summary>Whether touches count only inside the widget's circle.</summary>
    public bool IsRound;

    Action? clicked;

    /// <summary>Raised when a finger that went down on the widget lifts over it. Adding a handler makes the widget take touches.</summary>
    public event Action? Clicked
    {
        add => (clicked, Solid) = (clicked + value, true);
        remove => clicked -= value;
    }

    /// <summary>Raised for every action of a finger that went down on the widget, even if the widget is disabled.</summary>
    public event Action<Touch>? Touched;

    /// <summary>Whether the widget makes no click sound, because its action has a sound of its own.</summary>
    public bool IsQuiet;

    /// <summary>Whether a finger is on the widget.</summary>
    public bool IsPressed { get; private set; }

    /// <summary>Whether the mouse is over the widget, with nothing in between.</summary>
    public bool IsHovered { get; internal set; }

    /// <summary>Scale under a finger. 1 is for widgets that react in a way of their own.</summary>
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
        var stage = Scene?.App.Stage;                        // the page may be gone afterwards
        clicked();
        if (!IsQuiet) stage?.Click(this);
    }

    /// <summary>Whether a tap on the widget does something.</summary>
    public bool IsButton => clicked != null;

    /// <summary>
    /// Whether the widget shows that it is hovered or pressed. One that fills the window doesn't, because it isn't a single object.
    /// </summary>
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

    /// <summary>Lays out the text and returns whether it fits.</summary>
    public bool Measure()
    {
        block.Set(Text, Style, TextRoom(Inner).Size, isLabel: look.IsPlate, isEven: Align == 'c');
        return block.Fits;
    }

    /// <summary>The smallest font size in the text, in canvas units. Only valid after the text has been drawn or measured.</summary>
    public float Print => block.Smallest * TotalZoom;

    /// <summary>The area of the text in the window. Only valid after the text has been drawn or measured.</summary>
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

    /// <summary>Returns the target of the link at a point of the window, or null.</summary>
    public string? LinkAt(Vector2 at) => block.LinkAt((at - Place.At) / TotalScale - TextRoom(Inner).At, Align, Top);

    /// <summary>Returns the size that the widget needs for its text, up to the given one.</summary>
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

    // Buttons have looks of their own for being pressed or disabled.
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

    /// <summary>Finds the picture of a look in the right size, if anything has changed.</summary>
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
