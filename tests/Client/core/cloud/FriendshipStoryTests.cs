/*
 * Lets two clients go through a whole friendship against a server: request, invitation, private
 * and world chat, then the end. The test method plays one side while PlayFriend runs on a second
 * device and mostly reacts through its callbacks. The two sides meet at fixed points: the friend
 * hands over a short code, then shows a status, and the first player goes on only when each effect
 * has reached him. An exchange that fails to arrive therefore shows up at the wait for it.
 */
namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class FriendshipStoryTests
{
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    [Fact]
    public void Two_players_become_friends_chat_and_end_their_friendship() => TestDevice.Play(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        var shortCode = new TaskCompletionSource<string>();
        var friendTask = device.RunOtherClient(friendDevice => PlayFriend(friendDevice, shortCode));

        var messages = new List<(bool IsWorld, string Text)>();
        await Chat.AddListener((conversation, _, text, _) => messages.Add((ChatRoom.Of(conversation) != null, text)));
        await Chat.JoinComprehensiveChatRoom(ChatRoom.World, (_, _, _, _) => { });
        Friends.AddFriendStatusChangedDelegate((_, _) => { });

        Friends.AddFriendByShortCode(await shortCode.Task);
        // The friend sets this status only after accepting, so seeing it means that the request,
        // the reply and the presence have all come through.
        await device.Until(() =>
            Player.friendInfos.Exists(friend => friend.RichPresence?.GetValueOrDefault("status") == "房间中"));
        string friendId = Player.friendInfos.Single(friend => friend.Online).User.Id;
        await Friends.SetRichPresence("inviteable", $"garden/{friendId}/4");
        await device.Until(() => messages.Contains((false, "I come to garden")));
        Assert.True(Chat.isUnreadMessages[friendId]);
        await Chat.OnRead(friendId);
        Assert.False(Chat.isUnreadMessages[friendId]);
        Chat.SendChat(ChatRoom.World.Key, "hello");
        await device.Until(() => messages.Contains((true, "hello " + Player.UserName)));

        await Friends.SetRichPresenceAwait("delete", friendId);
        // Passes on a failed assertion of the friend, and makes sure his deletion is complete
        // before the list is queried.
        await friendTask;
        Assert.Empty((await Friends.QueryFriendList())!);
    });

    /// <summary>
    /// Plays the friend, who accepts the friend request, responds to an invitation and replies in the world chat. The
    /// friend leaves when the friendship has ended.
    /// </summary>
    static async Task PlayFriend(TestDevice device, TaskCompletionSource<string> shortCode)
    {
        // The callbacks below run later, so they use the instances that were current when the
        // friend started.
        var player = Player;
        var friends = Friends;
        var chat = Chat;
        device.Screen.Root.Attach(new MenuManager());
        bool hasLeft = false;
        friends.AddFriendStatusChangedDelegate(async (friend, presence) =>
        {
            // The value of "opType" is itself a key of the same dictionary, under which the new
            // value stands.
            if (!presence.TryGetValue("opType", out string? changedKey))
                return;     // after a reconnection, no key has changed
            string value = presence[changedKey];
            if (changedKey == "inviteable" && value.Split('/') is [var room, var accountId, _]
                && accountId == player.ObjectId)
                chat.SendChat(friend.User.Id, "I come to " + room);
            if (changedKey != "delete" || value != player.ObjectId) return;
            MenuManager.Instance!.needUpdateFriendList = true;
            await friends.DeleteFriend(friend.User.Id);
            // Set only after the deletion has been awaited, as the wait below ends here and the
            // friend list is then checked to be empty.
            hasLeft = true;
        });
        await chat.AddListener(async (conversation, sender, text, _) =>
        {
            if (ChatRoom.Of(conversation) != null) chat.SendChat(ChatRoom.World.Key, text + " " + sender.User.Nickname);
        });
        await chat.JoinComprehensiveChatRoom(ChatRoom.World, (_, _, _, _) => { });
        // Given out last, so that no request or message can come before the friend listens.
        shortCode.SetResult(player.ShortId);
        await device.Until(() => player.friendRequests.Count > 0);
        friends.ReplyFriendshipRequest(player.friendRequests[0], TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        await friends.SetRichPresence("status", "房间中");
        await device.Until(() => hasLeft);
        Assert.Empty(player.friendInfos);
    }
}
