using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A room with everything in it, as it is stored. Its number grows with each change, so members know which state is newer.</summary>
sealed class ServerRoom
{
    const int MaxInvited = 100, MaxMessages = 30;

    /// <summary>Milliseconds in which a player reads that they can't stay.</summary>
    public const long RemovalDelay = 5000;

    /// <param name="OnlyReader">the account that may read it; null: all who were in the room when it was said</param>
    public sealed record StoredRoomMessage(RoomMessage Message, string? OnlyReader = null);

    public required string Name { get; init; }

    /// <summary>The fingerprint of the members' rules. Nobody else sees the room.</summary>
    [JsonPropertyName("Place")] public required string Rules { get; init; }

    /// <summary>Null unless a match is searched here. Such a room is in no list, and its players don't decide about it.</summary>
    public Matchmaker? Search { get; init; }

    /// <summary>The room in which the friends of this room search.</summary>
    public string SearchRoom { get; set; } = "";

    /// <summary>Players who have stopped a search, and the rooms that must hear of it.</summary>
    [JsonIgnore] public List<(string Room, string Who)> StoppedSearches { get; } = [];

    /// <summary>
    /// Unique, even if another room had the same name before. Its match is found by it, and strangers call a locked room by it, because the name would
    /// open the room.
    /// </summary>
    public Guid Id { get; init; } = Guid.NewGuid();

    public required RoomOptions Options { get; init; }
    public Properties Properties { get; init; } = [];
    public List<RoomOccupant> Members { get; init; } = [];

    /// <summary>The last words that were said, the newest last.</summary>
    public List<StoredRoomMessage> RecentMessages { get; init; } = [];

    /// <summary>Friends who have left to search together, and the number of the room at that moment. They come back, and read what was said since.</summary>
    public Dictionary<string, long> SearchingFriends { get; init; } = [];

    /// <summary>Players who may enter a room of friends: those who were invited, and those who were in it.</summary>
    public List<string> Invited { get; init; } = [];

    public bool IsVisible { get; set; }
    public int MemberCount { get; set; }

    /// <summary>The account that leads the room, even while it is away, and the member who decides at the moment.</summary>
    public string Leader { get; set; } = "";
    public int Master { get; set; }

    /// <summary>The number of the last change. It begins behind that of an earlier room with the same name.</summary>
    public long StateNumber { get; set; }

    /// <summary>When the last member left, in Unix milliseconds.</summary>
    public long EmptySince { get; set; }

    /// <summary>The room has changed since it was stored.</summary>
    [JsonIgnore] public bool IsChanged { get; set; }

    /// <summary>The directory doesn't know the room yet as it is now.</summary>
    [JsonIgnore] public bool IsListingOutdated { get; set; }

    public static string KeyOf(string rules, string name) => rules + "\n" + name;

    [JsonIgnore] public Properties ListedProperties => listed ??= Options.GetListedProperties(Properties);
    Properties? listed;

    [JsonIgnore] public bool IsLocked => RoomProperties.IsLocked(Properties);
    [JsonIgnore] public bool IsTeamRoom => Properties.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType;

    /// <summary>What strangers call it.</summary>
    [JsonIgnore] public string PublicName => IsLocked ? $"{Id}" : Name;

    [JsonIgnore] public IEnumerable<RoomOccupant> Present => Members.Where(m => m.AwaySince == 0);

    public RoomSummary CreateSummary(bool isClosed = false) =>
        new(Name, PublicName, StateNumber, isClosed, IsVisible, Search?.CreateSummary(this), Options.MaxPlayers, ListedProperties,
            Present.FirstOrDefault()?.IpAddress ?? "",
        [.. Members.Select(m => new RoomSeat(m.User, m.Program, m.Run, m.LastRequest, m.AwaySince != 0, m.Searcher?.IpAddress ?? ""))],
        Search is { MatchMembers.Length: > 0 } ? new([.. Search.MatchMembers.Select(static one => one.Player)], Search.ReadySince) : null);

    public RoomOccupant? Find(string user)
    {
        foreach (var member in Members)
            if (member.User == user) return member;
        return null;
    }

    /// <summary>Returns whether a player fits in together with friends. Some of them may have their seats already.</summary>
    public bool HasSeats(string user, string[] friends) =>
        Members.Count + friends.Append(user).Count(one => Find(one) == null) <= Options.MaxPlayers;

    /// <summary>Gives seats to the friends with whom a player searches. They are away until they come.</summary>
    public void AddFriends(RoomOccupant first, long now)
    {
        if (Properties.Get(RoomProperties.HasStarted)) return;
        string[] friends = first.Searcher?.Friends ?? [];
        foreach (string friend in friends.Where(friend => Find(friend) == null))
            Members.Add(new()
            {
                Number = ++MemberCount, User = friend, SeatedAt = now, AwaySince = now, JoinedAtState = StateNumber,
                Searcher = first.Searcher! with { Friends = [first.User, .. friends.Where(other => other != friend)] }
            });
    }

