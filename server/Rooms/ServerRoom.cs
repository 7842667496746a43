using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>The complete state of a room, as it is stored.</summary>
sealed class ServerRoom
{
    const int MaxInvited = 100, MaxMessages = 30;

    /// <summary>Milliseconds in which a client can leave by itself before the room removes its player.</summary>
    const long RemovalDelay = 5000;

    /// <param name="OnlyReader">
    /// the only account that receives the message; null for everybody who was in the room when it was sent
    /// </param>
    public sealed record StoredRoomMessage(RoomMessage Message, string? OnlyReader = null);

    public required string Name { get; init; }

    /// <summary>The fingerprint of the members' rules. Players with other rules can't see the room.</summary>
    [JsonPropertyName("Place")] public required string Rules { get; init; }

    /// <summary>
    /// Null unless the room belongs to a match search. Such a room isn't listed, and its players can't change it.
    /// </summary>
    public Matchmaker? Search { get; init; }

    /// <summary>The search room in which this team room has seated its players; empty if there is none.</summary>
    public string SearchRoom { get; set; } = "";

    /// <summary>When the current search began, in Unix milliseconds.</summary>
    public long SearchingSince { get; set; }

    /// <summary>
    /// The pool of players in which this team room searches. It is kept during the match that the team has found,
    /// because the team will search again. Null if the members don't search or only play with bots.
    /// </summary>
    public SearchPool? SearchPool { get; set; }

    /// <summary>
    /// Unique, even if an earlier room had the same name. It identifies the room's match. Non-members see it in place
    /// of a locked room's name, because that name contains the access code.
    /// </summary>
    public Guid Id { get; init; } = Guid.NewGuid();

    public required RoomOptions Options { get; init; }
    public Properties Properties { get; init; } = [];
    public List<RoomOccupant> Members { get; init; } = [];

    /// <summary>The last messages, the newest at the end.</summary>
    public List<StoredRoomMessage> RecentMessages { get; init; } = [];

    /// <summary>Players who may enter a team room: those who were invited, and former members.</summary>
    public List<string> Invited { get; init; } = [];

    public bool IsVisible { get; set; }

    /// <summary>The number of the last member who entered the room. It isn't the number of members.</summary>
    public int MemberCount { get; set; }

    /// <summary>The account that leads the room, even while the player is away.</summary>
    public string Leader { get; set; } = "";

    /// <summary>The number of the member who currently controls the room: the leader, or a substitute.</summary>
    public int Master { get; set; }

    /// <summary>
    /// Grows with each change, so that clients know which state is newer. It starts above that of an earlier room with
    /// the same name.
    /// </summary>
    public long StateNumber { get; set; }

    /// <summary>When the last member left, in Unix milliseconds.</summary>
    public long EmptySince { get; set; }

    /// <summary>Whether the room has changed since it was stored.</summary>
    [JsonIgnore] public bool IsChanged { get; set; }

    /// <summary>Whether the directory has yet to learn of the last change.</summary>
    [JsonIgnore] public bool IsListingOutdated { get; set; }

    public static string GetKey(string rules, string name) => rules + "\n" + name;

    /// <summary>Returns the room's name in a key from <see cref="GetKey"/>.</summary>
    public static string GetName(string key) => key[(key.IndexOf('\n') + 1)..];

    [JsonIgnore] public Properties ListedProperties =>
        cachedListedProperties ??= Options.GetListedProperties(Properties);
    Properties? cachedListedProperties;

    [JsonIgnore] public bool IsLocked => RoomProperties.IsLocked(Properties);
    [JsonIgnore] public bool IsTeamRoom => Properties.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType;

    /// <summary>Whether the members of this team room search for a match.</summary>
    [JsonIgnore] public bool IsSearching => IsTeamRoom && Properties.Get(RoomProperties.IsSearching);

    public bool IsSearchingFor(string accountId) =>
        IsSearching && Properties.Get(RoomProperties.SearchingPlayers).Contains(accountId);

    /// <summary>
    /// Returns whether a player hasn't returned from the match that this team room has found. Always false in other
    /// rooms, because there the leader can write the same properties.
    /// </summary>
    public bool IsPlaying(string accountId) => IsTeamRoom && RoomProperties.IsPlaying(Properties, accountId);

    /// <summary>Returns whether a player needs their seat for a match.</summary>
    public bool IsInMatch(string accountId) =>
        IsTeamRoom ? IsPlaying(accountId) : Properties.Get(RoomProperties.HasStarted);

