using System.Collections.Concurrent;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Answers the room requests of the players who are connected to this machine.</summary>
sealed class Rooms(Silo silo, Players players, Presences presences, Blocks blocks, Searchers searchers, Ledger ledger,
    Lazy<Task<Sim.Content>> content, TimeProvider clock)
{
    /// <summary>Milliseconds for which the list of rooms is reused.</summary>
    const long Fresh = 250;

    const int MostTries = 10;

    /// <summary>
    /// Maximum searches for a room at once. If all began together, each would take longer than its player waits. A search that takes longer than a moment
    /// may wait for a machine that hangs, so it counts no more.
    /// </summary>
    const int AtOnce = 100;
    static readonly TimeSpan moment = TimeSpan.FromSeconds(0.25);

    /// <summary>In the order in which clients choose between equally near ones.</summary>
    static readonly string[] regions = ["asia", "eu", "us", "sa", "cn"];

    sealed record Seen(long At, Task<RoomListing> Rooms);

    readonly ConcurrentDictionary<string, Seen> views = [];

    /// <summary>The rooms of the players who are connected here.</summary>
    readonly ConcurrentDictionary<string, (string Room, Visit Visit)> inside = [];

    readonly Turns searches = new(AtOnce);

    public string AddressOf(string player) => players.AddressOf(player);

    public void Open(Desk desk)
    {
        players.Gone += who =>
        {
            if (inside.TryRemove(who, out var left)) _ = Lose(left.Room, left.Visit);
        };
        desk.Opens<AskRegions, string[]>((_, _) => Task.FromResult(regions));
        desk.Answers<HearRooms, RoomNews>(async (who, hear) =>
        {
            var visit = await Visit(who, hear.Guest);
            var room = hear.Room == null ? null
                : await Room(Stay(await RulesOf(hear.Guest), hear.Room, visit), room => room.Hear(visit, hear.After));
            var view = await Look(await Rules());
            return new(view.Lobbies, room, view.Number, hear.List == null || hear.List == view.Number ? null : view.Rooms);
        });
        desk.Answers<SeekRoom, RoomState>((who, seek) => searches.Run(who, moment, () => Seek(who, seek)));
        desk.Answers<LeaveRoom, bool>(async (who, leave) =>
        {
            var visit = await Visit(who, leave.Guest);
            inside.TryRemove(who, out _);
            return await Room(HeldRoom.KeyOf(await RulesOf(leave.Guest), leave.Room), room => room.Leave(visit, leave));
        });
        desk.Answers<WriteRoom, bool>(async (who, write) =>
        {
            var visit = await Visit(who, write.Guest);
            return await Room(Stay(await RulesOf(write.Guest), write.Room, visit), room => room.Write(visit, [.. write.Writes.Take(Limits.Writes)]));
        });
        desk.Answers<CountPlayers, int>(async (_, _) =>
            await silo.HasOthers() ? MatchMode.Of(MatchModeType.LadderMatching).Seats : Sides.Most(players.Addresses.Select(Searchers.HouseOf)));
        desk.Answers<FindInRooms, FoundPlayer[]>(async (who, find) =>
        {
            string[] sought = [.. find.Players.Take(Limits.Sought)];
            string[] rooms = await Directory(await Rules(), directory => directory.Find(who, sought));
            var (here, hidden) = (await presences.Among(sought), await blocks.Against(who, sought));
            return [.. sought.Zip(rooms, (player, room) => hidden.Contains(player) ? new(player, false, "")
                : new FoundPlayer(player, room.Length > 0 || here.Contains(player), room))];
        });
    }

    /// <summary>Returns a room whose match has begun, or null. Matches need nothing else of rooms.</summary>
    public async Task<Gathering?> Find(RoomGuest guest, string name) => await Room(await KeyOf(guest, name), static room => room.Gather());

    public async Task<string> KeyOf(RoomGuest guest, string name) => HeldRoom.KeyOf(await RulesOf(guest), CheckName(name));

    static string CheckName(string room) => Limits.Check(room, Limits.RoomKey, "a room's name");

    /// <summary>Returns the fingerprint of the player's rules. Players with the same rules meet, whichever region they name.</summary>
    async Task<string> RulesOf(RoomGuest guest)
    {
        if (!regions.Contains(guest.Region)) throw new CloudException(Refused.NotFound, "there is no region " + guest.Region);
        return guest.Rules == "" ? await Rules() : Limits.Check(guest.Rules, Limits.RoomKey, "a fingerprint");
    }

    /// <summary>Returns whether the player has the rules of this server.</summary>
    public async Task<bool> Admits(RoomGuest guest) => await RulesOf(guest) == await Rules();

    /// <summary>Returns the fingerprint of this server's rules.</summary>
    async Task<string> Rules() => (await content.Value).Fingerprint;

    async Task<Searcher> Searcher(string who, string rules, MatchSearch match)
    {
        var mode = (MatchModeType)match.Mode;
        if (!Enum.IsDefined(mode) || MatchMode.Of(mode).Foes == Foes.Guests) throw Wrong("nobody searches for such a match");
        string[]? all = match.TeamRoom == "" ? [who]
            : await Room(HeldRoom.KeyOf(rules, CheckName(match.TeamRoom)), room => room.LineUp(who, mode));
        if (all == null) throw new CloudException((int)JoinFailure.GameClosed, "the friends of this player don't search any more");
        return await searchers.Of(who, mode, match.TeamRoom, [.. all.Where(friend => friend != who)], players.AddressOf(who));
    }

    /// <returns>the request without the parts that it doesn't need</returns>
    static SeekRoom Check(SeekRoom seek)
    {
        if (seek.How == Seeking.Match != (seek.Match != null)) throw Wrong("it has to be said which match");
        if (seek.Match != null) return seek with { Name = null, Search = null, Options = null };
        bool isRandom = seek.How == Seeking.JoinRandomOrCreate, makes = isRandom || seek.How is Seeking.Create or Seeking.JoinOrCreate;
        if (isRandom && seek.Search == null) throw Wrong("a search is missing");
        if (seek.Name == null ? seek.How is Seeking.Join or Seeking.Rejoin or Seeking.JoinOrCreate : isRandom)
            throw Wrong("it has to be said which room, or what kind of room");
        if (seek.Name != null) CheckName(seek.Name);
        if (!makes) return seek with { Options = null };
        if (seek.Options is not { } options) throw Wrong("it isn't said what the room is to be like");
        bool isForAll = options.IsVisible && options.Properties.Get(InRoom.Kind) != InRoom.OfFriends;
        if (seek.Name != null && !isForAll && !InRoom.IsNamedByKey(seek.Name) && !InRoom.IsHidden(seek.Name))
            throw new CloudException(Refused.Outdated, "others could guess this name, and be there first");
        if (options.MaxPlayers is < 1 or > Limits.Players) throw Wrong($"a room has 1 to {Limits.Players} players");
        if (options.Properties.Size > Properties.Most || options.LobbyProperties.Sum(p => p.Length) > Limits.Line
            || options.Listed(options.Properties).Size > Limits.Line)
            throw Wrong("this is too much for a room");
        return seek;
    }

    static CloudException Wrong(string why) => new((int)JoinFailure.InvalidOperation, why);

    async ValueTask<Visit> Visit(string who, RoomGuest guest) => new(who, players.NameOf(who), players.AddressOf(who), guest, await silo.Address());

    string Stay(string rules, string room, Visit visit)
    {
        string key = HeldRoom.KeyOf(rules, room);
        inside[visit.Who] = (key, visit);
        return key;
    }

    /// <summary>
    /// Enters a room by its key. Few tries are allowed. A player who has a seat there needs none, and the right key costs the neighbours none.
    /// </summary>
    async Task<RoomState> Try(Visit visit, string rules, SeekRoom seek)
    {
        bool comesBack = rules == await Rules() && await Directory(rules, directory => directory.HasSeat(visit.Who, seek.Name!));
        if (!comesBack) ledger.Wait(Limits.Keys, visit.Who, visit.House);
        var room = await Seek(visit, rules, seek, null);
        if (!comesBack && !room.IsNew) ledger.Add(Limits.Keys, visit.Who, visit.House, -1);         // a new room, so none had this key
        return room;
    }

    async Task<RoomState> Seek(string who, SeekRoom seek)
    {
        seek = Check(seek);
        string rules = await RulesOf(seek.Guest);
        // After an update players may come back to their match. Nobody begins a new one by old rules, or by their own.
        if (seek.How != Seeking.Rejoin && !await Admits(seek.Guest)) throw new CloudException(Refused.Outdated, "here other rules hold");
        if (seek.Match != null && await Directory(rules, directory => directory.DrawnIn(who)) is { } drawn
            && !await searchers.IsDecided(HeldRoom.KeyOf(rules, drawn)))
        {
            // A player who still has a seat there hasn't heard of the match: the client asks again, or was restarted.
            if (!await Directory(rules, directory => directory.HasSeat(who, drawn)))
                throw new CloudException(Refused.Later, "others may still wait for this player in a match");
            seek = seek with { How = Seeking.Rejoin, Name = drawn, Match = null };
        }
        var (visit, searcher) = (await Visit(who, seek.Guest), seek.Match == null ? null : await Searcher(who, rules, seek.Match));
        return seek.Name != null && InRoom.IsNamedByKey(seek.Name) ? await Try(visit, rules, seek) : await Seek(visit, rules, seek, searcher);
    }

    async Task<RoomState> Seek(Visit visit, string rules, SeekRoom seek, Searcher? searcher)
    {
        for (string[] refused = []; ; )
        {
            // With other rules than the server's, a player only comes back to a room that they know.
            var way = rules != await Rules() ? new(seek.Name!, [], null, IsThere: true)
                : await Directory(rules, directory => directory.Seek(visit.Who, seek, searcher, refused));
            var left = Task.WhenAll(
                way.Left.Select((other, i) => Room(HeldRoom.KeyOf(rules, other),
                    room => room.Yield(visit, isForGood: i <= way.Left.Length - Limits.Seats.Account))));
            try
            {
                var entered = Enter(visit, Stay(rules, way.Room, visit), seek, way, way.As);
                await Task.WhenAll(entered, left);
                return await entered;
            }
            catch (CloudException changed) when (seek.Name == null && refused.Length < MostTries
                && (JoinFailure)changed.Code is JoinFailure.GameFull or JoinFailure.GameClosed or JoinFailure.GameDoesNotExist or JoinFailure.AlreadyJoined)
            {
                refused = [.. refused, way.Room];           // it has changed meanwhile, or the player comes from there
                if ((JoinFailure)changed.Code == JoinFailure.AlreadyJoined)
                    await Room(HeldRoom.KeyOf(rules, way.Room), room => room.Yield(visit, isForGood: false));
            }
        }
    }

    /// <summary>Only a player who opens a room uses up the allowance for new rooms.</summary>
    async Task<RoomState> Enter(Visit visit, string key, SeekRoom seek, Way way, Searcher? searcher)
    {
        // The room of a search ends with it.
        if (searcher != null || way.New == null) return await Come(way.New);
        if (way.IsThere || seek.Name != null)
            try { return await Come(null); }
            catch (CloudException none) when (none.Code == (int)JoinFailure.GameDoesNotExist) { }
        await Task.Delay(ledger.Wait(Limits.NewRooms, visit.Who, visit.House));
        bool isNew = false;
        try
        {
            var state = await Come(way.New);
            isNew = state.IsNew;
            return state;
        }
        finally
        {
            if (!isNew) ledger.Add(Limits.NewRooms, visit.Who, visit.House, -1);
        }

        Task<RoomState> Come(NewRoom? made) => Room(key, room => room.Enter(visit, seek, made, searcher));
    }

    /// <summary>Returns the list of rooms, the same for all for a moment. While the directory is away, it stays as it was.</summary>
    async Task<RoomListing> Look(string rules)
    {
        long now = (long)clock.GetElapsedTime(0).TotalMilliseconds;
        var seen = views.GetValueOrDefault(rules);
        if (seen == null || (seen.Rooms.IsCompleted && now - seen.At > Fresh))
        {
            var next = new Seen(now, Next(seen?.Rooms));
            if (views.Count > 100) views.Clear();
            views[rules] = next;
            if (seen == null) seen = next;
            else await Task.WhenAny(next.Rooms, Task.Delay((int)Fresh));
            if (next.Rooms.IsCompleted) seen = next;
        }
        return await seen.Rooms;

        async Task<RoomListing> Next(Task<RoomListing>? before)
        {
            try { return await Directory(rules, static directory => directory.Look()); }
            catch (CloudException) when (before is { IsCompletedSuccessfully: true }) { return await before; }
        }
    }

    Task<T> Directory<T>(string rules, Func<IRoomDirectory, Task<T>> ask) => silo.Ask(rules, ask);

    /// <summary>Asks a room, and charges the player for what it had to store and send.</summary>
    async Task<T> Room<T>(string key, Func<IRoomHost, Task<RoomAnswer<T>>> ask) => (await silo.Ask(key, ask)).Pay();

    Task Lose(string key, Visit visit) => silo.Ask<IRoomHost, bool>(key, async room =>
    {
        await room.Lose(visit);
        return true;
    });
}
