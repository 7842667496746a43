namespace Velmora.Client.Core;

/// <summary>
/// What friends see of the player, and hear at once: whether he is there, what he does, whom he invites. One write at a
/// time, half a second apart, so that each arrives as a change of its own.
/// </summary>
public partial class TapFriendsAPI
{
    const string Latest = "opType";

    static readonly TimeSpan pause = TimeSpan.FromSeconds(0.5);

    /// <summary>What is still to be said, the oldest first.</summary>
    OrderedDictionary<string, string> waiting = [];
    Task saying = Task.CompletedTask;

    readonly SemaphoreSlim telling = new(1);

    /// <summary>
    /// What stands there by now; null: nothing any more. A server that has started anew, or hasn't heard of the player for long, has
    /// forgotten it, and what was said as the line broke it hasn't heard.
    /// </summary>
    readonly Dictionary<string, string?> told = [];

    public Task Online() => Cloud.Alone(() => Tell(new(Online: true, Keys: told.Count == 0 ? null : new(told) { [Latest] = null })));

    /// <summary>The connection was broken: friends see the player again, and he sees what they have done meanwhile.</summary>
    public async Task ComeBack()
    {
        await Online();
        await RefreshFriendInfos();
    }

    public Task Offline() => Cloud.Alone(() => Tell(new(Online: false)));

    /// <summary>One thing after the other: friends go by what was said last.</summary>
    async Task Tell(SetPresence change)
    {
        string who = Player.ObjectId;
        await telling.WaitAsync();
        try
        {
            if (who == Player.ObjectId) await Ask(change);
        }
        finally { telling.Release(); }
    }

    public Task SetRichPresence(string key, string value)
    {
        if (!IsSignedIn) return Task.CompletedTask;
        told[key] = waiting[key] = value;
        return saying.IsCompleted ? saying = Say(waiting) : Task.CompletedTask;
    }

    async Task Say(OrderedDictionary<string, string> line)
    {
        while (line.Count > 0)
        {
            var (key, value) = line.GetAt(0);
            line.RemoveAt(0);
            try { await SetRichPresenceAwait(key, value); }
            catch (CloudException) { return; }                  // the rest waits for the next write
            if (line.Count > 0) await Task.Delay(pause, DateTimeUtil.Clock);
        }
    }

    /// <summary>What was told, or still waits to be, ends with the account that wanted to tell it.</summary>
    public void ForgetRichPresence()
    {
        waiting.Clear();                                        // whoever is telling it has nothing left to say
        (waiting, saying) = ([], Task.CompletedTask);           // and the next account begins anew
        told.Clear();
    }

    /// <summary>Writes at once, past the line; fails when that fails.</summary>
    public Task SetRichPresenceAwait(string key, string value)
    {
        if (IsSignedIn) told[key] = value;
        return Tell(new(Keys: new() { [key] = value, [Latest] = key }));
    }

    public Task ClearRichPresence(string key)
    {
        waiting.Remove(key);                                    // or it would come after all
        return Clear(key);
    }

    public Task ClearAllRichPresence() => Clear("status", "inviteable", "delete");

    Task Clear(params string[] keys)
    {
        foreach (string key in keys) told[key] = null;
        return Cloud.Alone(() => Tell(new(Keys: keys.Append(Latest).ToDictionary(key => key, string? (_) => null))));
    }

    /// <summary>Hears of friends and requests from now on. A later call replaces the earlier one.</summary>
    public void AddFriendStatusChangedDelegate(Action<FriendRecord, Dictionary<string, string>> onRichPresenceChanged) =>
        Cloud.Connection.Hear<FriendNotice>(notice =>
        {
            var who = notice.Who;
            if (notice.Event == FriendEvent.RequestCame) HearRequest(who.User);
            if (notice.Event is FriendEvent.RequestCame or FriendEvent.RequestDeclined) return;
            EndRequest(who.User.Id);
            friends.Value.Hear(who.User.Id, notice.Event == FriendEvent.Ended ? null : who);
            if (notice.Event == FriendEvent.Presence) onRichPresenceChanged(who, who.RichPresence ?? []);
        });

    public void RemoveFriendStatusChangedDelegate() => Cloud.Connection.Ignore<FriendNotice>();
}
