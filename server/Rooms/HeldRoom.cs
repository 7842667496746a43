using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A room with everything in it, as it is stored. Its number grows with each change, so members know which state is newer.</summary>
sealed class HeldRoom
{
    const int MaxInvited = 100, MaxWords = 30;

    /// <summary>Milliseconds in which a player reads that they can't stay.</summary>
    public const long Farewell = 5000;

    /// <param name="OnlyFor">the account that may read it; null: all who were in the room when it was said</param>
    public sealed record HeldWord(RoomWord Word, string? OnlyFor = null);

    public required string Name { get; init; }

    /// <summary>The fingerprint of the members' rules. Nobody else sees the room.</summary>
    [JsonPropertyName("Place")] public required string Rules { get; init; }

    /// <summary>Null unless a match is searched here. Such a room is in no list, and its players don't decide about it.</summary>
    public Matchmaker? Search { get; init; }

    /// <summary>The room in which the friends of this room search.</summary>
    public string SearchRoom { get; set; } = "";

    /// <summary>Players who have stopped a search, and the rooms that must hear of it.</summary>
    [JsonIgnore] public List<(string Room, string Who)> Stops { get; } = [];

    /// <summary>
    /// Unique, even if another room had the same name before. Its match is found by it, and strangers call a locked room by it, because the name would
    /// open the room.
    /// </summary>
    public Guid Id { get; init; } = Guid.NewGuid();

    public required RoomOptions Options { get; init; }
    public Properties Properties { get; init; } = [];
    public List<Member> Members { get; init; } = [];

    /// <summary>The last words that were said, the newest last.</summary>
    public List<HeldWord> Said { get; init; } = [];

    /// <summary>Friends who have left to search together, and the number of the room at that moment. They come back, and read what was said since.</summary>
    public Dictionary<string, long> Searching { get; init; } = [];

    /// <summary>Players who may enter a room of friends: those who were invited, and those who were in it.</summary>
    public List<string> Invited { get; init; } = [];

    public bool IsVisible { get; set; }
    public int Entered { get; set; }

    /// <summary>The account that leads the room, even while it is away, and the member who decides at the moment.</summary>
    public string Leader { get; set; } = "";
    public int Master { get; set; }

    /// <summary>The number of the last change. It begins behind that of an earlier room with the same name.</summary>
    public long Number { get; set; }

    /// <summary>When the last member left, in Unix milliseconds.</summary>
    public long EmptySince { get; set; }

    /// <summary>The room has changed since it was stored.</summary>
    [JsonIgnore] public bool IsChanged { get; set; }

    /// <summary>The directory doesn't know the room yet as it is now.</summary>
    [JsonIgnore] public bool IsSeenAnew { get; set; }

    public static string KeyOf(string rules, string name) => rules + "\n" + name;

    [JsonIgnore] public Properties Listed => listed ??= Options.Listed(Properties);
    Properties? listed;

    [JsonIgnore] public bool IsLocked => InRoom.IsLocked(Properties);
    [JsonIgnore] public bool IsOfFriends => Properties.Get(InRoom.Kind) == InRoom.OfFriends;

    /// <summary>What strangers call it.</summary>
    [JsonIgnore] public string Sign => IsLocked ? $"{Id}" : Name;

    [JsonIgnore] public IEnumerable<Member> Present => Members.Where(m => m.Away == 0);

    public Sight See(bool isClosed = false) =>
        new(Name, Sign, Number, isClosed, IsVisible, Search?.See(this), Options.MaxPlayers, Listed, Present.FirstOrDefault()?.House ?? "",
        [.. Members.Select(m => new RoomSeat(m.User, m.Program, m.Run, m.Asked, m.Away != 0, m.Searcher?.House ?? ""))],
        Search is { Drawn.Length: > 0 } ? new([.. Search.Drawn.Select(static one => one.Player)], Search.Due) : null);

    public Member? Find(string user)
    {
        foreach (var member in Members)
            if (member.User == user) return member;
        return null;
    }

    /// <summary>Returns whether a player fits in together with friends. Some of them may have their seats already.</summary>
    public bool HasSeats(string user, string[] friends) =>
        Members.Count + friends.Append(user).Count(one => Find(one) == null) <= Options.MaxPlayers;

