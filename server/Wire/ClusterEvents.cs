using System.Text.Json;

namespace Velmora.Server;

/// <summary>The content of a message between the servers of a cluster.</summary>
interface IClusterEvent;

/// <summary>
/// Messages between the servers of a cluster about changes that have been stored. Each server also handles the messages
/// that it sends, even if it is the only server.
/// </summary>
sealed class ClusterEvents
{
    readonly Dictionary<string, Action<JsonElement>> listeners = [];

    /// <summary>Sends a message to the other servers; null if there are none.</summary>
    public Func<string, Task>? Broadcast { private get; set; }

    /// <summary>Raised when this server may have missed messages.</summary>
    public event Action? Missed;

    public void ReportMissed() => Missed?.Invoke();

    public void Subscribe<T>(Action<T> listener) where T : IClusterEvent
    {
        string name = typeof(T).Name;
        listeners[name] = listeners.GetValueOrDefault(name) + (body => listener(CloudJson.Read<T>(body)));
    }

    public void HandleMessage(string text)
    {
        var notification = JsonSerializer.Deserialize<Notification>(text, CloudJson.Options)!;
        if (listeners.TryGetValue(notification.Name, out var listener)) listener(notification.Body);
    }

    /// <summary>
    /// Sends a message when the transaction has been committed. If the transaction fails, sends nothing.
    /// </summary>
    public void Publish<T>(Transaction transaction, T message) where T : IClusterEvent
    {
        string text = Serialize(message);
        transaction.AfterCommit(() =>
        {
            _ = Broadcast?.Invoke(text);
            HandleMessage(text);
        });
    }

    /// <summary>Sends a message to the other servers at once, without waiting for a commit.</summary>
    public void SendToOthers<T>(T message) where T : IClusterEvent
    {
        if (Broadcast is { } broadcast) _ = broadcast(Serialize(message));
    }

    static string Serialize<T>(T message) =>
        JsonSerializer.Serialize(new Notification(typeof(T).Name, CloudJson.Write(message)), CloudJson.Options);
}
