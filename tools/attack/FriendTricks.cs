namespace Velmora.Tools;

/// <summary>Tricks of players who want to be friends with others, or whom others have blocked.</summary>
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
        Connection? last = null;
        for (int i = 0; i < Crowd; i++)
        {
            if (last != null) await last.DisposeAsync();
            last = await Tricks.Enter(server);
            await last.Request(new AskFriendship(ownId));
        }
        await friend.Request(new AskFriendship(ownId));
        var requests = await player.Request(new ListFriendRequests(0, 100));
        if (!requests.Any(request => request.From.Id == friend.SignedIn!.User.Id))
            return "a request list without the friend of a friend";
        await using var stranger = last!;
        string strangerId = stranger.SignedIn!.User.Id;
        await player.Request(new AnswerFriendRequest(FriendRequest.GetId(ownId, strangerId), FriendAnswer.Decline));
        if (await stranger.Request(new AskFriendship(ownId)))
            return "requests that return after they were declined";
        await using var pest = await Tricks.Enter(server);
        await pest.Request(new AskFriendship(ownId));
        await pest.Request(new BlockPlayer(ownId, IsBlocked: true));
        return await pest.Request(new AskFriendship(ownId)) ? "requests that return after they were withdrawn"
            : null;
    }

    /// <summary>A blocked player looks for the player who has blocked them.</summary>
    public static async Task<string?> Follow(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        await using var pest = await Tricks.Enter(server);
        var own = player.SignedIn!.User;
        await player.Request(new SetPresence(true));
        await player.Request(new BlockPlayer(pest.SignedIn!.User.Id, true));
        foreach (var sought in (FindPlayers[])[new(Name: own.Nickname), new(ShortId: own.ShortId)])
            if ((await pest.Request(sought)).Length > 0) return "the profile of that player";
        return (await pest.Request(new FindPlayers(Id: own.Id))).Any(static found => found.Online)
            ? "when that player is online" : null;
    }
}
