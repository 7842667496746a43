/*
 * Decides on requests to enter a room, and keeps rooms and book in step when players come and go.
 * Seek first settles where the client already is, then finds or makes a room and passes it to
 * Join, which seats the player and returns the room's state. Drop either keeps a player's place
 * for a while or leaves it to Remove, which frees it in both room and book. Checks and changes are
 * separate steps without a lock, so calls must come one at a time.
 */
namespace Velmora.Server;

/// <summary>Who gets into which room, and how he leaves it. To be asked in the book's line only.</summary>
sealed class Doorkeeper(RoomBook book, Attendance attendance, string machine)
{
    public RoomState Seek(string who, string place, SeekRoom seek)
    {
        if (Current(who, seek.Guest) is var (old, member))
        {
            // Join has stored the number of the last request. If that is 7, a request 7 or lower
            // gets the current state again and changes nothing, while 8 counts as a new wish.
            if (member.Asked >= seek.Number) return old.For(member, isNew: member.Number == 1);          // asked twice
            if (old.Place == place && old.Name == seek.Name) throw Refuse(JoinFailure.AlreadyJoined, "this client is in the room");
            // Whoever asks for another room gives up his place at once, even if the room would
            // keep it for players who drop out.
            Remove(old, member);
        }
        // The player's older seats are dropped if they come from the same program or their
        // connection is lost. The loop needs a copy, because Drop can unseat him meanwhile.
        foreach (var room in book.Of(who).ToArray())
            if (room.Find(who) is { Away: 0 } earlier && (earlier.Program == seek.Guest.Program || attendance.IsLost(earlier))) Drop(room, earlier);
        string[] friends = [.. (seek.Search?.ExpectedUsers ?? []).Where(f => f.Length > 0 && f != who).Distinct().Take(Limits.Expected)];
        switch (seek.How)
        {
            case Seeking.Join or Seeking.Rejoin: return Join(Known(place, seek.Name), who, seek, friends);
            case Seeking.JoinOrCreate when seek.Name != null && book.Find(place, seek.Name) is { } known: return Join(known, who, seek, friends);
            // The search runs as part of the case's condition. If it finds nothing, JoinRandom is
            // refused by the next case and JoinRandomOrCreate goes on to the default, so the order
            // of the cases matters.
            case Seeking.JoinRandom or Seeking.JoinRandomOrCreate when Search(who, place, seek.Search ?? throw Wrong("a search is missing"), friends) is { } found:
                return Join(found, who, seek, friends);
            case Seeking.JoinRandom: throw Refuse(JoinFailure.GameDoesNotExist, "there is no such room");
            default: return Join(Make(place, seek), who, seek, friends, isNew: true);
        }
    }

    /// <summary>Where the same client is: a repeated question, or one whose answer it hasn't heard.</summary>
    (HeldRoom, Member)? Current(string who, RoomGuest guest)
    {
        // Away is 0 while the player is in the room. Otherwise only his place is kept.
        foreach (var room in book.Of(who))
            if (room.Find(who) is { Away: 0 } member && member.Is(guest)) return (room, member);
        return null;
    }

    HeldRoom Known(string place, string? name) => (name == null ? null : book.Find(place, name)) ?? throw Refuse(JoinFailure.GameDoesNotExist, "there is no such room");

    HeldRoom? Search(string who, string place, RoomSearch search, string[] friends)
    {
        var filter = search.Filter == null ? null : new RoomFilter(search.Filter);
        // Searches with a filter only see rooms made with one, and the others only rooms without.
        // MaxPlayers 0 accepts any size. Rooms that keep a place for the player are left out,
        // because Join lets him return there only by Rejoin.
        var open = book.Rooms.Where(r => r.IsOpen && r.Place == place && r.IsFiltered == (filter != null) && (search.MaxPlayers == 0 || r.Options.MaxPlayers == search.MaxPlayers)
            && r.HasSeats(who, friends) && r.Find(who) == null);
        return filter != null ? filter.Find(open) : open.FirstOrDefault(r => search.Expected is not { } expected || expected.All(e => Equals(r.Listed[e.Key], e.Value)));
    }

    HeldRoom Make(string place, SeekRoom seek)
    {
        if (seek.Options is not { } options) throw Wrong("it isn't said what the room is to be like");
        if (options.MaxPlayers is < 1 or > Limits.Players) throw Wrong($"a room has 1 to {Limits.Players} players");
        if (options.Properties.Size > Properties.Most || options.LobbyProperties.Sum(p => p.Length) > Properties.MostAtOnce) throw Wrong("this is too much for a room");
        string name = Limits.Check(seek.Name ?? Guid.NewGuid().ToString(), Limits.RoomKey, "a room's name");
        if (book.Find(place, name) != null) throw Refuse(JoinFailure.GameIdAlreadyExists, "there is such a room already");
        // Negative waiting times become 0 and long ones are cut to Limits.Wait. The room isn't in
        // the book yet.
        return new()
        {
            Name = name, Place = place, IsFiltered = seek.Search?.Filter != null, IsVisible = options.IsVisible, Properties = options.Properties,
            Options = options with { Properties = [], PlayerTtl = Math.Clamp(options.PlayerTtl, 0, Limits.Wait), EmptyRoomTtl = Math.Clamp(options.EmptyRoomTtl, 0, Limits.Wait) }
        };
    }

    RoomState Join(HeldRoom room, string who, SeekRoom seek, string[] friends, bool isNew = false)
    {
        var member = room.Find(who);
        if (member is { Away: 0 }) throw Refuse(JoinFailure.JoinFailedFoundActiveJoiner, "this player is still in the room");
        if (member == null && seek.How == Seeking.Rejoin) throw Refuse(JoinFailure.JoinFailedWithRejoinerNotFound, "this player has no place in the room");
        if (member != null && seek.How != Seeking.Rejoin) throw Refuse(JoinFailure.JoinFailedFoundInactiveJoiner, "this player has a place in the room, to which he can come back");
        // A returning player already has his place, so only new ones need a free seat.
        if (member == null && !room.HasSeats(who, friends)) throw Refuse(JoinFailure.GameFull, "the room is full");
        member ??= new() { User = who };
        member.Sit(seek.Guest, machine);
        member.Asked = seek.Number;
        room.Come(member);
        room.Reserve(member, friends);
        // A new room enters the book only after its first member sits in it, so a refusal above
        // leaves no empty room behind.
        if (isNew) book.Add(room);
        else book.Seat(who, room);
        // With this room, the player keeps at most Limits.Places. If that were 3 and he had four
        // others, the first two in the book's order would be removed.
        foreach (var other in book.Of(who).Where(r => r != room).SkipLast(Limits.Places - 1).ToArray()) Remove(other, other.Find(who)!);
        return room.For(member, isNew);
    }

    /// <summary>His place stays his for a while, if the room wants it so.</summary>
    public void Drop(HeldRoom room, Member member)
    {
        // Dropping somebody who is already away changes nothing, so his waiting time doesn't start
        // anew.
        if (room.Options.PlayerTtl == 0) Remove(room, member);
        else if (member.Away == 0) room.Drop(member, book.Now);
    }

    public void Remove(HeldRoom room, Member member, long? when = null)
    {
        room.Remove(member, when ?? book.Now);
        book.Unseat(member.User, room);
        // A room with an EmptyRoomTtl stays in the book when its last member leaves.
        if (room.Members.Count == 0 && room.Options.EmptyRoomTtl == 0) book.Close(room);
    }

    static CloudException Refuse(JoinFailure why, string message) => new((int)why, message);
    static CloudException Wrong(string why) => Refuse(JoinFailure.InvalidOperation, why);
}
