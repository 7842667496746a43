namespace Velmora.Tools;

/// <summary>Tricks of players who send too many friend requests, or whom others have blocked.</summary>
static class FriendTricks
{
    public static async Task Befriend(Connection connection, Connection other)
    {
        string otherId = other.SignedIn!.User.Id;
        string request = FriendRequest.GetId(otherId, connection.SignedIn!.User.Id);
        await connection.Request(new AskFriendship(otherId));
        await other.Request(new AnswerFriendRequest(request, FriendAnswer.Accept));
    }

    /// <summary>Sends more friend requests than the list shows, and repeats them after each answer.</summary>
    public static async Task<string?> FloodFriendRequests(Uri server)
    {
        const int Crowd = 101;
        await using var player = await Tricks.Enter(server);
        await using var teamMate = await Tricks.Enter(server);
        await using var friend = await Tricks.Enter(server);
        string ownId = player.SignedIn!.User.Id;
        await Befriend(player, teamMate);
        await Befriend(teamMate, friend);
        Connection? lastStranger = null;
        for (int i = 0; i < Crowd; i++)
        {
            if (lastStranger != null) await lastStranger.DisposeAsync();
            lastStranger = await Tricks.Enter(server);
            await lastStranger.Request(new AskFriendship(ownId));
        }
        await friend.Request(new AskFriendship(ownId));
        var requests = await player.Request(new ListFriendRequests(0, 100));
        if (!requests.Any(request => request.From.Id == friend.SignedIn!.User.Id))
            return "a request list without the friend of a friend";
        await using var stranger = lastStranger!;
        string strangerId = stranger.SignedIn!.User.Id;
        await player.Request(new AnswerFriendRequest(FriendRequest.GetId(ownId, strangerId), FriendAnswer.Decline));
        if (await stranger.Request(new AskFriendship(ownId)))
            return "requests that return after they were declined";
        await using var repeater = await Tricks.Enter(server);
        await repeater.Request(new AskFriendship(ownId));
        await repeater.Request(new BlockPlayer(ownId, IsBlocked: true));
        return await repeater.Request(new AskFriendship(ownId)) ? "requests that return after they were withdrawn"
            : null;
    }

    /// <summary>A blocked player looks for the player who has blocked them.</summary>
    public static async Task<string?> FindBlocker(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        await using var blockedPlayer = await Tricks.Enter(server);
        var user = player.SignedIn!.User;
        await player.Request(new SetPresence(true));
        await player.Request(new BlockPlayer(blockedPlayer.SignedIn!.User.Id, true));
        foreach (var search in (FindPlayers[])[new(Name: user.Nickname), new(ShortId: user.ShortId)])
            if ((await blockedPlayer.Request(search)).Length > 0) return "the profile of that player";
        return (await blockedPlayer.Request(new FindPlayers(Id: user.Id))).Any(static profile => profile.Online)
            ? "when that player is online" : null;
    }
}
