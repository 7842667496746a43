namespace Velmora.Client.Core;

/// <summary>
/// Explains a widget while the player presses it. After a tap the text stays until the next tap anywhere.
/// </summary>
public sealed class Tooltip(Node text) : Component
{
    bool isKept, wasKept;

    protected override void OnCreate()
    {
        App.Stage.Pressed += Leave;
        Node.Attach(new InputHandler()).onClick += () => isKept = !wasKept;
    }

    protected override void OnHide() => isKept = text.Visible = false;
    protected override void OnDestroy() => App.Stage.Pressed -= Leave;
    protected override void OnUpdate(float time) => text.Visible = isKept || ((Widget)Node).IsPressed;

    void Leave(Node? _) => (wasKept, isKept) = (isKept, false);
}
