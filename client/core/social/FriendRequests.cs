namespace Velmora.Client.Core;

/// <summary>Friend requests to the player, and which of them the player has seen.</summary>
public sealed partial class TapFriendsAPI
{
    static readonly PerPlayer<SyncedList<FriendRequest>> requests =
        new(static () => new(static request => request.Id, static () => CurrentUser.friendRequests));

    /// <summary>IDs of the requests that the player has seen.</summary>
    static readonly PerPlayer<HashSet<string>> seen = new(static () => []);

    static readonly PerPlayer<List<FriendRequest>> declined = new(static () => []);

    /// <summary>Whether the server has more requests than the first page, which it has sent.</summary>
    bool areMore;

    public bool HasNewRequests => CurrentUser.friendRequests.Exists(static request => !seen.Value.Contains(request.Id));

    /// <summary>Requests that the player has declined but can still accept, latest first.</summary>
    public IEnumerable<FriendRequest> DeclinedRequests => declined.Value.Where(request =>
        GetFriendInfo(request.From.Id) == null
        && !CurrentUser.friendBlockList.Contains(request.From.Id)
        && !CurrentUser.friendRequests.Exists(other => other.Id == request.Id));

    public void MarkRequestsSeen() =>
        seen.Value.UnionWith(CurrentUser.friendRequests.Select(static request => request.Id));

    /// <summary>Answers that haven't reached the server yet, by request.</summary>
    static Dictionary<string, FriendAnswer> UnsentAnswers => Outbox.Instance.Pending
        .Where(static posted => posted.Name == nameof(AnswerFriendRequest))
        .Select(static posted => CloudJson.Read<AnswerFriendRequest>(posted.Body))
        .GroupBy(static answer => answer.Request)
        .ToDictionary(static answers => answers.Key, static answers => answers.Last().Answer);

    public Task LoadRequests() => requests.Value.Read(async () =>
    {
        var answered = UnsentAnswers;
        var first = await QueryFriendRequestList();
        areMore = first?.Length == PageSize;
        return first?.Where(request => !answered.ContainsKey(request.Id)).ToArray();
    });

    public async Task LookForDeclinedRequests()
    {
        var known = declined.Value;
        var answered = UnsentAnswers;
        var latest = await Cloud.OrDefault(static () => RequestIfSignedIn(new ListDeclinedRequests(0, PageSize)));
        if (latest == null) return;                             // without a response, the list stays as it is
        known.RemoveAll(request => answered.GetValueOrDefault(request.Id) != FriendAnswer.Decline);
        known.AddRange(latest.Where(request => !answered.ContainsKey(request.Id)));
    }

    static void AddRequest(User from)
    {
        var request = FriendRequest.Create(CurrentUser.ObjectId, from);
        seen.Value.Remove(request.Id);
        requests.Value.OnEntryChanged(request.Id, request);
    }

    /// <summary>Removes this player's friend request, if there is one.</summary>
    static void EndRequest(string from) =>
        requests.Value.OnEntryChanged(FriendRequest.GetId(CurrentUser.ObjectId, from), null);
}
