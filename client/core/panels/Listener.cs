namespace Velmora.Client.Core;

/// <summary>Hears an event of the bus as long as its node lives: <c>Node.Attach(new Listener(EventTypeName.LEVEL_UP, _ => Refresh()))</c>.</summary>
public sealed class Listener(string name, UEventListener.EventListenerDelegate handler) : Component
{
    protected override void OnCreate() => ObjectEventDispatcher.dispatcher.AddEventListener(name, Hear);
    protected override void OnDestroy() => ObjectEventDispatcher.dispatcher.RemoveEventListener(name, Hear);

    // A fault in here is not the sender's.
    void Hear(UEvent happened)
    {
        try { handler(happened); }
        catch (Exception fault) when (Faults.Bear($"{handler.Method.DeclaringType?.Name}, {name}", fault)) { }
    }
}
