namespace Velmora.Client.Core;

/// <summary>Friend requests to the player, and which of them the player has seen.</summary>
public sealed partial class TapFriendsAPI
{
    static readonly PerPlayer<Followed<FriendRequest>> requests = new(static () => new(static request => request.Id, static () => Player.friendRequests));

    /// <summary>IDs of the requests that the player has seen.</summary>
    static readonly PerPlayer<HashSet<string>> seen = new(static () => []);

    /// <summary>Whether the server has more requests than those in the list.</summary>
    bool areMore;

    public bool HasNewRequests => Player.friendRequests.Exists(static request => !seen.Value.Contains(request.Id));

    public void SeeRequests() => seen.Value.UnionWith(Player.friendRequests.Select(static request => request.Id));

    /// <summary>
    /// Loads the requests. Those that the player has already answered are left out, even if the server hasn't received the answer yet.
    /// </summary>
    public Task LookForRequests() => requests.Value.Read(async () =>
    {
        string[] answered = [.. Outbox.Instance.Waiting.Where(static posted => posted.Name == nameof(AnswerFriendRequest))
            .Select(static posted => CloudJson.Read<AnswerFriendRequest>(posted.Body).Request)];
        var first = await QueryFriendRequestList();
        areMore = first?.Length == PageSize;
        return first?.Where(request => !answered.Contains(request.Id)).ToArray();
    });

    static void AddRequest(User from)
    {
        var request = FriendRequest.To(Player.ObjectId, from);
        seen.Value.Remove(request.Id);
        requests.Value.Hear(request.Id, request);
    }

    /// <summary>Removes a request that no longer waits for an answer.</summary>
    static void EndRequest(string from) => requests.Value.Hear(FriendRequest.IdOf(Player.ObjectId, from), null);
}
