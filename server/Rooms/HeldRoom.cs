using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A room with all that is in it, as it is stored. Whatever happens in it gets a number.</summary>
sealed class HeldRoom
{
    /// <summary>
    /// Somebody whose connection was broken may still ask for changes: of so many bytes, and for so many milliseconds after he was
    /// given up.
    /// </summary>
    const int Kept = 80_000, KeptFor = 20_000;

    const int MostInvited = 100;

    /// <summary>Milliseconds in which somebody reads that he can't stay.</summary>
    public const long Farewell = 5000;

    public required string Name { get; init; }

    /// <summary>The fingerprint of those by which its members play. Nobody else sees it.</summary>
    [JsonPropertyName("Place")] public required string Rules { get; init; }

    /// <summary>Null unless a match is searched here: then it is in no list, and its players don't decide about it.</summary>
    public Matchmaker? Search { get; init; }

    /// <summary>Where the friends of this room search.</summary>
    public string SearchRoom { get; set; } = "";

    /// <summary>Other rooms that are to hear who has stopped a search.</summary>
    [JsonIgnore] public List<(string Room, string Who)> Stops { get; } = [];

    /// <summary>
    /// Its own, also if another one was called the same before: by it one finds its match. And by it strangers call a locked one, whose
    /// name would open it.
    /// </summary>
    public Guid Id { get; init; } = Guid.NewGuid();

    public required RoomOptions Options { get; init; }
    public Properties Properties { get; init; } = [];
    public List<Member> Members { get; init; } = [];
    public List<RoomChange> Changes { get; init; } = [];
    public RoomWords Words { get; init; } = new();

    /// <summary>Who may come into a room of friends: whom one of them has called, and who was in it.</summary>
    public List<string> Invited { get; init; } = [];

    /// <summary>Seats for players who haven't come yet, each with the number of the member who keeps it for him.</summary>
    public Dictionary<string, int> Reserved { get; init; } = [];
    public bool IsVisible { get; set; }
    public int Entered { get; set; }

    /// <summary>The account of who leads the room, also while he is away; and who decides at the moment.</summary>
    public string Leader { get; set; } = "";
    public int Master { get; set; }

    /// <summary>Of its last change. It begins behind that of an earlier room with the same name.</summary>
    public long Number { get; set; }

    /// <summary>Of the changes that are kept.</summary>
    public int Weight { get; set; }

    /// <summary>Since when nobody is in it.</summary>
    public long EmptySince { get; set; }

    /// <summary>It isn't stored yet as it is now.</summary>
    [JsonIgnore] public bool IsChanged { get; set; }

    /// <summary>Those who look for a room don't know it yet as it is now.</summary>
    [JsonIgnore] public bool IsSeenAnew { get; set; }

    /// <summary>Members have heard of everything up to here.</summary>
    [JsonIgnore] public long Told { get; set; }

    public static string KeyOf(string rules, string name) => rules + "\n" + name;

    [JsonIgnore] public Properties Listed => listed ??= Options.Listed(Properties);
    Properties? listed;

    [JsonIgnore] public bool IsLocked => InRoom.IsLocked(Properties);
    [JsonIgnore] public bool IsOfFriends => Properties.Get(InRoom.Kind) == InRoom.OfFriends;

    /// <summary>What others call it.</summary>
    [JsonIgnore] public string Sign => IsLocked ? $"{Id}" : Name;

    [JsonIgnore] public IEnumerable<Member> Present => Members.Where(m => m.Away == 0);

    public Sight See(bool isClosed = false) =>
        new(Name, Sign, Number, isClosed, IsVisible, Search?.See(this), Options.MaxPlayers, Listed, Present.FirstOrDefault()?.House ?? "",
        [.. Members.Select(m => new RoomSeat(m.User, m.Program, m.Run, m.Asked, m.Away != 0, m.Searcher?.House ?? ""))],
        [.. Reserved.Select(r => new KeptSeat(r.Key, Members.Find(m => m.Number == r.Value)?.User ?? ""))],
        Search is { Drawn.Length: > 0 } ? new([.. Search.Drawn.Select(static one => one.Player)], Search.Due) : null);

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

    public bool Admits(string who) => !IsOfFriends || Invited.Contains(who);

