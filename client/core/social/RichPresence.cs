namespace Velmora.Client.Core;

/// <summary>
/// The status that friends see: whether the player is online, their activity and their invitations. The server notifies
/// friends of each change at once. The client waits half a second between two changes, so that friends receive both.
/// </summary>
public partial class TapFriendsAPI
{
    const string LatestChangeKey = "opType";

    static readonly TimeSpan sendInterval = TimeSpan.FromSeconds(0.5);

    /// <summary>Changes that haven't been sent yet, oldest first.</summary>
    OrderedDictionary<string, string> pendingChanges = [];
    Task sendTask = Task.CompletedTask;

    readonly SemaphoreSlim sendLock = new(1);

    /// <summary>
    /// The values that the server should have; null for deleted keys. They are sent again after a reconnect, because a
    /// restarted server has forgotten them, and a change may have been lost with the connection.
    /// </summary>
    readonly Dictionary<string, string?> expectedValues = [];

    /// <summary>Reports to the server that the player is online, and restores the status that friends see.</summary>
    public Task Online() => Cloud.RunAndLogErrors(() =>
    {
        Dictionary<string, string?>? values = null;
        if (expectedValues.Count > 0) values = new(expectedValues) { [LatestChangeKey] = null };   // no single change
        return Send(new(Online: true, Keys: values));
    });

    /// <summary>
    /// After a reconnect, restores the player's status and reloads the friends, whose status may have changed.
    /// </summary>
    public async Task RestoreAfterReconnect()
    {
        await Online();
        await RefreshFriendInfos();
    }

    /// <summary>Reports to the server that the player is offline.</summary>
    public Task Offline() => Cloud.RunAndLogErrors(() => Send(new(Online: false)));

    /// <summary>Sends one change at a time, because friends would only see the last of several changes.</summary>
    async Task Send(SetPresence change)
    {
        string accountId = Player.ObjectId;
        await sendLock.WaitAsync();
        try
        {
            if (accountId == Player.ObjectId) await RequestIfSignedIn(change);
        }
        finally { sendLock.Release(); }
    }

    public Task SetRichPresence(string key, string value)
    {
        if (!IsSignedIn) return Task.CompletedTask;
        expectedValues[key] = pendingChanges[key] = value;
        if (!sendTask.IsCompleted) return Task.CompletedTask;
        sendTask = SendPending(pendingChanges);
        return sendTask;
    }

    async Task SendPending(OrderedDictionary<string, string> changes)
    {
        while (changes.Count > 0)
        {
            var (key, value) = changes.GetAt(0);
            changes.RemoveAt(0);
            try { await SetRichPresenceAwait(key, value); }
            catch (CloudException) { return; }                  // the other changes are sent together with the next one
            if (changes.Count > 0) await Task.Delay(sendInterval, DateTimeUtil.Clock);
        }
    }

    /// <summary>Drops all pending changes when the player signs out.</summary>
    public void ForgetRichPresence()
    {
        pendingChanges.Clear();                                        // ends the loop in SendPending
        pendingChanges = [];
        sendTask = Task.CompletedTask;         // the next account needs its own list
        expectedValues.Clear();
    }

    /// <summary>Sends a change at once, ahead of the pending ones. Throws if that fails.</summary>
    public Task SetRichPresenceAwait(string key, string value)
    {
        if (IsSignedIn) expectedValues[key] = value;
        return Send(new(Keys: new() { [key] = value, [LatestChangeKey] = key }));
    }

    public Task ClearRichPresence(string key)
    {
        pendingChanges.Remove(key);                                    // otherwise the old value would be sent later
        return Clear(key);
    }

    /// <summary>Clears the status and the invitations that friends see.</summary>
    public Task ClearAllRichPresence() => Clear("status", "inviteable", "delete");

    Task Clear(params string[] keys)
    {
        foreach (string key in keys) expectedValues[key] = null;
        return Cloud.RunAndLogErrors(() =>
            Send(new(Keys: keys.Append(LatestChangeKey).ToDictionary(key => key, string? (_) => null))));
    }

    /// <summary>
    /// Subscribes to changes of friends and friend requests. Each call replaces the last subscription.
    /// </summary>
    public void AddFriendStatusChangedDelegate(
        Action<FriendRecord, Dictionary<string, string>> onRichPresenceChanged) =>
        Cloud.Connection.Subscribe<FriendNotification>(notice =>
        {
            var friend = notice.Friend;
            if (notice.Event == FriendEvent.RequestReceived) AddRequest(friend.User);
            if (notice.Event is FriendEvent.RequestReceived or FriendEvent.RequestDeclined) return;
            RemoveRequest(friend.User.Id);
            friends.Value.OnEntryChanged(friend.User.Id, notice.Event == FriendEvent.FriendshipEnded ? null : friend);
            if (notice.Event == FriendEvent.PresenceChanged) onRichPresenceChanged(friend, friend.RichPresence ?? []);
        });

    public void RemoveFriendStatusChangedDelegate() => Cloud.Connection.Unsubscribe<FriendNotification>();
}
