namespace Velmora.Client.Tests.Core;

/// <summary>
/// Another player's game in a process of its own. He accepts whoever asks to be his friend, comes when he is invited, greets
/// back in the world room, and ends when a friend leaves him.
/// </summary>
static class Peer
{
    static int Main(string[] args) => MainLoop.Run(async () =>
    {
        var (player, friends, chat) = (UserManager.Instance, TapFriendsAPI.Instance, TapChatAPI.Instance);
        var (end, folder) = (new TaskCompletionSource<int>(), Directory.CreateTempSubdirectory("velmora"));
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        Cloud.Connection = new(new Uri(args[0]));
        new LoginManager(new(new(Path.Combine(folder.FullName, "secrets.json"))), scene.App.Preferences).Start();
        if (!await LoginManager.Record) return 1;

        friends.AddFriendStatusChangedDelegate(async () =>
        {
            foreach (var request in await friends.QueryFriendRequestList() ?? []) await friends.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
            await friends.SetRichPresence("status", "房间中");
        }, async (friend, keys) =>
        {
            if (!keys.TryGetValue("opType", out string? latest)) return;               // nothing new: his connection was broken
            string value = keys[latest];
            if (latest == "inviteable" && value.Split('/') is [var room, var who, _] && who == player.ObjectId) await chat.SendChat(friend!.User.Id, "I come to " + room);
            if (latest != "delete" || value != player.ObjectId) return;
            MenuManager.Instance!.needUpdateFriendList = true;
            await friends.DeleteFriend(friend!.User.Id);
            end.SetResult(player.friendInfos.Count);
        });
        await chat.AddListener(async (isWorld, sender, text, time) =>
        {
            if (isWorld) await chat.SendChat("comprehensive", text + " " + sender.User.Nickname);
        });
        await chat.JoinComprehensiveChatRoom((_, _, _, _) => { });
        Console.WriteLine(player.ShortId);
        int left = await end.Task.WaitAsync(TimeSpan.FromMinutes(1));
        folder.Delete(true);
        return left;
    });
}