    /// <summary>Gives seats to the friends with whom a player searches. They are away until they come.</summary>
    public void Expect(Member first, long now)
    {
        if (Properties.Get(InRoom.HasBegun)) return;
        string[] friends = first.Searcher?.Friends ?? [];
        foreach (string friend in friends.Where(friend => Find(friend) == null))
            Members.Add(new()
            {
                Number = ++Entered, User = friend, Since = now, Away = now, HearsFrom = Number,
                Searcher = first.Searcher! with { Friends = [first.User, .. friends.Where(other => other != friend)] }
            });
    }

    public bool Admits(string who) => !IsOfFriends || Invited.Contains(who);

    public void Invite(string who)
    {
        if (!IsOfFriends || Invited.Contains(who)) return;
        if (Invited.Count >= MaxInvited) Invited.RemoveRange(0, Invited.Count + 1 - MaxInvited);            // its maker may have invited more at once
        Invited.Add(who);
        IsChanged = true;
    }

    public void Come(Member member)
    {
        Invite(member.User);
        if (!Members.Contains(member))
        {
            Search?.Greet(this, member);
            (member.Number, member.HearsFrom) = (++Entered, Searching.Remove(member.User, out long left) ? left : Number);
            Members.Add(member);
        }
        (member.Away, member.HasLeft, EmptySince, IsSeenAnew) = (0, false, 0, true);
        Appoint();
        Change();
        GiveSeats();
    }

    /// <summary>Marks a member as away. The seat stays theirs for a while, if the room wants it so.</summary>
    public void Drop(Member member, long now)
    {
        if (Options.PlayerTtl == 0)
        {
            Remove(member, now);
            return;
        }
        if (member.Away != 0) return;
        (member.Away, IsSeenAnew) = (now, true);
        Appoint();
        Change();
    }

    /// <summary>Drops members who have fallen silent, and removes those for whom nobody waits any longer.</summary>
    public void Tidy(long now)
    {
        foreach (var member in Members.ToArray())
            if (member.Away == 0 && member.IsGone(now)) Drop(member, now);
            else if (member.Away != 0 && now - member.Away > Options.PlayerTtl)
            {
                Remove(member, member.Away + Options.PlayerTtl);
                Stop(member.User);
            }
    }

    public void Remove(Member member, long now)
    {
        Members.Remove(member);
        if (Properties.Get(InRoom.IsSearching) && Properties.Get(InRoom.LineUp).Contains(member.User)) Searching[member.User] = Number;
        if (Members.Count == 0) EmptySince = now;
        IsSeenAnew = true;
        Appoint();
        Change();
        GiveSeats();
        Search?.Lose(this, member.User, member.Searcher);
    }

    /// <summary>Removes players whom the leader has sent out. Their clients have read it, and leave by themselves.</summary>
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

    /// <summary>Sets what the room itself decides.</summary>
    /// <param name="about">a player; null: the room</param>
    public void Say(Properties news, Member? about = null)
    {
        (about?.Properties ?? Properties).Take(news);
        (listed, IsSeenAnew) = (null, true);
        Change();
    }

    public void Show(bool visible)
    {
        (IsVisible, IsSeenAnew) = (visible, true);
        Change();
    }

    void Change()
    {
        Number++;
        IsChanged = true;
    }

    /// <summary>
    /// The master is always a player who is there, if there is any: the leader as soon as they are back, even from a match that their friends have left
    /// before. Another player leads only when the leader has gone home.
    /// </summary>
    void Appoint()
    {
        var master = Present.FirstOrDefault(m => m.User == Leader) ?? Present.FirstOrDefault(m => m.Number == Master) ?? Present.FirstOrDefault();
        if (master == null) return;
        Master = master.Number;
        if (Find(Leader) == null && !Searching.ContainsKey(Leader)) Leader = master.User;
    }

    /// <summary>
    /// The account that decides whom the others hear: the leader, even while their connection is broken or all search. A leader who went on from a
    /// match alone may never come back, and has no say against the guests of their friends.
    /// </summary>
    [JsonIgnore] public string Host => Members.Count == 0 || Find(Leader) != null ? Leader : Members.Find(m => m.Number == Master)?.User ?? Leader;