    public bool MayEnter(string accountId) => !IsTeamRoom || Invited.Contains(accountId);

    public void Invite(string accountId)
    {
        if (!IsTeamRoom || Invited.Contains(accountId)) return;
        if (Invited.Count >= MaxInvited) Invited.RemoveRange(0, Invited.Count + 1 - MaxInvited);            // its maker may have invited more at once
        Invited.Add(accountId);
        IsChanged = true;
    }

    public void AddMember(RoomOccupant member)
    {
        Invite(member.User);
        if (!Members.Contains(member))
        {
            Search?.HandleJoin(this, member);
            (member.Number, member.JoinedAtState) = (++MemberCount, SearchingFriends.Remove(member.User, out long left) ? left : StateNumber);
            Members.Add(member);
        }
        (member.AwaySince, member.HasLeft, EmptySince, IsListingOutdated) = (0, false, 0, true);
        ChooseMaster();
        MarkChanged();
        AssignFriendSeats();
    }

    /// <summary>Marks a member as away. The seat stays theirs for a while, if the room wants it so.</summary>
    public void MarkAway(RoomOccupant member, long now)
    {
        if (Options.PlayerTtl == 0)
        {
            Remove(member, now);
            return;
        }
        if (member.AwaySince != 0) return;
        (member.AwaySince, IsListingOutdated) = (now, true);
        ChooseMaster();
        MarkChanged();
    }

    /// <summary>Drops members who have fallen silent, and removes those for whom nobody waits any longer.</summary>
    public void RemoveSilentMembers(long now)
    {
        foreach (var member in Members.ToArray())
            if (member.AwaySince == 0 && member.HasTimedOut(now)) MarkAway(member, now);
            else if (member.AwaySince != 0 && now - member.AwaySince > Options.PlayerTtl)
            {
                Remove(member, member.AwaySince + Options.PlayerTtl);
                StopSearch(member.User);
            }
    }

    public void Remove(RoomOccupant member, long now)
    {
        Members.Remove(member);
        if (Properties.Get(RoomProperties.IsSearching) && Properties.Get(RoomProperties.SearchingPlayers).Contains(member.User))
            SearchingFriends[member.User] = StateNumber;
        if (Members.Count == 0) EmptySince = now;
        IsListingOutdated = true;
        ChooseMaster();
        MarkChanged();
        AssignFriendSeats();
        Search?.HandleLeave(this, member.User, member.Searcher);
    }

    /// <summary>Removes players whom the leader has sent out. Their clients have read it, and leave by themselves.</summary>
    public void RemoveKicked(long now)
    {
        if (!IsTeamRoom || Properties.Get(RoomProperties.KickedPlayers) is not { Length: > 0 } sentOut) return;
        Invited.RemoveAll(sentOut.Contains);
        foreach (var member in Members.Where(member => sentOut.Contains(member.User) && now - member.SeatedAt > RemovalDelay).ToArray()) Remove(member, now);
    }

    void AssignFriendSeats()
    {
        if (RoomWritePolicy.AssignFriendSeats(this) is { } seats) SetProperties(seats);
    }

    /// <summary>Sets what the room itself decides.</summary>
    /// <param name="about">a player; null: the room</param>
    public void SetProperties(Properties news, RoomOccupant? about = null)
    {
        (about?.Properties ?? Properties).Merge(news);
        (listed, IsListingOutdated) = (null, true);
        MarkChanged();
    }

    public void SetVisible(bool visible)
    {
        (IsVisible, IsListingOutdated) = (visible, true);
        MarkChanged();
    }

    void MarkChanged()
    {
        StateNumber++;
        IsChanged = true;
    }

    /// <summary>
    /// The master is always a player who is there, if there is any: the leader as soon as they are back, even from a match that their friends have left
    /// before. Another player leads only when the leader has gone home.
    /// </summary>
    void ChooseMaster()
    {
        var master = Present.FirstOrDefault(m => m.User == Leader) ?? Present.FirstOrDefault(m => m.Number == Master) ?? Present.FirstOrDefault();
        if (master == null) return;
        Master = master.Number;
        if (Find(Leader) == null && !SearchingFriends.ContainsKey(Leader)) Leader = master.User;
    }

    /// <summary>
    /// The account that decides whom the others hear: the leader, even while their connection is broken or all search. A leader who went on from a
    /// match alone may never come back, and has no say against the guests of their friends.
    /// </summary>
    [JsonIgnore] public string Moderator => Members.Count == 0 || Find(Leader) != null ? Leader : Members.Find(m => m.Number == Master)?.User ?? Leader;

    /// <summary>
    /// Nobody comes back to it. A room whose friends search stays until they have played: a player who was invited before knows its name, and could
    /// open it first.
    /// </summary>
    public bool IsExpired(long now) => Members.Count == 0 && now - EmptySince
        >= (SearchRoom != "" && Properties.Get(RoomProperties.IsSearching) ? RoomStore.RoomLifetime.TotalMilliseconds : Options.EmptyRoomTtl);

