using System.Text;
using Velmora.Screen.Drawing;
using Velmora.Screen.Text;

namespace Velmora.Screen.Nodes;

/// <summary>
/// Turns a widget into a text field. While the field is empty, it shows the widget's text from the table as a hint. The
/// maximum length is in UTF-16 units. Characters with two units are never split.
/// </summary>
public sealed class TextField : IFocus
{
    static readonly Color textColour = Colours.Parse("#2C1838");

    readonly Widget widget, caret, selection;
    readonly TextBlock measuredText = new();
    readonly TextStyle style, hintStyle;
    readonly string hint;
    readonly float left, right;
    int cursor, first;

    bool isAllSelected;     // the next character that the player types replaces the whole text
    bool isTyped;           // the text comes from the player

    public TextField(Widget widget, int max = 200)
    {
        this.widget = widget;
        MaxLength = max;
        hint = widget.Text;
        hintStyle = widget.Style;
        style = hintStyle with { Colour = widget.Look == "field" ? textColour : hintStyle.Colour };
        (left, right) = widget.Padding is { } p ? (p.X, p.Z) : (26, 26);
        widget.Clicked += () => widget.Scene?.App.Stage.SetFocus(this);
        selection = widget.Add(new Widget
        {
            Look = "fill/#F29A1F",
            Alpha = .35f,
            Anchor = new(0, .5f),
            Pivot = new(0, .5f),
            Visible = false
        });
        caret = widget.Add(new Widget
        {
            Look = "fill/#F29A1F",
            Anchor = new(0, .5f),
            Pivot = new(.5f),
            Size = new(3, style.Size * 1.1f),
            Visible = false
        });
        Show();
    }

    public Node Node => widget;
    public int MaxLength { get; }

    /// <summary>Whether a text fits, for fields in which some characters count more than others.</summary>
    public Func<string, bool> Fits { get; init; } = static _ => true;

    public string Text { get; private set; } = "";
    public event Action<string>? Changed;

    /// <summary>Raised when the field loses the focus, also by Enter. Its text is final.</summary>
    public event Action<string>? Ended;

    /// <summary>
    /// Raised when Enter is pressed. The field has just lost the focus. A handler can give the focus back, so that the
    /// player can type another line.
    /// </summary>
    public event Action<string>? Submitted;

    /// <summary>Raised when the player presses Esc, which ends typing.</summary>
    public event Action? Cancelled;

    public void Set(string text)
    {
        Text = "";
        cursor = 0;
        isTyped &= caret.Visible;
        Insert(text);
        Show();
    }

    public void OnTextTyped(string text)
    {
        if (isAllSelected) Set("");
        isAllSelected = false;
        isTyped = true;
        Insert(text);
        Show();
        Changed?.Invoke(Text);
    }

    void Insert(string text)
    {
        foreach (var rune in text.EnumerateRunes())
        {
            if (Rune.IsControl(rune) || Text.Length + rune.Utf16SequenceLength > MaxLength) continue;
            string newText = Text.Insert(cursor, rune.ToString());
            if (!Fits(newText)) continue;
            Text = newText;
            cursor += rune.Utf16SequenceLength;
        }
    }

    public void KeyDown(Key key)
    {
        int before = cursor > 1 && char.IsLowSurrogate(Text[cursor - 1]) ? 2 : Math.Min(cursor, 1);
        int after = cursor + 1 < Text.Length && char.IsHighSurrogate(Text[cursor])
            ? 2
            : Math.Min(Text.Length - cursor, 1);
        bool wasChosen = isAllSelected;
        isAllSelected = false;
        switch (key)
        {
            case Key.Back or Key.Delete when wasChosen: Set(""); Changed?.Invoke(Text); break;
            case Key.Left: cursor -= before; break;
            case Key.Right: cursor += after; break;
            case Key.Home: cursor = 0; break;
            case Key.End: cursor = Text.Length; break;
            case Key.Back when before > 0:
                cursor -= before;
                Text = Text.Remove(cursor, before);
                Changed?.Invoke(Text);
                break;
            case Key.Delete when after > 0: Text = Text.Remove(cursor, after); Changed?.Invoke(Text); break;
            case Key.Enter: Leave(); Submitted?.Invoke(Text); return;
            case Key.Escape: Leave(); Cancelled?.Invoke(); return;
            default: isAllSelected = wasChosen; return;              // keys such as Shift keep the selection
        }
        Show();
    }

    public void FocusChanged(bool hasFocus)
    {
        caret.Visible = hasFocus;
        isAllSelected = hasFocus && !isTyped;
        if (hasFocus) cursor = Text.Length;
        else Ended?.Invoke(Text);
        Show();
    }

    void Leave() => widget.Scene?.App.Stage.SetFocus(null);

    // Shows the text. If it is too long for the widget, only the part around the caret is visible.
    void Show()
    {
        float maxWidth = widget.Size.X - left - right;
        first = Math.Min(first, cursor);
        while (first < cursor && Width(first, cursor) > maxWidth) first += char.IsHighSurrogate(Text[first]) ? 2 : 1;
        int end = Text.Length;
        while (end > cursor && Width(first, end) > maxWidth) end -= char.IsLowSurrogate(Text[end - 1]) ? 2 : 1;
        bool empty = Text.Length == 0 && !caret.Visible;
        (widget.Text, widget.Style) = empty ? (hint, hintStyle) : (RichText.Escape(Text[first..end]), style);
        selection.Visible = isAllSelected && Text.Length > 0;
        float width = Width(first, end);
        float start = widget.Align == 'c' ? widget.Size.X / 2 - width / 2 : left;
        selection.Position = new(start, 0);
        selection.Size = new(width, style.Size * 1.2f);
        caret.Position = new(start + Measure(first, cursor).End, 0);
    }

    float Width(int start, int end) => Measure(start, end).Size.X;

    TextBlock Measure(int start, int end)
    {
        measuredText.Set(RichText.Escape(Text[start..end]), style, new(float.MaxValue), shrinks: false);
        return measuredText;
    }
}
