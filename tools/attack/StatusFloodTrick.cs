using System.Diagnostics;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Screen;
using Velmora.Screen.Scenes;

namespace Velmora.Tools;

/// <summary>
/// Friends send status updates without end. The player's client receives all of them, but must not send a request for
/// each one, because that would use up the player's quota.
/// </summary>
static class StatusFloodTrick
{
    const int Friends = 8, UpdatesPerFriend = 30;

    static readonly TimeSpan receiveTime = TimeSpan.FromSeconds(1);

    sealed class Menu : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager());
    }

    public static async Task<string?> Flood(Uri server)
    {
        using var app = new App(silent: true);
        app.Scenes.Load(new Menu());
        Cloud.Open([server], Task.CompletedTask);
        await using var connection = Cloud.Connection;
        using var key = DeviceKey.Create();
        UserManager.Instance.ObjectId = (await connection.SignIn(key, isNew: true)).Id;
        await connection.Request(new LoadPlayer());
        TapFriendsAPI.Instance.AddFriendStatusChangedDelegate(static (_, _) => { });
        await TapFriendsAPI.Instance.Online();
        var friends = await Task.WhenAll(Enumerable.Range(0, Friends).Select(_ => Tricks.Enter(server)));
        foreach (var friend in friends) await FriendTricks.Befriend(friend, connection);
        var status = Enumerable.Range(0, 10)
            .ToDictionary(static number => $"{number}", static _ => (string?)new('m', 190));
        await Task.WhenAll(friends.Select(async friend =>
        {
            for (int i = 0; i < UpdatesPerFriend; i++) await friend.Request(new SetPresence(true, status));
        }));
        await Task.Delay(receiveTime);
        int pendingRequests = connection.PendingRequests;
        var text = new Fields { ["text"] = "miau" };
        var save = new SaveSettings(PlayerSettings.Class, text);
        long start = Stopwatch.GetTimestamp();
        await Tricks.IsAccepted(connection, save);
        var duration = Stopwatch.GetElapsedTime(start);
        foreach (var friend in friends) await friend.DisposeAsync();
        if (pendingRequests == 0) return null;
        return $"{pendingRequests} requests that the player's client sends because of the updates. "
            + $"They delay a save by {duration.TotalMilliseconds:0} ms";
    }
}
