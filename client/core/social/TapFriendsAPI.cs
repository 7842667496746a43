namespace Velmora.Client.Core;

/// <summary>
/// The player's friends, and the player's status that friends see. If nobody is signed in, all methods do nothing.
/// </summary>
public sealed partial class TapFriendsAPI
{
    const int PageSize = ListFriends.MaxEntries;

    static readonly PerGame<TapFriendsAPI> instance = new(static () => new());

    public enum ReplyType { Accept, Decline, Delete }

    public static TapFriendsAPI Instance => instance.Value;

    static UserManager Player => UserManager.Instance;
    static bool IsSignedIn => Player.ObjectId.Length > 0;

    static async Task<T?> RequestIfSignedIn<T>(IRequest<T> request) =>
        IsSignedIn ? await Cloud.Connection.Request(request) : default;

    /// <summary>
    /// Sends a change and then runs <paramref name="onSuccess"/>. Throws if the change fails, so that the caller can
    /// report the failure to the player.
    /// </summary>
    static async Task SendChange<T>(IRequest<T> request, Func<Task>? onSuccess = null)
    {
        if (!IsSignedIn) return;
        await Cloud.Connection.Request(request);
        if (onSuccess != null) await onSuccess();
    }

    /// <summary>Requests all pages of a list. Returns null if nobody is signed in.</summary>
    /// <param name="createRequest">creates the request for the page that begins at this index</param>
    static async Task<FriendRecord[]?> RequestAllPages(Func<int, IRequest<FriendRecord[]>> createRequest)
    {
        var entries = new List<FriendRecord>();
        for (int startIndex = 0; ; startIndex = entries.Count)
        {
            if (await RequestIfSignedIn(createRequest(startIndex)) is not { } nextPage) return null;
            entries.AddRange(nextPage);
            if (nextPage.Length < PageSize) return [.. entries];
        }
    }

    // ---- lists and searches

    public Task<FriendRecord[]?> QueryFriendList() =>
        RequestAllPages(static startIndex => new ListFriends(startIndex, PageSize));
    public Task<FriendRecord[]?> QueryBlockList() =>
        RequestAllPages(static startIndex => new ListBlocked(startIndex, PageSize));
    public Task<FriendRequest[]?> QueryFriendRequestList() => RequestIfSignedIn(new ListFriendRequests(0, PageSize));

    /// <summary>
    /// Returns a page of the player's friends on the store's platform. Empty if the player has no account there.
    /// </summary>
    [PartnerApi] public Task<PlatformFriend[]?> QueryFriendsListAsync(string cursor, int size)
    {
        if (Player.TapAuthAccessToken == "") return Task.FromResult<PlatformFriend[]?>([]);
        return RequestIfSignedIn(new ListPlatformFriends(Player.TapAuthAccessToken, Player.TapAuthMacKey,
            cursor, size));
    }

    public Task<FriendRecord[]?> SearchUserByName(string name) => RequestIfSignedIn(new FindPlayers(Name: name));
    public async Task<FriendRecord?> SearchUserByShortCode(string shortId) =>
        (await RequestIfSignedIn(new FindPlayers(ShortId: shortId)))?.FirstOrDefault();
    public async Task<FriendRecord?> SearchUserById(string objectId) =>
        (await RequestIfSignedIn(new FindPlayers(Id: objectId)))?.FirstOrDefault();
    public FriendRecord? GetFriendInfo(string userId) => Player.friendInfos.Find(friend => friend.User.Id == userId);

    // ---- the cached list

    static readonly PerPlayer<SyncedList<FriendRecord>> friends =
        new(static () => new(static friend => friend.User.Id, static () => Player.friendInfos,
            Instance.OnFriendsChanged));

    /// <summary>Loads the friends and the blocked players after sign-in.</summary>
    public async Task InitFriendInfos()
    {
        if (!IsSignedIn) return;
        await Cloud.RunAndLogErrors(async () =>
        {
            await LoadFriends();
            foreach (var blockedPlayer in await QueryBlockList() ?? []) AddBlocked(blockedPlayer.User.Id);
        });
    }

    /// <summary>
    /// Reloads the friends if a screen shows them, see <see cref="MenuManager.needUpdateFriendList"/>.
    /// </summary>
    public async Task UpdateFriendInfos()
    {
        if (MenuManager.Instance is { needUpdateFriendList: true }) await TryLoadFriends();
    }

