namespace Velmora.Client.Core;

/// <summary>
/// Shows a text that explains a widget while the player presses the widget. After a short tap, the text stays until the
/// player taps anywhere.
/// </summary>
public sealed class Tooltip(Node text) : Component
{
    bool isPinned;

    /// <summary>Whether the text was pinned when the current press began. A tap then hides it.</summary>
    bool wasPinned;

    protected override void OnCreate()
    {
        App.Stage.Pressed += Unpin;
        Node.Attach(new InputHandler()).onClick += () => isPinned = !wasPinned;
    }

    protected override void OnHide() => isPinned = text.Visible = false;
    protected override void OnDestroy() => App.Stage.Pressed -= Unpin;
    protected override void OnUpdate(float time) => text.Visible = isPinned || ((Widget)Node).IsPressed;

    void Unpin(Node? _) => (wasPinned, isPinned) = (isPinned, false);
}
