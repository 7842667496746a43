using Velmora.Screen.Nodes;

namespace Velmora.Screen.Window;

/// <summary>
/// The keys of the match and its menus. While something is typed into a field they are all up, so that a name casts no
/// skills.
/// </summary>
public sealed class Keyboard(Stage stage)
{
    readonly HashSet<Key> held = [], pressed = [], released = [];

    /// <summary>What the player has copied, here or elsewhere: Ctrl and V type it.</summary>
    public Func<string> Copied { get; set; } = static () => "";

    public bool IsTyping => stage.Focus is { Node.IsShown: true };
    public bool IsDown(Key key) => !IsTyping && held.Contains(key);

    /// <summary>It went down since the last picture.</summary>
    public bool IsPressed(Key key) => !IsTyping && pressed.Contains(key);

    /// <summary>Whoever it was meant for has heard it: for all others it isn't pressed.</summary>
    public void Answer(Key key) => pressed.Remove(key);

    public bool IsReleased(Key key) => released.Contains(key);

    /// <summary>It went down while Ctrl was held, whether or not something is typed.</summary>
    public bool IsCommand(Key key) => HasControl && pressed.Contains(key);

    bool HasControl => held.Any(IsControl);

    /// <summary>On a Mac it is the Command key, as players are used to.</summary>
    static bool IsControl(Key key) => key is Key.LeftControl or Key.RightControl
        || OperatingSystem.IsMacOS() && key is Key.LeftWindows or Key.RightWindows;

    internal void Down(Key key)
    {
        bool isCommand = IsControl(key) || HasControl && key is >= Key.A and <= Key.Z;
        if (IsTyping && !isCommand)
        {
            Tell(field => field.KeyDown(key));
            return;
        }
        if (!held.Add(key)) return;
        pressed.Add(key);
        if (IsTyping && key == Key.V && Copied() is { Length: > 0 } text) Type(text);          // at once: in a slow picture Ctrl may be up before it ends
    }

    internal void Up(Key key)
    {
        if (held.Remove(key)) released.Add(key);
    }

    internal void Type(string text)
    {
        if (IsTyping) Tell(field => field.Typed(text));
    }

    void Tell(Action<IFocus> what)
    {
        var field = stage.Focus!;
        Faults.Spare(field.Node.Where, () => what(field));
    }

    internal void ReleaseAll()
    {
        foreach (var key in held) released.Add(key);
        held.Clear();
    }

    /// <summary>The picture has seen what was pressed.</summary>
    internal void Seen()
    {
        pressed.Clear();
        released.Clear();
    }
}
