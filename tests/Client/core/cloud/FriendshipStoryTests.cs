namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class FriendshipStoryTests
{
    static UserManager CurrentUser => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    [Fact]
    public void Two_players_become_friends_chat_and_end_their_friendship() => TestDevice.Play(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        var code = new TaskCompletionSource<string>();
        var friendTask = device.RunOtherClient(friendDevice => PlayFriend(friendDevice, code));

        var messages = new List<(bool IsWorld, string Text)>();
        await Chat.AddListener((conversation, _, text, _) => messages.Add((ChatRoom.Of(conversation) != null, text)));
        await Chat.JoinComprehensiveChatRoom(ChatRoom.World, (_, _, _, _) => { });
        Friends.AddFriendStatusChangedDelegate((_, _) => { });

        Friends.AddFriendByShortCode(await code.Task);
        await device.Until(() =>
            CurrentUser.friendInfos.Exists(friend => friend.RichPresence?.GetValueOrDefault("status") == "房间中"));
        string friendId = CurrentUser.friendInfos.Single(friend => friend.Online).User.Id;
        await Friends.SetRichPresence("inviteable", $"garden/{friendId}/4");
        await device.Until(() => messages.Contains((false, "I come to garden")));
        Assert.True(Chat.isUnreadMessages[friendId]);
        await Chat.OnRead(friendId);
        Assert.False(Chat.isUnreadMessages[friendId]);
        Chat.SendChat(ChatRoom.World.Key, "hello");
        await device.Until(() => messages.Contains((true, "hello " + CurrentUser.UserName)));

        await Friends.SetRichPresenceAwait("delete", friendId);
        await friendTask;
        Assert.Empty((await Friends.QueryFriendList())!);
    });

    /// <summary>
    /// Plays the friend, who accepts the friend request, responds to an invitation and replies in the world chat. The
    /// friend leaves when the friendship has ended.
    /// </summary>
    static async Task PlayFriend(TestDevice device, TaskCompletionSource<string> code)
    {
        var player = CurrentUser;
        var friends = Friends;
        var chat = Chat;
        device.Screen.Root.Attach(new MenuManager());
        bool hasLeft = false;
        friends.AddFriendStatusChangedDelegate(async (friend, keys) =>
        {
            if (!keys.TryGetValue("opType", out string? changedKey))
                return;     // after a reconnection, no key has changed
            string value = keys[changedKey];
            if (changedKey == "inviteable" && value.Split('/') is [var room, var accountId, _]
                && accountId == player.ObjectId)
                chat.SendChat(friend.User.Id, "I come to " + room);
            if (changedKey != "delete" || value != player.ObjectId) return;
            MenuManager.Instance!.needUpdateFriendList = true;
            await friends.DeleteFriend(friend.User.Id);
            hasLeft = true;
        });
        await chat.AddListener(async (conversation, sender, text, _) =>
        {
            if (ChatRoom.Of(conversation) != null) chat.SendChat(ChatRoom.World.Key, text + " " + sender.User.Nickname);
        });
        await chat.JoinComprehensiveChatRoom(ChatRoom.World, (_, _, _, _) => { });
        code.SetResult(player.ShortId);
        await device.Until(() => player.friendRequests.Count > 0);
        friends.ReplyFriendshipRequest(player.friendRequests[0], TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        await friends.SetRichPresence("status", "房间中");
        await device.Until(() => hasLeft);
        Assert.Empty(player.friendInfos);
    }
}