    public void Invite(string who)
    {
        if (!IsOfFriends || Invited.Contains(who)) return;
        if (Invited.Count >= MostInvited) Invited.RemoveRange(0, Invited.Count + 1 - MostInvited);          // its maker may have called more at once
        Invited.Add(who);
        IsChanged = true;
    }

    public void Come(Member member)
    {
        Invite(member.User);
        if (!Members.Contains(member))
        {
            Search?.Greet(this, member);
            (member.Number, member.Confirmed) = (++Entered, Words.Away.Remove(member.User, out long heard) ? heard : Number);
            Members.Add(member);
            Reserved.Remove(member.User);
        }
        (member.Away, member.HasLeft, EmptySince) = (0, false, 0);
        Appoint();
        IsSeenAnew = true;
        Add(new PlayerCame(Show(member) with { Properties = [] }, Master));              // all know what he has: he has written it here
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
        if (Properties.Get(InRoom.IsSearching) && Properties.Get(InRoom.LineUp).Contains(member.User)) Words.Away[member.User] = Number;
        foreach (var (friend, _) in Reserved.Where(r => r.Value == member.Number).ToArray()) Reserved.Remove(friend);
        if (Members.Count == 0) EmptySince = now;
        Appoint();
        IsSeenAnew = true;
        Add(new PlayerWent(member.Number, ComesBack: false, Master));
        GiveSeats();
        Search?.Lose(this, member.User, member.Searcher);
    }

    /// <summary>Whom its leader doesn't want any more: his game has read it, and goes by itself.</summary>
    public void SendOut(long now)
    {
        if (!IsOfFriends || Properties.Get(InRoom.SentOut) is not { Length: > 0 } sentOut) return;
        Invited.RemoveAll(sentOut.Contains);
        foreach (var member in Members.Where(member => sentOut.Contains(member.User) && now - member.Since > Farewell).ToArray()) Remove(member, now);
    }

    void GiveSeats()
    {
        if (RoomRights.Seat(this) is { } seats) Say(seats);
    }

    /// <summary>What the room itself decides.</summary>
    /// <param name="about">a player; null: the room</param>
    public void Say(Properties news, Member? about = null)
    {
        (about?.Properties ?? Properties).Take(news);
        IsSeenAnew = true;
        Add(new PropertiesWritten(about?.Number ?? 0, news, By: 0, Write: 0));
    }

    public void Show(bool visible)
    {
        (IsVisible, IsSeenAnew) = (visible, true);
        Add(new RoomShown(visible));
    }

    /// <summary>
    /// The master is always somebody who is there, if there is anybody: the leader as soon as he is back, be it from a match that his friends have left
    /// before him. Another one leads only when he has gone home.
    /// </summary>
    void Appoint()
    {
        var master = Present.FirstOrDefault(m => m.User == Leader) ?? Present.FirstOrDefault(m => m.Number == Master) ?? Present.FirstOrDefault();
        if (master == null) return;
        Master = master.Number;
        if (Find(Leader) == null && !Words.Away.ContainsKey(Leader)) Leader = master.User;
    }

    /// <summary>
    /// Who decides whom the others hear: the leader, also while his line is broken or all search. Whoever has gone on from a match alone may never come
    /// back, and has no say against his friends' guests.
    /// </summary>
    [JsonIgnore] public string Host => Members.Count == 0 || Find(Leader) != null ? Leader : Members.Find(m => m.Number == Master)?.User ?? Leader;

    /// <summary>
    /// Nobody comes back to it. Where friends search from here it stays until they have played: by its name somebody else who was once called here
    /// could open it before them.
    /// </summary>
    public bool IsOver(long now) => Members.Count == 0 && now - EmptySince
        >= (SearchRoom != "" && Properties.Get(InRoom.IsSearching) ? RoomStore.Kept.TotalMilliseconds : Options.EmptyRoomTtl);

    /// <summary>
    /// Its match is over, and by its key its players may begin the next one. Who waits here for that reads that nobody plays any more; who hasn't gone
    /// by the second time doesn't look.
    /// </summary>
    public void End(long now)
    {
        var players = Members.Where(static m => m.Properties.Get(InPlayer.Side, InPlayer.Watches) != InPlayer.Watches).ToArray();
        foreach (var player in players) Say(new() { { InPlayer.Side, InPlayer.Watches } }, player);
        if (IsVisible) Show(false);
        if (players.Length > 0) return;
        foreach (var member in Members.ToArray()) Remove(member, now);
        EmptySince = 0;                                         // nobody is waited for
    }

