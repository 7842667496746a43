using System.Data.Common;
using System.Text.Json;
using System.Threading.Channels;

namespace Velmora.Server;

/// <summary>Rooms, in which players meet before and during a match: answers what they ask, and tells them what happens.</summary>
sealed class Rooms
{
    const int LongestNews = 6000;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>The nearest first, where all are as near.</summary>
    static readonly string[] regions = ["asia", "eu", "us", "sa", "cn"];

    /// <summary>What members hear who are connected to other machines.</summary>
    sealed record Told(string From, string[] Players, RoomNotice Notice);

    readonly Database database;
    readonly Players players;
    readonly Presences presences;
    readonly TimeProvider clock;
    readonly Attendance attendance;
    readonly RoomBook book;
    readonly Showcase showcase;
    readonly Doorkeeper door;
    readonly Channel<IReadOnlyList<(Member[] To, RoomNotice Notice)>> news = Channel.CreateUnbounded<IReadOnlyList<(Member[], RoomNotice)>>();

    public Rooms(Database database, Players players, Presences presences, TimeProvider clock)
    {
        (this.database, this.players, this.presences, this.clock) = (database, players, presences, clock);
        attendance = new(clock);
        book = new(database, clock) { Tell = all => news.Writer.TryWrite(all) };
        showcase = new(book);
        door = new(book, attendance, database.Machine);
    }

    /// <summary>Somebody looks for a room: soon he will want a match.</summary>
    public event Action? Sought;

    public void Open(Desk desk)
    {
        players.Gone += attendance.Lose;
        players.News.Hear<Told>(told =>
        {
            if (told.From != database.Machine) players.TellHere(told.Players, told.Notice);
        });
        desk.Opens<AskRegions, string[]>((_, _) => Task.FromResult(regions));
        desk.Answers<HearRooms, RoomNews>((who, hear) => Ask(hear.Guest, place => Hear(who, place, hear)));
        desk.Answers<SeekRoom, RoomState>((who, seek) =>
        {
            Sought?.Invoke();
            return Ask(seek.Guest, place => door.Seek(who, place, seek));
        });
        desk.Answers<LeaveRoom, bool>((who, leave) => Ask(leave.Guest, place =>
        {
            if (book.Find(place, leave.Room) is not { } room || room.Find(who) is not { } member || !member.Is(leave.Guest)) return false;
            if (leave.ComesBack) door.Drop(room, member);
            else door.Remove(room, member);
            return true;
        }));
        desk.Answers<WriteRoom, bool>((who, write) => Ask(write.Guest, place =>
        {
            var (room, member) = Own(who, place, write.Guest, write.Room);
            foreach (var one in write.Writes.Take(Limits.Writes))
            {
                if (one.Number <= member.Asked) continue;
                room.Write(member, one);
                member.Asked = one.Number;
            }
            return true;
        }));
        desk.Answers<FindInRooms, FoundPlayer[]>((_, find) => Ask(find.Guest, place => (FoundPlayer[])
        [
            .. find.Players.Take(Limits.Sought).Select(player =>
            {
                var room = book.Of(player).FirstOrDefault(r => r.Place == place && r.Find(player)!.Away == 0);
                return new FoundPlayer(player, room != null || presences.Of(player).IsOnline, room?.Name ?? "");
            })
        ]));
    }

    Task<T> Ask<T>(RoomGuest guest, Func<string, T> answer)
    {
        if (!regions.Contains(guest.Region)) throw new CloudException(Refused.NotFound, "there is no region " + guest.Region);
        Limits.Check(guest.Version, Limits.RoomKey, "a version");
        if (guest.NickName.Length > Limits.RoomKey) throw new CloudException(Refused.BadRequest, "nobody is called like that");
        attendance.Hear(guest);
        return book.Ask(() => answer(guest.Region + " " + guest.Version));
    }

    /// <summary>Where he is by himself: also when the others thought him gone.</summary>
    (HeldRoom, Member) Own(string who, string place, RoomGuest guest, string name)
    {
        if (book.Find(place, name) is not { } room || room.Find(who) is not { } member || !member.Is(guest)) throw new CloudException(Refused.Gone, "this player isn't in the room any more");
        if (member.Machine != database.Machine) (member.Machine, room.IsChanged) = (database.Machine, true);
        if (member.Away != 0) room.Come(member);
        return (room, member);
    }

    RoomNews Hear(string who, string place, HearRooms hear)
    {
        var view = showcase.Of(place);
        RoomChange[] changes = [];
        if (hear.Room != null)
        {
            var (room, _) = Own(who, place, hear.Guest, hear.Room);
            changes = room.After(hear.After) ?? throw new CloudException(Refused.Gone, "too much has happened in the room since then");
        }
        return new(view.Lobbies, changes, view.Number, hear.List == null || hear.List == view.Number ? null : view.Rooms);
    }

    public async Task Run(Action<string> log, CancellationToken end)
    {
        var telling = TellAll(end);
        while (!end.IsCancellationRequested)
        {
            await Task.Delay(pause, clock, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
            attendance.Forget();
            if (end.IsCancellationRequested || book.Rooms.Count == 0) continue;
            try { await book.Ask(Tidy); }
            catch (DbException fault) { log("Nobody looks after the rooms for a moment: " + fault.Message); }
        }
        await telling;
    }

    /// <summary>Looks who has gone without a word, and whom or what nobody waits for any longer.</summary>
    async Task<bool> Tidy(Work work)
    {
        var lost = new HashSet<string>();
        foreach (var machine in book.Rooms.SelectMany(r => r.Present).Select(m => m.Machine).Distinct().ToArray())
            try
            {
                if (!await database.IsRunning(work, machine)) lost.Add(machine);
            }
            catch (CloudException) { }              // nobody can say yet
        foreach (var room in book.Rooms.ToArray())
        {
            foreach (var member in room.Members.ToArray())
            {
                if (lost.Contains(member.Machine) && member.Away == 0)
                {
                    attendance.Expect(member);
                    (member.Machine, room.IsChanged) = (database.Machine, true);
                }
                if (member.Away == 0 && member.Machine == database.Machine && attendance.IsGone(member)) door.Drop(room, member);
                else if (member.Away != 0 && book.Now - member.Away > room.Options.PlayerTtl) door.Remove(room, member, member.Away + room.Options.PlayerTtl);
            }
            if (room.Members.Count == 0 && book.Now - room.EmptySince > room.Options.EmptyRoomTtl) book.Close(room);
        }
        return true;
    }

    async Task TellAll(CancellationToken end)
    {
        try
        {
            await foreach (var all in news.Reader.ReadAllAsync(end))
                foreach (var (to, notice) in all)
                {
                    string[] users = [.. to.Select(m => m.User)];
                    players.TellHere(users, notice);
                    if (to.Any(m => m.Machine != database.Machine)) _ = Pass(new(database.Machine, users, notice));
                }
        }
        catch (OperationCanceledException) { }
    }

    /// <summary>A large notice only says that there is something: then the clients ask.</summary>
    async Task Pass(Told told)
    {
        if (JsonSerializer.SerializeToUtf8Bytes(told, CloudJson.Options).Length > LongestNews) told = told with { Notice = told.Notice with { Changes = [] } };
        try { await players.News.Say(told); }
        catch (DbException) { }                     // they ask by themselves, a little later
    }
}
