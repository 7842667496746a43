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
    int cursor, firstVisibleIndex;

    /// <summary>Letters that the player's input method hasn't turned into characters yet.</summary>
    string composedText = "";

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
        widget.Clicked += HandleClick;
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
        UpdateWidgets();
    }

    public Node Node => widget;
    public int MaxLength { get; }

    /// <summary>Whether a text fits, for fields in which some characters count more than others.</summary>
    public Func<string, bool> Fits { get; init; } = static _ => true;

    public string Text { get; private set; } = "";
    public string SelectedText => isAllSelected ? Text : "";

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

    bool HasFocus => caret.Visible;

    public void Set(string text)
    {
        Text = "";
        cursor = 0;
        // A text that the game sets isn't the player's, except while they are typing.
        isTyped &= HasFocus;
        Insert(text);
        UpdateWidgets();
    }

    /// <summary>
    /// Handles a click. The first one gives the field the focus, and a later one deselects the text. The second half of
    /// a double click does nothing.
    /// </summary>
    void HandleClick()
    {
        if (widget.Scene?.App.Stage is not { } stage) return;
        if (HasFocus)
        {
            isAllSelected = false;
            UpdateWidgets();
            return;
        }
        stage.SetFocus(this);
        stage.IgnoreDoubleClick();
    }

    public void OnTextTyped(string text)
    {
        if (isAllSelected) Set("");
        isAllSelected = false;
        isTyped = true;
        composedText = "";
        Insert(text);
        UpdateWidgets();
        Changed?.Invoke(Text);
    }

    public void SelectAll()
    {
        isAllSelected = Text.Length > 0;
        cursor = Text.Length;
        UpdateWidgets();
    }

    public void OnTextComposed(string text)
    {
        if (composedText == text) return;
        composedText = text;
        UpdateWidgets();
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
        int previousLength = cursor > 1 && char.IsLowSurrogate(Text[cursor - 1]) ? 2 : Math.Min(cursor, 1);
        int nextLength = cursor + 1 < Text.Length && char.IsHighSurrogate(Text[cursor])
            ? 2
            : Math.Min(Text.Length - cursor, 1);
        bool wasAllSelected = isAllSelected;
        isAllSelected = false;
        switch (key)
        {
            case Key.Back or Key.Delete when wasAllSelected: Set(""); Changed?.Invoke(Text); break;
            case Key.Left: cursor -= previousLength; break;
            case Key.Right: cursor += nextLength; break;
            case Key.Home: cursor = 0; break;
            case Key.End: cursor = Text.Length; break;
            case Key.Back when previousLength > 0:
                cursor -= previousLength;
                Text = Text.Remove(cursor, previousLength);
                Changed?.Invoke(Text);
                break;
            case Key.Delete when nextLength > 0: Text = Text.Remove(cursor, nextLength); Changed?.Invoke(Text); break;
            case Key.Enter: ReleaseFocus(); Submitted?.Invoke(Text); return;
            case Key.Escape: ReleaseFocus(); Cancelled?.Invoke(); return;
            default: isAllSelected = wasAllSelected; return;              // keys such as Shift keep the selection
        }
        UpdateWidgets();
    }

    public void FocusChanged(bool hasFocus)
    {
        caret.Visible = hasFocus;
        composedText = "";
        isAllSelected = hasFocus && !isTyped;
        if (hasFocus) cursor = Text.Length;
        else Ended?.Invoke(Text);
        UpdateWidgets();
    }

    void ReleaseFocus() => widget.Scene?.App.Stage.SetFocus(null);

    // Shows the text. If it is too long for the widget, only the part around the caret is visible.
    void UpdateWidgets()
    {
        string shownText = ShownText;
        int caretIndex = ComposedStart + composedText.Length;
        float maxWidth = widget.Size.X - left - right;
        firstVisibleIndex = Math.Min(firstVisibleIndex, caretIndex);
        while (firstVisibleIndex < caretIndex && MeasureWidth(firstVisibleIndex, caretIndex) > maxWidth)
            firstVisibleIndex += char.IsHighSurrogate(shownText[firstVisibleIndex]) ? 2 : 1;
        int end = shownText.Length;
        while (end > caretIndex && MeasureWidth(firstVisibleIndex, end) > maxWidth)
            end -= char.IsLowSurrogate(shownText[end - 1]) ? 2 : 1;
        bool isEmpty = shownText.Length == 0 && !HasFocus;
        (widget.Text, widget.Style) = isEmpty ? (hint, hintStyle)
            : (RichText.Escape(shownText[firstVisibleIndex..end]), style);
        float width = MeasureWidth(firstVisibleIndex, end);
        float start = widget.Align == 'c' ? widget.Size.X / 2 - width / 2 : left;
        float caretPosition = Measure(firstVisibleIndex, caretIndex).CaretPosition;
        caret.Position = new(start + caretPosition, 0);
        // Marks the letters that aren't characters yet, or the whole text if it is selected.
        float markStart = 0, markEnd = width;
        if (composedText != "")
        {
            markStart = Measure(firstVisibleIndex, Math.Max(firstVisibleIndex, ComposedStart)).CaretPosition;
            markEnd = caretPosition;
        }
        selection.Visible = composedText != "" || isAllSelected && Text.Length > 0;
        selection.Position = new(start + markStart, 0);
        selection.Size = new(markEnd - markStart, style.Size * 1.2f);
    }

    // Composed letters replace a selected text, as the characters will.
    int ComposedStart => ReplacesSelection ? 0 : cursor;
    string ShownText => ReplacesSelection ? composedText : Text.Insert(cursor, composedText);
    bool ReplacesSelection => isAllSelected && composedText != "";

    float MeasureWidth(int start, int end) => Measure(start, end).Size.X;

    TextBlock Measure(int start, int end)
    {
        measuredText.Set(RichText.Escape(ShownText[start..end]), style, new(float.MaxValue), shrinks: false);
        return measuredText;
    }
}
