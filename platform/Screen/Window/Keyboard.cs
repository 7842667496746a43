using Velmora.Screen.Nodes;

namespace Velmora.Screen.Window;

/// <summary>
/// The state of the keys. While the player types into a field, all keys count as released. Otherwise typing a name
/// would cast skills.
/// </summary>
public sealed class Keyboard(Stage stage)
{
    readonly HashSet<Key> keysDown = [], pressedKeys = [], releasedKeys = [];

    /// <summary>
    /// Keys that went down in a text field and are still held. The system repeats them, which doesn't count as a press
    /// once the field has lost the focus. Otherwise, an Enter that is held too long would confirm the next question.
    /// </summary>
    readonly HashSet<Key> typedKeys = [];

    /// <summary>Returns the text in the clipboard, which Ctrl+V pastes.</summary>
    public Func<string> ReadClipboard { get; set; } = static () => "";

    /// <summary>Copies a text to the clipboard.</summary>
    public Action<string> WriteClipboard { get; set; } = static _ => { };

    public bool IsTyping => stage.Focus is { Node.IsShown: true };
    public bool IsDown(Key key) => !IsTyping && keysDown.Contains(key);

    /// <summary>Whether the key went down since the last rendered frame.</summary>
    public bool IsPressed(Key key) => !IsTyping && pressedKeys.Contains(key);

    /// <summary>Marks the key press as handled, so that nothing else reacts to it.</summary>
    public void MarkHandled(Key key) => pressedKeys.Remove(key);

    public bool IsReleased(Key key) => releasedKeys.Contains(key);

    /// <summary>Whether the key went down while Ctrl was held, even in a text field.</summary>
    public bool IsCommand(Key key) => IsControlDown && pressedKeys.Contains(key);

    /// <summary>
    /// Whether Ctrl is held without Alt. Windows reports AltGr, which types letters, as Ctrl and Alt.
    /// </summary>
    bool IsControlDown => keysDown.Any(IsControl) && !keysDown.Any(IsAlt);

    /// <summary>On a Mac, the Command key counts, too.</summary>
    static bool IsControl(Key key) => key is Key.LeftControl or Key.RightControl
        || OperatingSystem.IsMacOS() && key is Key.LeftWindows or Key.RightWindows;

    static bool IsAlt(Key key) => key is Key.LeftAlt or Key.RightAlt;

    internal void PressKey(Key key)
    {
        bool isCommand = IsControl(key) || IsAlt(key) || IsControlDown && key is >= Key.A and <= Key.Z;
        if (IsTyping && !isCommand)
        {
            bool isRepeated = !typedKeys.Add(key);
            if (key != Key.Enter || !isRepeated) SendToField(field => field.KeyDown(key));
            return;
        }
        if (!keysDown.Add(key) || typedKeys.Contains(key)) return;
        pressedKeys.Add(key);
        // At once, because the player may release Ctrl before a slow frame ends.
        if (IsTyping) Edit(key);
    }

    /// <summary>Selects, copies, cuts or pastes the text of the field that has the focus.</summary>
    void Edit(Key command)
    {
        switch (command)
        {
            case Key.A: SendToField(static field => field.SelectAll()); break;
            case Key.C or Key.X when stage.Focus!.SelectedText is { Length: > 0 } text:
                WriteClipboard(text);
                if (command == Key.X) SendToField(static field => field.KeyDown(Key.Delete));
                break;
            case Key.V when JoinLines(ReadClipboard()) is { Length: > 0 } text: TypeText(text); break;
        }
    }

    static string JoinLines(string text) =>
        string.Join(' ', text.Split(['\r', '\n', '\t'], StringSplitOptions.RemoveEmptyEntries));

    internal void ReleaseKey(Key key)
    {
        typedKeys.Remove(key);
        if (keysDown.Remove(key)) releasedKeys.Add(key);
    }

    internal void TypeText(string text)
    {
        if (IsTyping) SendToField(field => field.OnTextTyped(text));
    }

    void SendToField(Action<IFocus> action)
    {
        var field = stage.Focus!;
        ErrorReporter.RunGuarded(field.Node.Description, () => action(field));
    }

    internal void ReleaseAll()
    {
        foreach (var key in keysDown) releasedKeys.Add(key);
        keysDown.Clear();
        typedKeys.Clear();
    }

    /// <summary>Forgets the key presses of this rendered frame.</summary>
    internal void ClearPresses()
    {
        pressedKeys.Clear();
        releasedKeys.Clear();
    }
}
