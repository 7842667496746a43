namespace Velmora.Client.Core;

/// <summary>
/// Subscribes to an event of the bus for as long as its node exists: <c>Node.Attach(new
/// Listener(EventTypeName.LEVEL_UP, _ => Refresh()))</c>.
/// </summary>
public sealed class Listener(string name, UEventListener.EventListenerDelegate handler) : Component
{
    protected override void OnCreate() => ObjectEventDispatcher.dispatcher.AddEventListener(name, Handle);
    protected override void OnDestroy() => ObjectEventDispatcher.dispatcher.RemoveEventListener(name, Handle);

    // An exception in the handler must not reach the sender of the event.
    void Handle(UEvent evt)
    {
        try { handler(evt); }
        catch (Exception error) when (ErrorReporter.TryReport($"{handler.Method.DeclaringType?.Name}, {name}",
            error)) { }
    }
}
