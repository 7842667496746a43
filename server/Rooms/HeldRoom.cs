using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A room with all that is in it, as it is stored. Whatever happens in it gets a number.</summary>
sealed class HeldRoom
{
    /// <summary>Somebody whose connection was broken may still ask for changes: of so many characters, and for so many milliseconds.</summary>
    const int Kept = 60_000, KeptFor = 20_000;

    /// <summary>Milliseconds in which a master can show that he does something.</summary>
    const int Turn = 2500;

    public required string Name { get; init; }

    /// <summary>Only those who come from there see it: a region and a version of the game.</summary>
    public required string Place { get; init; }

    /// <summary>Found by filters alone; it is in no list.</summary>
    public bool IsFiltered { get; init; }
    public required RoomOptions Options { get; init; }
    public Properties Properties { get; init; } = [];
    public List<Member> Members { get; init; } = [];
    public List<RoomChange> Changes { get; init; } = [];

    /// <summary>Seats for players who haven't come yet, each with the number of the member who keeps it for him.</summary>
    public Dictionary<string, int> Reserved { get; init; } = [];
    public bool IsVisible { get; set; }
    public int Entered { get; set; }
    public int Master { get; set; }

    /// <summary>Of its last change. It begins with a time, and so behind that of an earlier room with the same name.</summary>
    public long Number { get; set; }

    /// <summary>The number that the room had a while ago, and when that was.</summary>
    public long Old { get; set; }
    public long OldSince { get; set; }

    /// <summary>Of the changes that are kept.</summary>
    public int Weight { get; set; }

    /// <summary>Since when nobody has a place in it.</summary>
    public long EmptySince { get; set; }

    /// <summary>It isn't stored yet as it is now.</summary>
    [JsonIgnore] public bool IsChanged { get; set; }

    /// <summary>Those who look for a room don't know it yet as it is now.</summary>
    [JsonIgnore] public bool IsSeenAnew { get; set; }

    /// <summary>Members have heard of everything up to here.</summary>
    [JsonIgnore] public long Told { get; set; }
    [JsonIgnore] public string Key => KeyOf(Place, Name);

    public static string KeyOf(string place, string name) => place + "\n" + name;

    [JsonIgnore] public Properties Listed => listed ??= Options.Listed(Properties);
    Properties? listed;

    [JsonIgnore] public bool IsLocked => InRoom.IsLocked(Properties);

    /// <summary>What others call it. The name of a locked one would open it.</summary>
    string Sign => IsLocked ? $"{Outside}" : Name;
    public Guid Outside { get; init; } = Guid.NewGuid();

    [JsonIgnore] public IEnumerable<Member> Present => Members.Where(m => m.Away == 0);

    public Sight See(bool isClosed = false) => new(Name, Sign, Number, isClosed, IsVisible, IsFiltered, Options.MaxPlayers, Listed,
        [.. Members.Select(m => new Seat(m.User, m.Program, m.Run, m.Asked, m.Away != 0))], [.. Reserved.Select(r => new KeptSeat(r.Key, Members.Find(m => m.Number == r.Value)?.User ?? ""))]);

    public Member? Find(string user)
    {
        foreach (var member in Members)
            if (member.User == user) return member;
        return null;
    }

    /// <summary>For a player together with friends, some of whom may be there, or expected.</summary>
    public bool HasSeats(string user, string[] friends)
    {
        int free = Options.MaxPlayers - Members.Count - Reserved.Count;
        if (free > friends.Length) return true;
        foreach (var friend in friends)
            if (IsAwaited(friend)) free++;
        return free >= friends.Length + (IsAwaited(user) ? 0 : 1);
    }

    bool IsAwaited(string user) => Reserved.ContainsKey(user) || Find(user) != null;

    public void Reserve(Member by, IEnumerable<string> friends)
    {
        foreach (var friend in friends)
            if (Find(friend) == null) Reserved[friend] = by.Number;
        IsSeenAnew = true;
    }

    public void Come(Member member)
    {
        if (!Members.Contains(member))
        {
            member.Number = ++Entered;
            Members.Add(member);
            Reserved.Remove(member.User);
        }
        (member.Away, EmptySince) = (0, 0);
        Appoint();
        IsSeenAnew = true;
        Add(new PlayerCame(Show(member), Master));
        GiveSeats();
    }

    public void Drop(Member member, long now)
    {
        member.Away = now;
        Appoint();
        IsSeenAnew = true;
        Add(new PlayerWent(member.Number, ComesBack: true, Master));
    }

    public void Remove(Member member, long now)
    {
        Members.Remove(member);
        foreach (var (friend, _) in Reserved.Where(r => r.Value == member.Number).ToArray()) Reserved.Remove(friend);
        if (Members.Count == 0) EmptySince = now;
        Appoint();
        IsSeenAnew = true;
        Add(new PlayerWent(member.Number, ComesBack: false, Master));
        GiveSeats();
    }

    void GiveSeats()
    {
        if (Places.Seat(this) is not { } seats) return;
        Properties.Take(seats);
        Add(new PropertiesWritten(0, seats, By: 0, Write: 0));
    }