    /// <summary>
    /// Nobody comes back to it. A room whose friends search stays until they have played: a player who was invited before knows its name, and could
    /// open it first.
    /// </summary>
    public bool IsOver(long now) => Members.Count == 0 && now - EmptySince
        >= (SearchRoom != "" && Properties.Get(InRoom.IsSearching) ? RoomStore.Kept.TotalMilliseconds : Options.EmptyRoomTtl);

    /// <summary>
    /// Its match is over, and its key must open the next one. Players who wait here first read that nobody plays any more; those who haven't left by
    /// the second call are removed.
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

    /// <summary>Ends the search for a player's friends, because that player doesn't search with them any more.</summary>
    public void Stop(string who)
    {
        if (Search != null) Search.Lose(this, who);
        else if (Properties.Get(InRoom.IsSearching) && Properties.Get(InRoom.LineUp).Contains(who)) Say(EndSearch(who));
    }

    /// <summary>Tells the player's friends in the room where they search.</summary>
    /// <returns>what changes here</returns>
    public Properties EndSearch(string who)
    {
        if (SearchRoom != "") Stops.Add((SearchRoom, who));
        SearchRoom = "";
        return new() { { InRoom.IsSearching, false }, { InRoom.LineUp, [] } };
    }

    /// <param name="isSilenced">only the writer reads what they say: the leader has blocked them, and they mustn't know</param>
    public void Write(Member by, RoomWrite write, long now, bool isSilenced = false)
    {
        if (write.IsVisible is { } visible && Search == null && by.Number == Master) Show(visible);
        if (write.Set is not { } set) return;
        set = write.IsOwn ? Hear(by, RoomRights.Answer(this, by, set), isSilenced) : RoomRights.AnswerOfRoom(this, by, set, now);
        if (!write.IsOwn && set.Count == 0) return;
        if (!write.IsOwn && set.Any(p => lasting.Contains(p.Key) && !Equals(p.Value, Properties[p.Key])))
            throw new CloudException(Refused.Forbidden, "a room stays what it was opened for");
        var properties = write.IsOwn ? by.Properties : Properties;
        var all = properties.Copy();
        all.Take(set);
        if (all.Size > Properties.Most || !write.IsOwn && Options.Listed(all).Size > Limits.Line)
            throw new CloudException(Refused.TooLarge, "this is too much for a room");
        properties.Take(set);
        if (!write.IsOwn && set.Any(p => Options.LobbyProperties.Contains(p.Key))) (listed, IsSeenAnew) = (null, true);
        Change();
    }

    static readonly string[] lasting = [InRoom.Mode.Name, InRoom.Kind.Name, InRoom.Lock.Name];

    /// <summary>Keeps the words of a write. They are no properties: the same word may be said twice.</summary>
    /// <returns>the rest of the write</returns>
    Properties Hear(Member by, Properties set, bool isSilenced)
    {
        foreach (var key in InPlayer.Spoken)
            if (set.Get(key) is { Length: > 0 and <= ChatMessage.Longest } text)
                Said.Add(new(new(Number + 1, by.Number, by.User, by.NickName, key.Name, text), isSilenced ? by.User : null));
        if (Said.Count > MaxWords) Said.RemoveRange(0, Said.Count - MaxWords);
        return [.. set.Where(static p => !InPlayer.Spoken.Any(key => key.Name == p.Key))];
    }

    RoomWord[] WordsFor(Member member) =>
        [.. Said.Where(one => one.Word.Number > member.HearsFrom && (one.OnlyFor ?? member.User) == member.User).Select(static one => one.Word)];

    /// <summary>Returns the room as this member sees it.</summary>
    public RoomState For(Member member, bool isNew = false) =>
        new(Name, Options.MaxPlayers, IsVisible, Properties.Copy(),
            [.. Members.Select(static m => new RoomMember(m.Number, m.User, m.NickName, m.Away != 0, m.Properties.Copy(), m.Asked))],
            Master, Number, WordsFor(member), isNew);

    /// <summary>Returns the members who are there, in groups that see the same and are connected to the same machine.</summary>
    public IEnumerable<IGrouping<(string Machine, string Words), Member>> Audience() =>
        Present.GroupBy(member => (member.Machine, string.Join(' ', WordsFor(member).Select(static word => word.Number))));
}