    async Task TryLoadFriends()
    {
        if (!IsSignedIn) return;
        try { await LoadFriends(); }
        catch (Exception error) { Engine.Log.Error("UpdateFriendInfos error:" + error.Message); }
    }

    /// <summary>Reloads the friends and their ranks for a screen that shows them.</summary>
    public async Task ReloadFriends()
    {
        await UpdateFriendInfos();
        List<string> ids = [.. Player.friendInfos.Select(static friend => friend.User.Id)];
        var ranks = await TapDataStorage.Instance.GetFriendsRankingListData(ids);
        foreach (var rank in ranks ?? []) Player.friendRankData[rank.userId] = rank;
    }

    /// <summary>Reloads the friends even if no screen shows them.</summary>
    public async Task RefreshFriendInfos()
    {
        if (MenuManager.Instance != null) await TryLoadFriends();
    }

    async Task LoadFriends()
    {
        string accountId = Player.ObjectId;
        bool isRead = await friends.Value.Read(async () =>
        {
            var latestFriends = await QueryFriendList();
            return Player.ObjectId == accountId ? latestFriends : null;
        });
        if (isRead) Player.areFriendsKnown = true;
    }

    /// <summary>Sorts the friends. Friends can't be blocked, so they are removed from that list.</summary>
    void OnFriendsChanged()
    {
        var sortedFriends = FriendOrder.Sort([.. Player.friendInfos], SortLogic);
        Player.friendInfos.Clear();
        Player.friendInfos.AddRange(sortedFriends);
        foreach (var friend in sortedFriends) Player.friendBlockList.Remove(friend.User.Id);
    }

    public int SortLogic(FriendRecord? a, FriendRecord? b) => FriendOrder.Compare(a, b);

    // ---- friendship

    /// <summary>
    /// Sends a friend request and unblocks the player. If the client is offline, the request is sent later.
    /// </summary>
    /// <param name="onReceived">runs when the server has received the request</param>
    public void AddFriend(string objectId, Action? onReceived = null) => PostRequest(new(Id: objectId), () =>
    {
        Player.friendBlockList.Remove(objectId);
        onReceived?.Invoke();
    });

    [PartnerApi] public void AddFriendByShortCode(string shortId) => PostRequest(new(ShortId: shortId));

    static void PostRequest(AskFriendship request, Action? onReceived = null)
    {
        if (IsSignedIn) Outbox.Instance.Post(request, "好友申请没有送达", onArrival: onReceived);
    }

    public Task DeleteFriend(string objectId) => SendChange(new EndFriendship(objectId), () =>
    {
        friends.Value.OnEntryChanged(objectId, null);
        return UpdateFriendInfos();
    });

    public void ReplyFriendshipRequest(FriendRequest request, ReplyType type)
    {
        if (!IsSignedIn) return;
        RemoveRequest(request.From.Id);
        declinedRequests.Value.RemoveAll(other => other.Id == request.Id);
        if (type == ReplyType.Decline) declinedRequests.Value.Insert(0, request);
        var answer = type switch
        {
            ReplyType.Accept => FriendAnswer.Accept,
            ReplyType.Decline => FriendAnswer.Decline,
            _ => FriendAnswer.Delete
        };
        Outbox.Instance.Post(new AnswerFriendRequest(request.Id, answer), "没能回复好友申请", onArrival: () =>
        {
            if (type == ReplyType.Accept) _ = UpdateFriendInfos();
            if (Player.friendRequests.Count == 0 && hasMoreRequests) _ = Cloud.RunAndLogErrors(LoadRequests);
        });
    }

    /// <param name="onBlocked">runs when the player has been blocked</param>
    public Task BlockFriend(string objectId, Action? onBlocked = null) =>
        SendChange(new BlockPlayer(objectId, true), () =>
    {
        AddBlocked(objectId);
        onBlocked?.Invoke();
        return Task.CompletedTask;
    });

    public Task UnblockFriend(string objectId) => SendChange(new BlockPlayer(objectId, false), () =>
    {
        Player.friendBlockList.Remove(objectId);
        return Task.CompletedTask;
    });

    static void AddBlocked(string id)
    {
        if (!Player.friendBlockList.Contains(id)) Player.friendBlockList.Add(id);
        RemoveRequest(id);
        friends.Value.OnEntryChanged(id, null);
    }
}
