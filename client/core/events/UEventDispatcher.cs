namespace Velmora.Client.Core;

/// <summary>The client's event bus.</summary>
public static class ObjectEventDispatcher
{
    static readonly PerGame<UEventDispatcher> current = new(static () => new());
    public static UEventDispatcher dispatcher => current.Value;
}

/// <summary>An event. Its name determines the type of the payload, see <see cref="EventTypeName"/>.</summary>
public sealed class UEvent(string eventType, object? eventParams = null)
{
    public readonly string eventType = eventType;
    public readonly object? eventParams = eventParams;

    /// <summary>The object that has sent the event. The dispatcher sets it.</summary>
    public object? target;
}

/// <summary>The handlers of one event.</summary>
public sealed class UEventListener
{
    public delegate void EventListenerDelegate(UEvent evt);

    // Delegates are immutable: adding or removing a handler during a dispatch doesn't affect that dispatch.
    public event EventListenerDelegate? OnEvent;

    internal void Notify(UEvent evt) => OnEvent?.Invoke(evt);
}

/// <summary>
/// Calls the handlers of an event synchronously, in the order in which they were added. Main thread only. Callers must
/// remove their handlers.
/// </summary>
public sealed class UEventDispatcher
{
    readonly Dictionary<string, UEventListener> eventListenerDict = new(StringComparer.Ordinal);

    public void AddEventListener(string eventType, UEventListener.EventListenerDelegate callback)
    {
        if (!eventListenerDict.TryGetValue(eventType, out var listener))
        {
            listener = new();
            eventListenerDict[eventType] = listener;
        }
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
        listener.Notify(evt);
    }

    /// <summary>Returns whether this event has, or ever had, a handler.</summary>
    [PartnerApi] public bool HasListener(string eventType) => eventListenerDict.ContainsKey(eventType);
}
