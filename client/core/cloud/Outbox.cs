using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// Sends changes in the background. This device stores each change until the server has received it, even if the
/// connection breaks, the scene closes or the client restarts. The server applies each change only once.
/// <code>
/// Outbox.Instance.Post(new Accuse(match, player, reasons, words), "举报没有送达");
/// </code>
/// </summary>
public sealed class Outbox
{
    static readonly TimeSpan retryDelay = TimeSpan.FromSeconds(1);
    static readonly PerGame<Outbox> instance = new(static () => new());

    readonly DeviceStorage<List<QueuedChange>> storage = new("outbox");

    /// <summary>One task per kind of change: changes of a kind arrive in order, and don't delay other kinds.</summary>
    readonly Dictionary<string, Task> deliveries = [];
    readonly Dictionary<Guid, Action> arrivalCallbacks = [];

    public static Outbox Instance => instance.Value;

    /// <summary>Changes that the server doesn't have yet, the oldest first.</summary>
    public IReadOnlyList<QueuedChange> PendingChanges => storage.Value;

    /// <summary>Raised when a change has arrived, or can't arrive any more.</summary>
    public event Action<QueuedChange, Response>? Completed;

    /// <summary>Raised when a change arrives a little later, because the player has sent too many.</summary>
    public event Action? Delayed;

    /// <summary>
    /// Returns the error message for the player. It is empty if the change was already made. It is also empty if the
    /// change is forbidden, because players must not notice that they are muted or blocked.
    /// </summary>
    public static string GetErrorMessage(QueuedChange change, Response response) => response.Code switch
    {
        0 or CloudError.Forbidden or CloudError.AlreadyDone => "",
        CloudError.TooLarge => ErrorTexts.LimitReached,
        _ => change.Failure
    };

    /// <param name="failure">the message for the player if the change can't arrive</param>
    /// <param name="lifetime">how long to keep trying; null for one day</param>
    /// <param name="onArrival">called when the server has the change, unless the client was restarted before</param>
    public QueuedChange Post<T>(IQueuedChange<T> change, string failure, TimeSpan? lifetime = null,
        Action? onArrival = null)
    {
        long now = DateTimeUtil.GetTimestamp();
        long deadline = now + (long)(lifetime ?? QueuedChange.MaxAge).TotalMilliseconds;
        var body = JsonSerializer.SerializeToElement(change, change.GetType(), CloudJson.Options);
        var postedChange = new QueuedChange(UserManager.Instance.ObjectId, change.GetType().Name, Guid.NewGuid(), body,
            Written: now, Until: deadline, failure) { DeviceTime = DateTimeUtil.GetDeviceTimestamp() };
        if (onArrival != null) arrivalCallbacks[postedChange.Number] = onArrival;
        storage.Value.Add(postedChange);
        storage.Save();
        _ = Deliver();
        return postedChange;
    }

    /// <summary>Sends all pending changes, also those from an earlier run. Completes when none is left.</summary>
    public Task Deliver()
    {
        foreach (string name in PendingChanges.Select(static change => change.Name).Distinct())
            if (deliveries.GetValueOrDefault(name) is not { IsCompleted: false }) deliveries[name] = DeliverKind(name);
        return Task.WhenAll(deliveries.Values);
    }

    async Task DeliverKind(string name)
    {
        await Task.Yield();             // lets Post return before any event is raised
        try
        {
            Guid delayedNumber = default;
            while (storage.Value.Find(change => change.Name == name) is { } nextChange)
            {
                var response = await Send(nextChange);
                if (!CloudException.IsTransientCode(response.Code))
                {
                    CompleteChange(nextChange, response);
                    continue;
                }
                if (response.Code == CloudError.RateLimited && delayedNumber != nextChange.Number)
                {
                    delayedNumber = nextChange.Number;
                    Delayed?.Invoke();
                }
                await Task.Delay(retryDelay);
            }
        }
        catch (OperationCanceledException) { }          // the client exits; the changes stay on the device
    }

    static async Task<Response> Send(QueuedChange change)
    {
        if (DateTimeUtil.GetAge(change.Written, change.DeviceTime) > change.Until - change.Written)
            return new(default, CloudError.Gone, "the change is too old to be sent");
        try { return new(await Cloud.Connection.Send(change)); }
        catch (CloudException exception) { return new(default, exception.Code, exception.Message); }
    }

    void CompleteChange(QueuedChange change, Response response)
    {
        int removedCount = storage.Value.RemoveAll(pendingChange => pendingChange.Number == change.Number);
        if (removedCount == 0) return;               // the player has signed out; the device keeps the change
        storage.Save();
        Completed?.Invoke(change, response);
        if (arrivalCallbacks.Remove(change.Number, out var onArrival) && response.Code == 0) onArrival();
    }
}
