namespace Velmora.Tools;

/// <summary>What somebody does to others who wants to be their friend, or whom they have blocked.</summary>
static class FriendTricks
{
    public static async Task Befriend(Connection one, Connection other)
    {
        string his = other.SignedIn!.User.Id;
        await one.Ask(new AskFriendship(his));
        await other.Ask(new AnswerFriendRequest(FriendRequest.IdOf(his, one.SignedIn!.User.Id), FriendAnswer.Accept));
    }

    /// <summary>More strangers than a list shows, and each comes again whatever he is told.</summary>
    public static async Task<string?> AskInCrowds(Uri server)
    {
        const int Crowd = 101;
        await using var player = await Tricks.Enter(server);
        await using var mate = await Tricks.Enter(server);
        await using var friend = await Tricks.Enter(server);
        string own = player.SignedIn!.User.Id;
        await Befriend(player, mate);
        await Befriend(mate, friend);
        Connection? last = null;
        for (int i = 0; i < Crowd; i++)
        {
            if (last != null) await last.DisposeAsync();
            last = await Tricks.Enter(server);
            await last.Ask(new AskFriendship(own));
        }
        await friend.Ask(new AskFriendship(own));
        if (!(await List()).Contains(friend.SignedIn!.User.Id)) return "a list in which a friend of his friends isn't";
        await using var stranger = last!;
        string his = stranger.SignedIn!.User.Id;
        await player.Ask(new AnswerFriendRequest(FriendRequest.IdOf(own, his), FriendAnswer.Decline));
        if (await stranger.Ask(new AskFriendship(own))) return "requests that come again as often as he declines";
        await using var pest = await Tricks.Enter(server);
        await pest.Ask(new AskFriendship(own));
        await pest.Ask(new BlockPlayer(own, IsBlocked: true));
        return await pest.Ask(new AskFriendship(own)) ? "requests that are taken back, and come again" : null;

        async Task<string[]> List() => [.. (await player.Ask(new ListFriendRequests(0, 100))).Select(static request => request.From.Id)];
    }

    /// <summary>He has been blocked, and wants to be where the other one is.</summary>
    public static async Task<string?> Follow(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        await using var pest = await Tricks.Enter(server);
        var own = player.SignedIn!.User;
        await player.Ask(new SetPresence(true));
        await player.Ask(new SeekRoom(Tricks.Guest(player), 1, Seeking.Create, Guid.NewGuid().ToString(), Options: new(10)));
        await player.Ask(new BlockPlayer(pest.SignedIn!.User.Id, true));
        if ((await pest.Ask(new FindInRooms(Tricks.Guest(pest), [own.Id])))[0] is not { IsOnline: false, Room: "" }) return "in which room he is";
        foreach (var sought in (FindPlayers[])[new(Name: own.Nickname), new(ShortId: own.ShortId)])
            if ((await pest.Ask(sought)).Length > 0) return "who he is";
        return (await pest.Ask(new FindPlayers(Id: own.Id))).Any(static found => found.Online) ? "when he is there" : null;
    }
}
