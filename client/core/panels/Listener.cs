namespace Velmora.Client.Core;

/// <summary>Hears an event of the bus as long as its node lives: <c>Node.Attach(new Listener(EventTypeName.LEVEL_UP, _ => Refresh()))</c>.</summary>
public sealed class Listener(string name, UEventListener.EventListenerDelegate handler) : Component
{
    protected override void OnCreate() => ObjectEventDispatcher.dispatcher.AddEventListener(name, handler);
    protected override void OnDestroy() => ObjectEventDispatcher.dispatcher.RemoveEventListener(name, handler);
}
