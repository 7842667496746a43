namespace Velmora.Client.Core;

/// <summary>Who would like to be a friend of the player, and whether he knows it.</summary>
public sealed partial class TapFriendsAPI
{
    static readonly PerPlayer<Followed<FriendRequest>> requests = new(static () => new(static request => request.Id, static () => Player.friendRequests));

    /// <summary>He has read that they ask.</summary>
    static readonly PerPlayer<HashSet<string>> seen = new(static () => []);

    /// <summary>The server has told the first ones only.</summary>
    bool areMore;

    public bool HasNewRequests => Player.friendRequests.Exists(static request => !seen.Value.Contains(request.Id));

    public void SeeRequests() => seen.Value.UnionWith(Player.friendRequests.Select(static request => request.Id));

    /// <summary>Whoever has his answer already doesn't wait, though the server may not have it yet.</summary>
    public Task LookForRequests() => requests.Value.Read(async () =>
    {
        string[] answered = [.. Outbox.Instance.Waiting.Where(static posted => posted.Name == nameof(AnswerFriendRequest))
            .Select(static posted => CloudJson.Read<AnswerFriendRequest>(posted.Body).Request)];
        var first = await QueryFriendRequestList();
        areMore = first?.Length == Most;
        return first?.Where(request => !answered.Contains(request.Id)).ToArray();
    });

    static void HearRequest(User from)
    {
        var request = FriendRequest.To(Player.ObjectId, from);
        seen.Value.Remove(request.Id);
        requests.Value.Hear(request.Id, request);
    }

    /// <summary>He waits no more.</summary>
    static void EndRequest(string from) => requests.Value.Hear(FriendRequest.IdOf(Player.ObjectId, from), null);
}
