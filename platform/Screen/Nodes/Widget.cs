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
    const float PressedBrightness = .88f, HoverScale = 1.03f, HoverShine = .1f;

    readonly TextBlock textBlock = new();
    Look look = Looks.Look.None;
    Picture? picture;
    ArtworkPart? piece;
    (Look Look, int Width, int Height, int Version, LookDetail Detail, bool IsSinglePicture) pictureKey;

    /// <summary>The drawing that the widget shows, see <see cref="Looks.Look"/>.</summary>
    public string Look
    {
        get => look.Text;
        set { if (look.Text != value) look = Looks.Look.Of(value); }
    }

    public LookDetail Detail = LookDetail.None;

    /// <summary>The colour by which the picture is multiplied.</summary>
    public Color Tint = Color.White;

    /// <summary>
    /// The visible share of the picture: from the left, or from the right if negative. With
    /// <see cref="DrawsSector"/>, clockwise from the top. For a clock's face, the share that remains.
    /// </summary>
    public float Fill = 1;
    public bool DrawsSector;
    public bool Flip;

    /// <summary>The cells of the picture to show; null means all.</summary>
    public CellMask? Mask;

    /// <summary>Rotation of the picture in degrees, clockwise.</summary>
    public float Rotation;

    public string Text = "";
    public TextStyle Style = new(28, Colours.Parse("#2C1838"));

    /// <summary>The style of the text while the button is disabled; null if it doesn't change.</summary>
    public TextStyle? DisabledStyle;

    /// <summary>l, c or r for left, centre and right.</summary>
    public char Align = 'l';

    /// <summary>Whether the text begins at the upper edge instead of the middle.</summary>
    public bool IsTextAtTop;

    /// <summary>Room around the text: left, top, right, bottom. If null, it depends on the look.</summary>
    public Vector4? Padding;

    /// <summary>Whether the widget only takes touches inside a circle, but not in its corners.</summary>
    public bool IsRound;

    Action? clicked;

    /// <summary>
    /// Raised when a finger that went down on the widget lifts over it. Adding a handler makes the widget take touches.
    /// </summary>
    public event Action? Clicked
    {
        add
        {
            clicked += value;
            TakesTouches = true;
        }
        remove => clicked -= value;
    }

    /// <summary>
    /// Raised for every action of a finger that went down on the widget, even if the widget is disabled.
    /// </summary>
    public event Action<Touch>? Touched;

    /// <summary>Whether the widget makes no click sound, because its action has a sound of its own.</summary>
    public bool IsQuiet;

    /// <summary>Whether a finger is on the widget.</summary>
    public bool IsPressed { get; private set; }

    /// <summary>Whether the mouse is over the widget, with nothing in between.</summary>
    public bool IsHovered { get; internal set; }

    /// <summary>Scale under a finger. Set it to 1 if the widget shows touches in another way.</summary>
    public float PressedScale = .96f;

    public override bool Contains(Vector2 point) =>
        base.Contains(point)
        && (!IsRound || Vector2.DistanceSquared(point, Bounds.Middle) <= Bounds.Width * Bounds.Width / 4);

    protected internal override void OnTouch(in Touch touch)
    {
        bool inside = touch.Phase != TouchPhase.Cancel && Contains(touch.Position), wasPressed = IsPressed;
        IsPressed = touch.Phase is TouchPhase.Down or TouchPhase.Move && inside;
        Touched?.Invoke(touch);
        // Without a last movement, IsPressed can be out of date. Only round widgets rely on it.
        if (touch.Phase == TouchPhase.Up && inside && IsActive && (wasPressed || !IsRound)) Click();
    }

    public void Click()
    {
        if (clicked == null) return;
        var stage = Scene?.App.Stage;                        // the handler may remove the widget from its scene
        clicked();
        if (!IsQuiet) stage?.RaiseClicked(this);
    }

    /// <summary>Whether a tap on the widget does something.</summary>
    public bool IsButton => clicked != null;

    /// <summary>
    /// Whether the widget shows that it is hovered or pressed. A widget that covers more
    /// than a third of the window doesn't, because it isn't a single object.
    /// </summary>
    bool IsPressable => IsButton && IsActive
        && Bounds.Width * Bounds.Height < Stage.DesignSize.X * Stage.DesignSize.Y / 3;

    public override void DrawAll(Painter painter)
    {
        if (!IsPressed && !IsHovered || !IsPressable)
        {
            base.DrawAll(painter);
            return;
        }
        var previousEffect = painter.Effect;
        if (IsPressed)
        {
            float brightness = painter.LookCache.FindPart(look.PressedLook) == null ? PressedBrightness : 1;
            painter.Effect = new(Bounds.Middle, new(PressedScale), brightness);
        }
        else painter.Effect = new(Bounds.Middle, new(HoverScale), Shine: HoverShine);
        painter.PushLooseClip(Bounds);
        base.DrawAll(painter);
        painter.PopClip();
        painter.Effect = previousEffect;
    }

    protected override void Draw(Painter painter)
    {
        if (look.Kind != LookKind.None) DrawLook(painter, TotalAlpha);
    }

    protected override void DrawText(Painter painter)
    {
        if (Text.Length == 0) return;
        float animatedScale = TotalScale / TotalZoom;
        var textArea = GetTextArea(LocalSize);
        var style = IsShownDisabled ? DisabledStyle ?? Style : Style;
        textBlock.Set(Text, style, textArea.Size, isLabel: look.HasLabel, isBalanced: Align == 'c');
        var bounds = new Box(Bounds.Position + textArea.Position * TotalScale, textArea.Size * TotalScale);
        textBlock.Draw(painter, painter.Glyphs, bounds, Align, IsTextAtTop, TotalZoom, animatedScale, TotalAlpha,
            Color.White);
    }

    /// <summary>Lays out the text and returns whether it fits.</summary>
    public bool FitsText()
    {
        textBlock.Set(Text, Style, GetTextArea(LocalSize).Size, isLabel: look.HasLabel, isBalanced: Align == 'c');
        return textBlock.Fits;
    }

    /// <summary>
    /// The smallest font size in the text, in canvas units. Only valid after the text has been drawn or measured.
    /// </summary>
    internal float MinFontSize => textBlock.MinFontSize * TotalZoom;

    /// <summary>The area of the text in the window. Only valid after the text has been drawn or measured.</summary>
    public Box TextBounds
    {
        get
        {
            var room = GetTextArea(LocalSize);
            Vector2 size = textBlock.Size * TotalScale, free = room.Size * TotalScale - size;
            float x = Align switch { 'l' => 0, 'r' => free.X, _ => free.X / 2 };
            float y = IsTextAtTop ? 0 : free.Y / 2;
            return new(Bounds.X + room.X * TotalScale + x, Bounds.Y + room.Y * TotalScale + y, size.X, size.Y);
        }
    }

    /// <summary>Returns the target of the link at a point of the window, or null.</summary>
    public string? FindLink(Vector2 point) =>
        textBlock.FindLink((point - Bounds.Position) / TotalScale - GetTextArea(LocalSize).Position, Align,
            IsTextAtTop);

    /// <summary>Returns the size that the widget needs for its text, up to the given one.</summary>
    public Vector2 GetSizeForText(Vector2 maxSize)
    {
        var textArea = GetTextArea(maxSize).Size;
        textBlock.Set(Text, Style, textArea);
        return textBlock.Size + maxSize - textArea;
    }

    Box GetTextArea(Vector2 size)
    {
        if (Padding is { } p) return new Box(0, 0, size.X, size.Y).Shrink(p.X, p.Y, p.Z, p.W);
        float lift = IsHeldDown && look.PressedLook != "" ? Looks.Look.PressedTextLift : look.TextLift;
        return new(look.TextMargin, -lift, size.X - look.TextMargin * 2, size.Y);
    }

    bool IsHeldDown => IsPressed && IsActive;
    bool IsShownDisabled => !Enabled || Busy;

    // Returns the look for the current state. Buttons can have separate looks for being pressed or disabled.
    Look GetShownLook(Painter painter)
    {
        string stateLook = "";
        if (IsShownDisabled) stateLook = look.DisabledLook;
        else if (IsHeldDown) stateLook = look.PressedLook;
        return stateLook != "" && painter.LookCache.FindPart(stateLook) != null ? Looks.Look.Of(stateLook) : look;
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
                float left = Fill < 0 ? Bounds.Right + Bounds.Width * Fill : Bounds.X;
                var part = Bounds with { X = left, Width = Bounds.Width * Math.Abs(Fill) };
                painter.Fill(part, shades, (Detail.Round ?? 0) * TotalScale);
                return;
            case LookKind.Clock:
                painter.DrawClock(Bounds, Fill, look.Colors[0].Times(tint), Detail.Ring * TotalScale);
                return;
            case LookKind.Ticks:
                var notch = new Color(28, 15, 44) * (alpha * .6f);
                float width = Math.Max(1, MathF.Round(2 * painter.PixelsPerUnit)) / painter.PixelsPerUnit;
                for (int i = 1; i < Detail.Of; i++)
                {
                    float height = i % 5 == 0 ? Bounds.Height : Bounds.Height * .6f;
                    float middle = Bounds.X + Bounds.Width * i / Detail.Of;
                    painter.Fill(new(middle - width / 2, Bounds.Y, width, height), notch);
                }
                return;
            case LookKind.Pips:
                for (int i = 0; i < Detail.Of; i++)
                    DrawPiece(painter, Looks.Look.Of(i < Detail.Filled ? "pip_on" : "pip_off"),
                        new(Bounds.X + i * Bounds.Height * 1.1f, Bounds.Y, Bounds.Height, Bounds.Height), tint);
                return;
            case LookKind.Hole when look.Numbers is [var x, var y, var radius]:
                var hole = new Box(Bounds.X + x - radius, Bounds.Y + y - radius, radius * 2, radius * 2);
                painter.DrawAroundHole(Bounds, hole, radius * 2,
                    look.Colors[0].Times(tint), look.Colors[^1].Times(tint), Detail.Ring);
                return;
        }
        DrawPicture(painter, GetShownLook(painter), tint);
    }

    void DrawPiece(Painter painter, Look piece, Box box, Color tint)
    {
        int side = (int)MathF.Round(box.Height * painter.PixelsPerUnit);
        if (painter.LookCache.Get(piece, side, side, painter.PixelsPerUnit, LookDetail.None) is { } pip)
            painter.DrawPicture(pip, box, tint);
    }

    /// <summary>If the look or the size has changed, finds the picture of the look in the new size.</summary>
    internal void UpdatePicture(Painter painter, Look shownLook)
    {
        float pixels = painter.PixelsPerUnit * TotalZoom;
        var size = LocalSize * pixels;
        int width = (int)MathF.Round(size.X), height = (int)MathF.Round(size.Y);
        bool isSinglePicture = Fill != 1 || DrawsSector || Rotation != 0 || Flip || Mask != null;
        var key = (shownLook, width, height, painter.LookCache.Version, Detail, isSinglePicture);
        if (key == pictureKey) return;
        pictureKey = key;
        piece = null;
        picture = null;
        if (width < 1 || height < 1) return;
        // Small pieces are cheaper as one picture than as nine quads.
        if (shownLook.Kind == LookKind.Piece && !isSinglePicture && width * height >= 4096
            && painter.LookCache.FindPart(shownLook.Value) is { Slice: not null } ninePatch)
            piece = ninePatch;
        picture = piece != null
            ? painter.LookCache.GetUnscaled(piece, pixels)
            : painter.LookCache.Get(shownLook, width, height, pixels, Detail);
    }

    void DrawPicture(Painter painter, Look shownLook, Color tint)
    {
        UpdatePicture(painter, shownLook);
        if (picture == null) return;
        float pixels = painter.PixelsPerUnit * TotalZoom;
        if (piece != null)
        {
            painter.DrawNinePatch(picture, Bounds, piece.Slice!.Value * TotalScale, pixels / TotalScale, tint);
            return;
        }
        var drawnArea = picture.DrawnArea;
        float left = Flip ? 1 - drawnArea.Right : drawnArea.X;
        var area = new Box(Bounds.X + Bounds.Width * left, Bounds.Y + Bounds.Height * drawnArea.Y,
            Bounds.Width * drawnArea.Width, Bounds.Height * drawnArea.Height);
        if (Mask != null) painter.DrawCells(picture, area, Mask, TotalScale, tint);
        else if (Rotation != 0)
        {
            var transform = Matrix3x2.CreateTranslation(-.5f, -.5f)
                * Matrix3x2.CreateScale(area.Width * (Flip ? -1 : 1), area.Height)
                * Matrix3x2.CreateTranslation(area.Middle)
                * Matrix3x2.CreateRotation(Rotation * MathF.PI / 180, Bounds.Middle);
            painter.DrawPicture(picture, transform, tint);
        }
        else if (DrawsSector) painter.DrawSector(picture, area, 0, Fill, tint);
        else if (Fill != 1) painter.DrawPartial(picture, area, Fill, tint);
        else painter.DrawPicture(picture, area, tint, Flip);
    }
}
