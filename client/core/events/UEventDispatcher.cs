namespace Velmora.Client.Core;

/// <summary>The one bus by which parts of the client tell each other things.</summary>
public static class ObjectEventDispatcher
{
    static readonly PerGame<UEventDispatcher> own = new(static () => new());
    public static UEventDispatcher dispatcher => own.Value;
}

/// <summary>Something that happened. The payload's kind is fixed for each name, see <see cref="EventTypeName"/>.</summary>
public sealed class UEvent(string eventType, object? eventParams = null)
{
    public readonly string eventType = eventType;
    public readonly object? eventParams = eventParams;

    /// <summary>Who sent it; known once it is delivered.</summary>
    public object? target;
}

public sealed class UEventListener
{
    public delegate void EventListenerDelegate(UEvent evt);

    // A delegate's list never changes, it is replaced: a running dispatch calls exactly those that it found.
    public event EventListenerDelegate? OnEvent;

    internal void Call(UEvent evt) => OnEvent?.Invoke(evt);
}

/// <summary>
/// Calls the handlers of a name in the order in which they were added, at once. Main thread only. Whoever adds a handler
/// removes it when it ends.
/// </summary>
public sealed class UEventDispatcher
{
    readonly Dictionary<string, UEventListener> eventListenerDict = new(StringComparer.Ordinal);

    public void AddEventListener(string eventType, UEventListener.EventListenerDelegate callback)
    {
        if (!eventListenerDict.TryGetValue(eventType, out var listener)) eventListenerDict[eventType] = listener = new();
        listener.OnEvent += callback;
    }

    public void RemoveEventListener(string eventType, UEventListener.EventListenerDelegate callback)
    {
        if (eventListenerDict.TryGetValue(eventType, out var listener)) listener.OnEvent -= callback;
    }

    public void DispatchEvent(UEvent evt, object sender)
    {
        if (!eventListenerDict.TryGetValue(evt.eventType, out var listener)) return;
        evt.target = sender;
        listener.Call(evt);
    }

    /// <summary>Somebody has listened to this name, now or before.</summary>
    [ForPartners] public bool HasListener(string eventType) => eventListenerDict.ContainsKey(eventType);
}