    /// <summary>
    /// Its match is over, and its key must open the next one. Players who wait here first read that nobody plays any more; those who haven't left by
    /// the second call are removed.
    /// </summary>
    public void CloseAfterMatch(long now)
    {
        var players = Members.Where(static m => m.Properties.Get(PlayerProperties.Side, PlayerProperties.SpectatorSide) != PlayerProperties.SpectatorSide)
            .ToArray();
        foreach (var player in players) SetProperties(new() { { PlayerProperties.Side, PlayerProperties.SpectatorSide } }, player);
        if (IsVisible) SetVisible(false);
        if (players.Length > 0) return;
        foreach (var member in Members.ToArray()) Remove(member, now);
        EmptySince = 0;                                         // nobody is waited for
    }

    /// <summary>Ends the search for a player's friends, because that player doesn't search with them any more.</summary>
    public void StopSearch(string accountId)
    {
        if (Search != null) Search.HandleLeave(this, accountId);
        else if (Properties.Get(RoomProperties.IsSearching) && Properties.Get(RoomProperties.SearchingPlayers).Contains(accountId))
            SetProperties(EndSearch(accountId));
    }

    /// <summary>Tells the player's friends in the room where they search.</summary>
    /// <returns>what changes here</returns>
    public Properties EndSearch(string accountId)
    {
        if (SearchRoom != "") StoppedSearches.Add((SearchRoom, accountId));
        SearchRoom = "";
        return new() { { RoomProperties.IsSearching, false }, { RoomProperties.SearchingPlayers, [] } };
    }

    /// <param name="isSilenced">only the writer reads what they say: the leader has blocked them, and they mustn't know</param>
    public void ApplyUpdate(RoomOccupant by, RoomUpdate write, long now, bool isSilenced = false)
    {
        if (write.IsVisible is { } visible && Search == null && by.Number == Master) SetVisible(visible);
        if (write.Properties is not { } set) return;
        set = write.IsAboutPlayer ? ExtractMessages(by, RoomWritePolicy.FilterPlayerChange(this, by, set), isSilenced)
            : RoomWritePolicy.FilterRoomChange(this, by, set, now);
        if (!write.IsAboutPlayer && set.Count == 0) return;
        if (!write.IsAboutPlayer && set.Any(p => fixedProperties.Contains(p.Key) && !Equals(p.Value, Properties[p.Key])))
            throw new CloudException(CloudError.Forbidden, "a room stays what it was opened for");
        var properties = write.IsAboutPlayer ? by.Properties : Properties;
        var all = properties.Copy();
        all.Merge(set);
        if (all.Size > Properties.MaxCharacters || !write.IsAboutPlayer && Options.GetListedProperties(all).Size > Limits.MaxListingCharacters)
            throw new CloudException(CloudError.TooLarge, "this is too much for a room");
        properties.Merge(set);
        if (!write.IsAboutPlayer && set.Any(p => Options.LobbyProperties.Contains(p.Key))) (listed, IsListingOutdated) = (null, true);
        MarkChanged();
    }

    static readonly string[] fixedProperties = [RoomProperties.Mode.Name, RoomProperties.RoomType.Name, RoomProperties.AccessCode.Name];

    /// <summary>Keeps the words of a write. They are no properties: the same word may be said twice.</summary>
    /// <returns>the rest of the write</returns>
    Properties ExtractMessages(RoomOccupant by, Properties set, bool isSilenced)
    {
        foreach (var key in PlayerProperties.MessageProperties)
            if (set.Get(key) is { Length: > 0 and <= ChatMessage.MaxLength } text)
                RecentMessages.Add(new(new(StateNumber + 1, by.Number, by.User, by.NickName, key.Name, text), isSilenced ? by.User : null));
        if (RecentMessages.Count > MaxMessages) RecentMessages.RemoveRange(0, RecentMessages.Count - MaxMessages);
        return [.. set.Where(static p => !PlayerProperties.MessageProperties.Any(key => key.Name == p.Key))];
    }

    RoomMessage[] GetMessagesFor(RoomOccupant member) =>
        [.. RecentMessages.Where(one => one.Message.Number > member.JoinedAtState && (one.OnlyReader ?? member.User) == member.User)
            .Select(static one => one.Message)];

    /// <summary>Returns the room as this member sees it.</summary>
    public RoomState CreateState(RoomOccupant member, bool isNew = false) =>
        new(Name, Options.MaxPlayers, IsVisible, Properties.Copy(),
            [.. Members.Select(static m => new RoomMember(m.Number, m.User, m.NickName, m.AwaySince != 0, m.Properties.Copy(), m.LastRequest))],
            Master, StateNumber, GetMessagesFor(member), isNew);

    /// <summary>Returns the members who are there, in groups that see the same and are connected to the same machine.</summary>
    public IEnumerable<IGrouping<(string Machine, string Words), RoomOccupant>> GroupMembersByView() =>
        Present.GroupBy(member => (member.ServerAddress, string.Join(' ', GetMessagesFor(member).Select(static word => word.Number))));
}
