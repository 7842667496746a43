namespace Velmora.Client.Core;

/// <summary>
/// A switch whose state is stored on the server, and therefore the same on all of the player's devices.
/// </summary>
/// <param name="stateWidgetId">ID of the child widget that shows whether the switch is on</param>
/// <param name="isOn">returns the current state; called for each rendered frame</param>
/// <param name="choose">sends the new state to the server</param>
public sealed class AccountSwitch(string stateWidgetId, Func<bool> isOn, Func<bool, Task> choose) : Component
{
    Toggle toggle = null!;

    protected override void OnCreate()
    {
        toggle = new((Widget)Node, Node.Find<Widget>(stateWidgetId));
        toggle.Changed += on => _ = choose(on);
    }

    protected override void OnUpdate(float time) => toggle.Set(isOn(), silent: true);
}