    /// <summary>The name that non-members see.</summary>
    [JsonIgnore] public string PublicName => IsLocked ? $"{Id}" : Name;

    [JsonIgnore] public IEnumerable<RoomOccupant> PresentMembers => Members.Where(static m => !m.IsAway);

    /// <summary>All members, the master first.</summary>
    [JsonIgnore] public IEnumerable<RoomOccupant> MembersAfterMaster => Members.OrderBy(m => m.Number != Master);

    public RoomSummary CreateSummary(bool isClosed = false)
    {
        string ipAddress = PresentMembers.FirstOrDefault()?.IpAddress ?? "";
        // A team that waits for an absent member mustn't keep that player from searching elsewhere.
        var seats = Members.Select(m => new RoomSeat(m.User, m.Program, m.Run, m.LastRequest, m.IsAway,
            m.Searcher is { } searcher ? searcher.IpAddress : SearcherReader.GetPersonalAddress(m.IpAddress),
            IsSearchingFor(m.User) && (!m.IsAway || SearchRoom != "") ? SearchingSince : 0));
        var drawnMatch = Search is { MatchMembers.Length: > 0 }
            ? new DrawnMatch([.. Search.MatchMembers.Select(static member => member.AccountId)], Search.ReadySince)
            : null;
        return new(Name, PublicName, StateNumber, isClosed, IsVisible, Search?.CreateSummary(this), Options.MaxPlayers,
            ListedProperties, ipAddress, [.. seats], drawnMatch, SearchPool);
    }

    public RoomOccupant? Find(string user)
    {
        foreach (var member in Members)
            if (member.User == user) return member;
        return null;
    }

    [JsonIgnore] public bool HasMaxInvited => Invited.Count >= MaxInvited;

    public bool MayEnter(string accountId) => !IsTeamRoom || Invited.Contains(accountId);

    public void Invite(string accountId)
    {
        if (!IsTeamRoom || Invited.Contains(accountId)) return;
        // The creator may have invited too many at once.
        if (Invited.Count >= MaxInvited) Invited.RemoveRange(0, Invited.Count + 1 - MaxInvited);
        Invited.Add(accountId);
        IsChanged = true;
    }

    /// <summary>Adds a member, or marks a member who was away as present.</summary>
    public void AddMember(RoomOccupant member)
    {
        Invite(member.User);
        if (!Members.Contains(member))
        {
            MemberCount++;
            member.Number = MemberCount;
            member.JoinedAtState = StateNumber;
            Members.Add(member);
        }
        member.AwaySince = 0;
        member.HasLeft = false;
        EmptySince = 0;
        IsListingOutdated = true;
        ChooseMaster();
        MarkChanged();
        AssignFriendSeats();
    }

    /// <summary>Marks a member as away. Removes them if the room's options don't reserve seats.</summary>
    public void MarkAway(RoomOccupant member, long now)
    {
        if (Options.PlayerTtl == 0)
        {
            Remove(member, now);
            return;
        }
        if (member.IsAway) return;
        member.AwaySince = now;
        IsListingOutdated = true;
        ChooseMaster();
        MarkChanged();
    }

    /// <summary>
    /// Marks members as away whose clients have fallen silent, and removes those who have been away for too long.
    /// </summary>
    public void RemoveSilentMembers(long now)
    {
        foreach (var member in Members.ToArray())
        {
            long seatExpiry = member.AwaySince + Options.PlayerTtl;
            if (!member.IsAway && member.HasTimedOut(now)) MarkAway(member, now);
            else if (member.IsAway && now > seatExpiry) Remove(member, seatExpiry);
        }
    }

    public void Remove(RoomOccupant member, long now)
    {
        Members.Remove(member);
        if (Members.Count == 0) EmptySince = now;
        IsListingOutdated = true;
        ChooseMaster();
        MarkChanged();
        AssignFriendSeats();
    }

    /// <summary>
    /// Removes kicked players whose clients don't leave by themselves. During a match and its results, no client does,
    /// so its player is removed at once.
    /// </summary>
    public void RemoveKicked(long now)
    {
        if (!IsTeamRoom || Properties.Get(RoomProperties.KickedPlayers) is not { Length: > 0 } kicked) return;
        Invited.RemoveAll(kicked.Contains);
        var removedMembers = Members.FindAll(m => kicked.Contains(m.User)
            && (now - m.KickedAt > RemovalDelay || IsPlaying(m.User) && !m.IsAway));
        foreach (var member in removedMembers)
        {
            // Otherwise they would be sent into that match if they are invited again.
            ReturnFromMatch(member.User);
            Remove(member, now);
        }
    }

