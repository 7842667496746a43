/*
 * Gives the player friends to write to, and reports the messages of both directions so that
 * MonthTables can match them between players.
 */
using Velmora.Client.Core;
using Velmora.Client.Social;

namespace Velmora.Tools;

// How the player makes friends, and sends them messages.
sealed partial class MonthPlayer
{
    const int MaxFriends = 3;

    readonly ChatLog chatLog = new();

    static TapChatAPI Chat => TapChatAPI.Instance;

    async Task MakeFriends()
    {
        var friends = TapFriendsAPI.Instance;
        // Requests are accepted even beyond MaxFriends, which limits only the player's own
        // requests, at most one per call. A null result counts as no requests.
        foreach (var request in await friends.QueryFriendRequestList() ?? [])
            friends.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        if (Player.friendInfos.Count < MaxFriends
            && Player.recentlyInfos.Find(player => friends.GetFriendInfo(player.User.Id) == null) is { } stranger)
            friends.AddFriend(stranger.User.Id);
        await Outbox.Instance.Deliver();
    }

    async Task ChatWithFriends()
    {
        foreach (var friend in Player.friendInfos.ToArray())
            chatLog.Send(friend.User.Id, $"day {clock.Days + 1}: I have {Player.Coin} coins now");
        await Outbox.Instance.Deliver();
    }

    /// <summary>Adds the messages that the player's client knows to the report.</summary>
    async Task RecordMessages()
    {
        // The keys are copied because the dictionary may change during the awaited calls, which
        // would break the loop.
        foreach (string friend in Chat.messageRecordings.Keys.ToArray()) await Chat.OnRead(friend);
        foreach (var message in Chat.messageRecordings.Values.SelectMany(static messages => messages))
        {
            var messageSet = message.From == Player.ObjectId ? report.SentMessages : report.ReceivedMessages;
            // The other player's report has to contain exactly the same string, so nothing that
            // differs between the two sides may go into it.
            messageSet.Add($"{message.Conversation.Id} {message.Number} {message.Text}");
        }
    }
}
