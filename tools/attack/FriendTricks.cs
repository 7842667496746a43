namespace Velmora.Tools;

/// <summary>Tricks of players who want to be friends with others, or whom others have blocked.</summary>
static class FriendTricks
{
    public static async Task Befriend(Connection connection, Connection other)
    {
        string otherId = other.SignedIn!.User.Id;
        await connection.Request(new RequestFriendship(otherId));
        await other.Request(new AnswerFriendRequest(FriendRequest.GetId(otherId, connection.SignedIn!.User.Id),
            FriendAnswer.Accept));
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
            await last.Request(new RequestFriendship(ownId));
        }
        await friend.Request(new RequestFriendship(ownId));
        if (!(await List()).Contains(friend.SignedIn!.User.Id)) return "a request list without the friend of a friend";
        await using var stranger = last!;
        string strangerId = stranger.SignedIn!.User.Id;
        await player.Request(new AnswerFriendRequest(FriendRequest.GetId(ownId, strangerId), FriendAnswer.Decline));
        if (await stranger.Request(new RequestFriendship(ownId)))
            return "requests that return after they were declined";
        await using var pest = await Tricks.Enter(server);
        await pest.Request(new RequestFriendship(ownId));
        await pest.Request(new BlockPlayer(ownId, IsBlocked: true));
        return await pest.Request(new RequestFriendship(ownId)) ? "requests that return after they were withdrawn"
            : null;

        async Task<string[]> List() =>
            [.. (await player.Request(new ListFriendRequests(0, 100))).Select(static request => request.From.Id)];
    }

    /// <summary>A blocked player looks for the other one.</summary>
    public static async Task<string?> Follow(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        await using var pest = await Tricks.Enter(server);
        var own = player.SignedIn!.User;
        await player.Request(new SetPresence(true));
        await player.Request(new JoinRoom(Tricks.Guest(player), 1, JoinMethod.Create, Guid.NewGuid().ToString(),
            Options: new(10)));
        await player.Request(new BlockPlayer(pest.SignedIn!.User.Id, true));
        if ((await pest.Request(new FindInRooms(Tricks.Guest(pest), [own.Id])))[0] is not { IsOnline: false, Room: "" })
            return "the room of that player";
        foreach (var sought in (FindPlayers[])[new(Name: own.Nickname), new(ShortId: own.ShortId)])
            if ((await pest.Request(sought)).Length > 0) return "the profile of that player";
        return (await pest.Request(new FindPlayers(Id: own.Id))).Any(static found => found.Online)
            ? "when that player is online" : null;
    }
}
