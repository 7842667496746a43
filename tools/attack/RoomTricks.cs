using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>What somebody tries on those who are in a room with him, or would like to be in theirs.</summary>
static class RoomTricks
{
    static Task<RoomState> Seek(Connection who, long number, Seeking how, string room, MatchModeType mode, Properties has, int seats = 3) =>
        who.Ask(new SeekRoom(Tricks.Guest(who), number, how, room,
            Options: new(seats) { IsVisible = false, Properties = [.. has, new(InRoom.Mode.Name, (int)mode)] }));

    /// <summary>He has gone when the others begin, and searches with somebody else while they wait for him.</summary>
    public static async Task<string?> LeaveAsItBegins(Uri server)
    {
        await using var honest = await Tricks.Enter(server);
        await using var other = await Tricks.Enter(server);
        string home = InRoom.NewName();
        var friends = new Properties { { InRoom.Kind, InRoom.OfFriends } };
        foreach (var one in (Connection[])[honest, other]) await one.Ask(new ComeIn());
        await Seek(honest, 1, Seeking.Create, home, MatchModeType.Matching, friends);
        await honest.Ask(new WriteRoom(Tricks.Guest(honest), home, [new(2, 0, new() { { InRoom.Invited, [other.SignedIn!.User.Id] } })]));
        await Seek(other, 1, Seeking.Join, home, MatchModeType.Matching, friends);
        await honest.Ask(new WriteRoom(Tricks.Guest(honest), home, [new(3, 0, new() { { InRoom.IsSearching, true } })]));
        string room = "";
        foreach (var one in (Connection[])[honest, other])
            room = (await one.Ask(new SeekRoom(Tricks.Guest(one), 4, Seeking.Match, Match: new((int)MatchModeType.Matching, home)))).Name;
        for (bool hasBegun = false; !hasBegun; await Task.Delay(100))
            foreach (var one in (Connection[])[honest, other])                // who says nothing isn't there
                hasBegun = (await one.Ask(new HearRooms(Tricks.Guest(one), room, 0))).Room?.Properties.Get(InRoom.HasBegun) == true;
        await other.Ask(new LeaveRoom(Tricks.Guest(other), room, ComesBack: false));
        var again = Tricks.Works(other, new SeekRoom(Tricks.Guest(other), 5, Seeking.Match, Match: new((int)MatchModeType.Matching)));
        using var link = await NetworkLink.Enter(honest, new(Tricks.Guest(honest), room), new MatchRules());
        var tick = new Engine.TickInput();
        for (; !again.IsCompleted; await Task.Delay(4))
        {
            link.Update(.004);
            while (link.Receive(tick)) { }
            link.Flush();
        }
        return await again ? "the next match, while they wait for him" : null;
    }

    /// <summary>By the number of who makes it, and the second.</summary>
    public static async Task<string?> OpenTheirs(Uri server)
    {
        await using var leader = await Tricks.Enter(server);
        await using var stranger = await Tricks.Enter(server);
        string room = leader.SignedIn!.User.Id + DateTimeOffset.UtcNow.ToUnixTimeSeconds();
        try { await Seek(stranger, 1, Seeking.JoinOrCreate, room, MatchModeType.Matching, new() { { InRoom.Kind, InRoom.OfFriends } }); }
        catch (CloudException) { return null; }
        return "the lead in a room that others come to";
    }

    /// <summary>Friends meet by the same digits each evening.</summary>
    public static async Task<string?> PlayAgain(Uri server)
    {
        await using var player = await Tricks.Enter(server);
        string key = $"{Random.Shared.Next(100_000, 1_000_000)}", room = InRoom.NameBy(key), before = "";
        for (int i = 1; i <= 2; i++)
        {
            var has = new Properties
                { { InRoom.Lock, key }, { InRoom.HasBots, true }, { InRoom.HasBegun, true }, { InRoom.SideOf(player.SignedIn!.User.Id), 0 } };
            await Seek(player, i, Seeking.Create, room, MatchModeType.CreateRoom, has, seats: 10);
            string match = (await player.Ask(new EnterMatch(Tricks.Guest(player), room))).Match;
            if (match == before) return "the match before in place of the next one";
            before = match;
            await player.Ask(new LeaveRoom(Tricks.Guest(player), room, ComesBack: false));
        }
        return null;
    }
}
