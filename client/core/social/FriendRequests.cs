namespace Velmora.Client.Core;

/// <summary>Friend requests to the player, and which of them the player has seen.</summary>
public sealed partial class TapFriendsAPI
{
    static readonly PerPlayer<SyncedList<FriendRequest>> requests =
        new(static () => new(static request => request.Id, static () => Player.friendRequests));

    /// <summary>IDs of the requests that the player has seen.</summary>
    static readonly PerPlayer<HashSet<string>> seenRequestIds = new(static () => []);

    static readonly PerPlayer<List<FriendRequest>> declinedRequests = new(static () => []);

    /// <summary>Whether the server may have more requests than the first page, which the client has loaded.</summary>
    bool hasMoreRequests;

    public bool HasNewRequests =>
        Player.friendRequests.Exists(static request => !seenRequestIds.Value.Contains(request.Id));

    /// <summary>Requests that the player has declined but can still accept, latest first.</summary>
    public IEnumerable<FriendRequest> DeclinedRequests => declinedRequests.Value.Where(request =>
        GetFriendInfo(request.From.Id) == null
        && !Player.friendBlockList.Contains(request.From.Id)
        && !Player.friendRequests.Exists(other => other.Id == request.Id));

    public void MarkRequestsSeen() =>
        seenRequestIds.Value.UnionWith(Player.friendRequests.Select(static request => request.Id));

    /// <summary>Answers that haven't reached the server yet, by the ID of the request.</summary>
    static Dictionary<string, FriendAnswer> UnsentAnswers => Outbox.Instance.PendingChanges
        .Where(static change => change.Name == nameof(AnswerFriendRequest))
        .Select(static change => CloudJson.Read<AnswerFriendRequest>(change.Body))
        .GroupBy(static answer => answer.Request)
        .ToDictionary(static answers => answers.Key, static answers => answers.Last().Answer);

    public Task LoadRequests() => requests.Value.Read(async () =>
    {
        var unsentAnswers = UnsentAnswers;
        var firstPage = await QueryFriendRequestList();
        hasMoreRequests = firstPage?.Length == PageSize;
        return firstPage?.Where(request => !unsentAnswers.ContainsKey(request.Id)).ToArray();
    });

    /// <summary>Reloads the requests that the player has declined.</summary>
    public async Task LookForDeclinedRequests()
    {
        var shownRequests = declinedRequests.Value;
        var unsentAnswers = UnsentAnswers;
        var latestRequests = await Cloud.TryRequest(static () =>
            RequestIfSignedIn(new ListDeclinedRequests(0, PageSize)));
        if (latestRequests == null) return;                             // without a response, the list stays as it is
        // Keep only those whose refusal the server hasn't received yet.
        shownRequests.RemoveAll(request => unsentAnswers.GetValueOrDefault(request.Id) != FriendAnswer.Decline);
        shownRequests.AddRange(latestRequests.Where(request => !unsentAnswers.ContainsKey(request.Id)));
    }

    static void AddRequest(User sender)
    {
        var request = FriendRequest.Create(Player.ObjectId, sender);
        seenRequestIds.Value.Remove(request.Id);
        requests.Value.OnEntryChanged(request.Id, request);
    }

    /// <summary>Removes the friend request from this sender, if there is one.</summary>
    static void RemoveRequest(string senderId) =>
        requests.Value.OnEntryChanged(FriendRequest.GetId(Player.ObjectId, senderId), null);
}