    void AssignFriendSeats()
    {
        if (RoomWritePolicy.AssignFriendSeats(this) is { } seats) SetProperties(seats);
    }

    /// <summary>Sets properties on behalf of the server, without the checks for players' changes.</summary>
    /// <param name="member">the member whose properties change; null for those of the room</param>
    public void SetProperties(Properties changes, RoomOccupant? member = null)
    {
        (member?.Properties ?? Properties).Merge(changes);
        cachedListedProperties = null;
        IsListingOutdated = true;
        MarkChanged();
    }

    public void SetVisible(bool isVisible)
    {
        IsVisible = isVisible;
        IsListingOutdated = true;
        MarkChanged();
    }

    void MarkChanged()
    {
        StateNumber++;
        IsChanged = true;
    }

    /// <summary>
    /// Chooses the master among the present members. If the leader is present, they are the master, even if their
    /// friends have returned from the match earlier. Another player only becomes the leader when the leader no longer
    /// has a seat.
    /// </summary>
    void ChooseMaster()
    {
        var master = PresentMembers.FirstOrDefault(m => m.User == Leader)
            ?? PresentMembers.FirstOrDefault(m => m.Number == Master)
            ?? PresentMembers.FirstOrDefault();
        if (master == null) return;
        Master = master.Number;
        if (Find(Leader) == null) Leader = master.User;
    }

    /// <summary>
    /// Returns whether the room has been empty for too long. If all members have lost the connection during their
    /// match, it stays until after the match. Otherwise a former guest who knows the room's name could create a room
    /// with this name before the members return.
    /// </summary>
    public bool IsExpired(long now)
    {
        if (Members.Count > 0) return false;
        bool isAwaitingPlayers = Array.Exists(Properties.Get(RoomProperties.SearchingPlayers), IsPlaying);
        double lifetime = isAwaitingPlayers ? RoomStore.RoomLifetime.TotalMilliseconds : Options.EmptyRoomTtl;
        return now - EmptySince >= lifetime;
    }

    /// <summary>
    /// Closes the room after its match, so that its access code can open a new one. The first call only turns the
    /// players into spectators, so that their clients leave by themselves. The second call removes those who haven't
    /// left.
    /// </summary>
    public void CloseAfterMatch(long now)
    {
        const int Spectator = PlayerProperties.SpectatorSide;
        var players = Members.Where(static m => m.Properties.Get(PlayerProperties.Side, Spectator) != Spectator)
            .ToArray();
        foreach (var player in players) SetProperties(new() { { PlayerProperties.Side, Spectator } }, player);
        if (IsVisible) SetVisible(false);
        if (players.Length > 0) return;
        foreach (var member in Members.ToArray()) Remove(member, now);
        EmptySince = 0;                                         // so the room expires at once
    }

    // ---- the search of a team room

    /// <summary>Applies the status that the search room has reported to this team room.</summary>
    public void ApplySearchStatus(SearchStatus status)
    {
        if (status.HasStarted)
        {
            SetProperties(new() { { RoomProperties.IsSearching, false }, { RoomProperties.Match, SearchRoom } });
            SearchRoom = "";
        }
        else if (status.PlayerCount != Properties.Get(RoomProperties.FoundPlayers))
            SetProperties(new() { { RoomProperties.FoundPlayers, status.PlayerCount },
                { RoomProperties.ExperienceLevel, status.Level } });
    }

    /// <summary>Ends the search without a match, and tells all members why.</summary>
    /// <param name="accountId">the player because of whom the search ends</param>
    /// <param name="obstacle">one of the <see cref="SearchObstacles"/></param>
    public void EndSearch(string accountId, string obstacle)
    {
        SearchRoom = "";
        SearchPool = null;
        AddMessage(new(StateNumber + 1, Find(accountId)?.Number ?? 0, accountId, "",
            PlayerProperties.SearchObstacle.Name, $"{accountId}/{obstacle}"));
        SetProperties(new() { { RoomProperties.IsSearching, false }, { RoomProperties.SearchingPlayers, [] } });
    }

    /// <summary>Records that a player has returned from the match, or doesn't belong to it any more.</summary>
    public void ReturnFromMatch(string accountId)
    {
        if (!IsPlaying(accountId)) return;
        string[] players = Properties.Get(RoomProperties.SearchingPlayers);
        SetProperties(new() { { RoomProperties.SearchingPlayers, [.. players.Where(player => player != accountId)] } });
    }

