using Velmora.Screen.Nodes;

namespace Velmora.Screen.Window;

/// <summary>
/// The keys of the match and its menus. While something is typed into a field they are all up, so that a name casts no
/// skills.
/// </summary>
public sealed class Keyboard(Stage stage)
{
    readonly HashSet<Key> held = [], pressed = [], released = [];

    public bool IsTyping => stage.Focus is { Node.IsShown: true };
    public bool IsDown(Key key) => !IsTyping && held.Contains(key);

    /// <summary>It went down since the last picture.</summary>
    public bool IsPressed(Key key) => !IsTyping && pressed.Contains(key);
    public bool IsReleased(Key key) => released.Contains(key);

    internal void Down(Key key)
    {
        if (IsTyping) { stage.Focus!.KeyDown(key); return; }
        if (held.Add(key)) pressed.Add(key);
    }

    internal void Up(Key key)
    {
        if (held.Remove(key)) released.Add(key);
    }

    internal void Type(string text)
    {
        if (IsTyping) stage.Focus!.Typed(text);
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