    /// <summary>Where strangers look for a match its master begins it. If he doesn't, whoever says so takes his place.</summary>
    long masterSince = Environment.TickCount64;

    /// <summary>The master is always somebody who is there, if there is anybody.</summary>
    void Appoint()
    {
        if (Present.All(m => m.Number != Master)) Master = Present.FirstOrDefault()?.Number ?? Master;
    }

    public void Write(Member by, RoomWrite write)
    {
        if (write.IsVisible is { } visible)
        {
            IsVisible = visible;
            IsSeenAnew = true;
            Add(new RoomShown(visible));
        }
        if (write.IsLead && IsFiltered && !Properties.Get(InRoom.HasBegun) && Environment.TickCount64 - masterSince > Turn && Master != by.Number)
        {
            (Master, masterSince) = (by.Number, Environment.TickCount64);
            Add(new MasterMoved(Master));
        }
        if (write.Set is not { } set) return;
        var about = Members.Find(m => m.Number == write.Player);
        if (write.Player != 0 && about == null) return;             // he has left meanwhile
        set = about == null ? Places.Answer(this, set) : Places.Answer(this, about, set);
        var properties = about?.Properties ?? Properties;
        if (about == null && set.Has(InRoom.Mode) && set.Get(InRoom.Mode) != properties.Get(InRoom.Mode)) throw new CloudException(Refused.Forbidden, "a room stays what it was opened for");
        var all = properties.Copy();
        all.Take(set);
        if (set.Size > Properties.MostAtOnce || all.Size > Properties.Most) throw new CloudException(Refused.TooLarge, "this is too much for a room");
        properties.Take(set);
        if (write.Player == 0 && set.Any(p => Options.LobbyProperties.Contains(p.Key))) (listed, IsSeenAnew) = (null, true);
        Add(new PropertiesWritten(write.Player, set, by.Number, write.Number));
    }

    void Add(RoomChange change)
    {
        Changes.Add(change with { Number = ++Number });
        Weight += Weigh(change);
        int gone = 0;
        while (Weight > Kept) Weight -= Weigh(Changes[gone++]);
        Changes.RemoveRange(0, gone);
        IsChanged = true;
    }

    static int Weigh(RoomChange change) => 50 + ((change as PropertiesWritten)?.Set.Size ?? 0);

    /// <summary>As it is stored: without what nobody asks for any more.</summary>
    public string Write(long now)
    {
        if (now - OldSince > KeptFor)
        {
            Changes.RemoveAll(c => c.Number <= Math.Min(Old, Told));
            Weight = Changes.Sum(Weigh);
            (Old, OldSince) = (Number, now);
        }
        return JsonSerializer.Serialize(this, CloudJson.Options);
    }

    /// <summary>What came after a number; null: that is too long ago.</summary>
    public RoomChange[]? After(long number) => Number - number <= Changes.Count ? [.. Changes.SkipWhile(c => c.Number <= number)] : null;

    public RoomState For(Member member, bool isNew = false) =>
        new(Name, Options.MaxPlayers, IsVisible, Properties.Copy(), [.. Members.Select(Show)], Master, member.Number, Number, isNew);

    RoomMember Show(Member member) => new(member.Number, Options.PublishUserId ? member.User : "", member.NickName, member.Away != 0, member.Properties.Copy());
}

/// <summary>Somebody with a place in a room.</summary>
sealed class Member
{
    /// <summary>Milliseconds. A client asks every five seconds. One whose connection has broken comes back at once, or not.</summary>
    const long LongestSilence = 15_000, LongestBreak = 3000;

    public required string User { get; init; }
    public Properties Properties { get; init; } = [];
    public int Number { get; set; }
    public string NickName { get; set; } = "";

    /// <summary>The client that he sits at, and the address of the machine that it asks.</summary>
    public Guid Program { get; set; }
    public int Run { get; set; }
    public string Machine { get; set; } = "";

    /// <summary>The number of the last thing that his client has asked, and that is done.</summary>
    public long Asked { get; set; }

    /// <summary>Since when he is away; 0: he is there.</summary>
    public long Away { get; set; }

    long heard, lostUntil;

    /// <summary>His connection has broken, and he may sit down at another client.</summary>
    [JsonIgnore] public bool IsLost => lostUntil > 0;

    public bool Is(RoomGuest guest) => Program == guest.Program && Run == guest.Run;

    public void Sit(RoomGuest guest, string machine)
    {
        (NickName, Program, Run) = (guest.NickName, guest.Program, guest.Run);
        Machine = machine;
    }

    public void Hear(long now) => (heard, lostUntil) = (now, 0);

    public void Lose(long now) => lostUntil = now + LongestBreak;

    /// <summary>His machine or the room's is gone. He has yet to notice, and to find another.</summary>
    public void Expect(long now) => (heard, lostUntil) = (now, now + LongestSilence);

    public bool IsGone(long now) => now - heard > LongestSilence || (IsLost && now > lostUntil);
}