    /// <summary>Applies a member's changes, as far as they are allowed.</summary>
    /// <param name="isSilenced">
    /// whether only the member sees their messages: the leader has blocked them, and they mustn't notice
    /// </param>
    public void ApplyUpdate(RoomOccupant member, RoomUpdate update, long now, bool isSilenced = false)
    {
        if (update.IsVisible is { } visible && Search == null && member.Number == Master) SetVisible(visible);
        if (update.Properties is not { } changes) return;
        if (update.IsAboutPlayer)
        {
            changes = RoomWritePolicy.FilterPlayerChange(this, member, changes);
            changes = ExtractMessage(member, changes, isSilenced);
        }
        else
        {
            changes = IsTeamRoom ? RoomWritePolicy.ApplyTeamRoomChange(this, member, changes, now)
                : RoomWritePolicy.FilterRoomChange(this, member, changes, now);
            if (changes.Count == 0) return;
            if (changes.Any(p => fixedProperties.Contains(p.Key) && !Equals(p.Value, Properties[p.Key])))
                throw new CloudException(CloudError.Forbidden, "a room's mode, type and access code can't change");
        }
        var properties = update.IsAboutPlayer ? member.Properties : Properties;
        var merged = properties.Copy();
        merged.Merge(changes);
        if (merged.Size > Properties.MaxCharacters
            || !update.IsAboutPlayer && Options.GetListedProperties(merged).Size > Limits.MaxListingCharacters)
            throw new CloudException(CloudError.TooLarge, "the properties are too large");
        properties.Merge(changes);
        if (!update.IsAboutPlayer && changes.Any(p => Options.LobbyProperties.Contains(p.Key)))
        {
            cachedListedProperties = null;
            IsListingOutdated = true;
        }
        MarkChanged();
    }

    static readonly string[] fixedProperties =
        [RoomProperties.Mode.Name, RoomProperties.RoomType.Name, RoomProperties.AccessCode.Name];

    /// <summary>
    /// Stores the message of an update. It doesn't become a property, because a player may send the same text twice.
    /// </summary>
    /// <returns>the other properties</returns>
    Properties ExtractMessage(RoomOccupant member, Properties changes, bool isSilenced)
    {
        var key = PlayerProperties.ChatText;
        if (changes.Get(key) is { Length: > 0 and <= ChatMessage.MaxLength } text)
            AddMessage(new(StateNumber + 1, member.Number, member.User, member.NickName, key.Name, text),
                onlyReader: isSilenced ? member.User : null);
        return [.. changes.Where(p => p.Key != key.Name)];
    }

    /// <summary>
    /// Adds a message. If there are too many, the oldest one of the most frequent sender is removed, so that nobody can
    /// replace what others have written before all members have received it.
    /// </summary>
    void AddMessage(RoomMessage message, string? onlyReader = null)
    {
        RecentMessages.Add(new(message, onlyReader));
        if (RecentMessages.Count <= MaxMessages) return;
        var senders = RecentMessages.GroupBy(static entry => (entry.Message.UserId, entry.Message.Key));
        RecentMessages.Remove(senders.MaxBy(static messages => messages.Count())!.First());
    }

    RoomMessage[] GetMessagesFor(RoomOccupant member) =>
        [.. RecentMessages
            .Where(message => message.Message.Number > member.JoinedAtState
                && (message.OnlyReader ?? member.User) == member.User)
            .Select(static message => message.Message)];

    /// <summary>Returns the room as this member sees it.</summary>
    public RoomState CreateState(RoomOccupant member, bool isNew = false)
    {
        var members = Members.Select(static m =>
            new RoomMember(m.Number, m.User, m.NickName, m.IsAway, m.Properties.Copy(), m.LastRequest));
        return new(Name, Options.MaxPlayers, IsVisible, Properties.Copy(), [.. members], Master, StateNumber,
            GetMessagesFor(member), isNew);
    }

    /// <summary>Groups the present members by their server and by the messages that they can see.</summary>
    public IEnumerable<IGrouping<(string ServerAddress, string Messages), RoomOccupant>> GroupMembersByView() =>
        PresentMembers.GroupBy(member =>
            (member.ServerAddress, string.Join(' ', GetMessagesFor(member).Select(static message => message.Number))));
}
