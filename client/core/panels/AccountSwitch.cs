namespace Velmora.Client.Core;

/// <summary>A switch whose choice the server keeps: it comes along to each device of the player, and follows what he chooses on another.</summary>
/// <param name="picture">shows whether it is on, somewhere in the widget that is tapped</param>
/// <param name="isOn">asked for each picture, of what the player owns</param>
/// <param name="choose">tells the server</param>
public sealed class AccountSwitch(string picture, Func<bool> isOn, Func<bool, Task> choose) : Component
{
    Toggle toggle = null!;

    protected override void OnCreate()
    {
        toggle = new((Widget)Node, Node.Find<Widget>(picture));
        toggle.Changed += on => _ = choose(on);
    }

    protected override void OnUpdate(float time) => toggle.Set(isOn(), silent: true);
}