    /// <summary>He doesn't search with his friends, or not any more: it is over for them.</summary>
    public void Stop(string who)
    {
        if (Search != null) Search.Lose(this, who);
        else if (Properties.Get(InRoom.IsSearching) && Properties.Get(InRoom.LineUp).Contains(who)) Say(EndSearch(who));
    }

    /// <summary>His friends hear of it where they search.</summary>
    /// <returns>what changes here</returns>
    public Properties EndSearch(string who)
    {
        if (SearchRoom != "") Stops.Add((SearchRoom, who));
        SearchRoom = "";
        return new() { { InRoom.IsSearching, false }, { InRoom.LineUp, [] } };
    }

    public void Write(Member by, RoomWrite write, long now)
    {
        if (write.IsVisible is { } visible && Search == null && by.Number == Master) Show(visible);
        if (write.Set is not { } set) return;
        var about = Members.Find(m => m.Number == write.Player);
        if (write.Player != 0 && about == null) return;             // he has left meanwhile
        set = about == null ? RoomRights.AnswerOfRoom(this, by, set, now) : RoomRights.Answer(this, by, about, set);
        if (about == null && set.Count == 0) return;
        var properties = about?.Properties ?? Properties;
        if (about == null && set.Any(p => lasting.Contains(p.Key) && !Equals(p.Value, properties[p.Key])))
            throw new CloudException(Refused.Forbidden, "a room stays what it was opened for");
        var all = properties.Copy();
        all.Take(set);
        if (all.Size > Properties.Most || about == null && Options.Listed(all).Size > Limits.Line)
            throw new CloudException(Refused.TooLarge, "this is too much for a room");
        properties.Take(set);
        if (write.Player == 0 && set.Any(p => Options.LobbyProperties.Contains(p.Key))) (listed, IsSeenAnew) = (null, true);
        Add(new PropertiesWritten(write.Player, set, by.Number, write.Number));
        if (about == by) Words.Hear(by, set, Number);
    }

    static readonly string[] lasting = [InRoom.Mode.Name, InRoom.Kind.Name, InRoom.Lock.Name];

    void Add(RoomChange change)
    {
        Changes.Add(change with { Number = ++Number });
        Weight += Weigh(Changes[^1]);
        while (Weight > Kept) Forget(1);
        IsChanged = true;
    }

    void Forget(int changes)
    {
        if (changes == Changes.Count) Weight = 0;                        // nearly always: to weigh takes longer than to forget
        else foreach (var change in Changes.Take(changes)) Weight -= Weigh(change);
        Changes.RemoveRange(0, changes);
    }

    /// <summary>As it will be told and stored, whatever it is.</summary>
    static int Weigh(RoomChange change) => JsonSerializer.SerializeToUtf8Bytes(change, CloudJson.Options).Length;

    /// <summary>
    /// As it is stored: without what nobody asks for any more. Where many come and go, that is nearly all, and the room is
    /// written each time.
    /// </summary>
    public string Write(long now)
    {
        long known = Told;
        foreach (var member in Members)
            if (member.Away == 0 || now - member.Away < KeptFor) known = Math.Min(known, member.Knows);
        int gone = Changes.FindIndex(c => c.Number > known);
        Forget(gone < 0 ? Changes.Count : gone);
        Words.Forget(Members);
        return JsonSerializer.Serialize(this, CloudJson.Options);
    }

    /// <summary>What came after a number; null: that is too long ago.</summary>
    public RoomChange[]? After(long number) => Number - number <= Changes.Count ? [.. Changes.SkipWhile(c => c.Number <= number)] : null;

    public RoomState For(Member member, bool isNew = false)
    {
        member.Knows = Number;
        return new(Name, Options.MaxPlayers, IsVisible, Properties.Copy(), [.. Members.Select(Show)], Master, member.Number, Number, isNew)
        {
            Missed = Words.For(member)
        };
    }

    RoomMember Show(Member member) => new(member.Number, member.User, member.NickName, member.Away != 0, member.Properties.Copy());
}
