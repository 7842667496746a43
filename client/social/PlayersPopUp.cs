namespace Velmora.Client.Social;

/// <summary>
/// The window above the list of friends. It shows search results, friend requests or blocked players.
/// </summary>
sealed class PlayersPopUp(FriendsView screen) : Panel("", closes: static sounds => sounds.PlayBackReturnSound())
{
    enum Kind { SearchResults, Requests, Blocked }

    /// <summary>The list of players.</summary>
    [Id] readonly ScrollList popUpItemParent = null!;
    [Id] readonly Node emptyContent = null!;
    [Id] readonly Widget popUpTitleTxt = null!;
    readonly List<(FriendRecord Player, FriendRequest? Request)> popUpItems = [];
    Kind kind;

    /// <summary>Number of the last request for a list. Responses to earlier requests are ignored.</summary>
    int lastLoadNumber;

    /// <summary>Whether a search is in progress.</summary>
    bool isSearchUser;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    protected override void OnCreate()
    {
        popUpItemParent.Bind = ShowPlayer;
        popUpItemParent.OnTap(i => screen.ShowCard(popUpItemParent, i, popUpItems[i].Player), "avatarImg");
        popUpItemParent.OnTap(i => GetOrCreate<ChatView>(Scene).Show(popUpItems[i].Player.User.Id), "chatBtn");
        popUpItemParent.OnTap(i => screen.ConfirmRemove(popUpItems[i].Player), "removeBtn");
        BindButton("addBtn", (player, _) => Friends.AddFriend(player, () => ShowToast("已发送好友申请")));
        BindButton("acceptBtn",
            (_, request) => Friends.ReplyFriendshipRequest(request!, TapFriendsAPI.ReplyType.Accept));
        BindButton("declineBtn",
            (_, request) => Friends.ReplyFriendshipRequest(request!, TapFriendsAPI.ReplyType.Decline));
        popUpItemParent.OnTapAsync(i => Unblock(popUpItems[i].Player), "unblockFriendBtn");
        popUpItemParent.OnTap(i => ConfirmBlock(popUpItems[i].Player), "blockFriendBtn");
    }

    /// <summary>
    /// Binds a button of each row to an action. The row disappears at once, while the action continues in the
    /// background.
    /// </summary>
    void BindButton(string button, Action<string, FriendRequest?> action) => popUpItemParent.OnTap(i =>
    {
        var (player, request) = popUpItems[i];
        Remove(player);
        if (kind == Kind.SearchResults && popUpItems.Count == 0) Close();
        action(player.User.Id, request);
    }, button);

    void Remove(FriendRecord player)
    {
        popUpItems.RemoveAll(item => item.Player == player);
        Refresh();
    }

    async Task Unblock(FriendRecord player)
    {
        await Friends.UnblockFriend(player.User.Id);
        Remove(player);
        await Friends.UpdateFriendInfos();
    }

    void ConfirmBlock(FriendRecord player)
    {
        Confirm("拉黑", new("确定拉黑{0}吗", $"[{player.User.Nickname}]"), "确定", async () =>
        {
            await Friends.BlockFriend(player.User.Id);
            Remove(player);
        });
    }

    // ---- the three lists

    /// <summary>Searches for players.</summary>
    /// <param name="name">a name, or an ID that players find in their settings</param>
    public async Task Search(string name)
    {
        if (isSearchUser) return;
        isSearchUser = true;
        try
        {
            lastLoadNumber++;
            int loadNumber = lastLoadNumber;
            var found = await Friends.SearchUserByName(name);
            if (found == null) ShowToast("玩家不存在");
            else
            {
                if (await Friends.SearchUserByShortCode(name) is { } idMatch)
                    found = [idMatch, .. found.Where(player => player.User.Id != idMatch.User.Id)];
                Show(loadNumber, Kind.SearchResults, "查找好友",
                    found.Select(static player => (player, (FriendRequest?)null)));
            }
        }
        finally { isSearchUser = false; }
    }

    public async Task ShowRequests()
    {
        lastLoadNumber++;
        int loadNumber = lastLoadNumber;
        await Task.WhenAll(Friends.LoadRequests(), Friends.LookForDeclinedRequests());
        Show(loadNumber, Kind.Requests, "申请列表", PendingRequests);
    }

    /// <summary>All requests. Those that the player has declined are at the end, and can be accepted later.</summary>
    static IEnumerable<FriendRequest> Requests => UserManager.Instance.friendRequests.Concat(Friends.DeclinedRequests);

    static IEnumerable<(FriendRecord, FriendRequest?)> PendingRequests =>
        Requests.Select(static request => (new FriendRecord(request.From, true, null), (FriendRequest?)request));

    /// <summary>Updates the list when requests arrive or are answered while the window is open.</summary>
    protected override void OnUpdate(float time)
    {
        if (kind != Kind.Requests) return;
        Friends.MarkRequestsSeen();
        if (popUpItems.Select(static item => item.Request).SequenceEqual(Requests)) return;
        popUpItems.Clear();
        popUpItems.AddRange(PendingRequests);
        Refresh();
    }

    public async Task ShowBlocked()
    {
        lastLoadNumber++;
        int loadNumber = lastLoadNumber;
        if (await Friends.QueryBlockList() is { } blocked)
            Show(loadNumber, Kind.Blocked, "黑名单", blocked.Select(static player => (player, (FriendRequest?)null)));
    }

    /// <summary>Shows a list, unless another one has been requested in the meantime.</summary>
    void Show(int loadNumber, Kind kind, string title, IEnumerable<(FriendRecord, FriendRequest?)> players)
    {
        if (loadNumber != lastLoadNumber || !screen.IsOpen) return;
        this.kind = kind;
        popUpItems.Clear();
        popUpItems.AddRange(players);
        popUpTitleTxt.Text = MenuManager.Localization(title);
        emptyContent.Find<Widget>("line").Text = MenuManager.Localization(kind == Kind.SearchResults
            ? "玩家不存在" : "这里还没有人");
        popUpItemParent.Offset = 0;
        Refresh();
        Open();
    }

    protected override void OnHide() => lastLoadNumber++;

    public void Refresh()
    {
        popUpItemParent.Count = popUpItems.Count;
        emptyContent.Visible = popUpItems.Count == 0;
        popUpItemParent.Refresh();
    }

    void ShowPlayer(Node row, int i)
    {
        var (player, request) = popUpItems[i];
        // The signed-in player has declined the request, or the other player has replaced it by a new one.
        bool isEarlier = request != null && !UserManager.Instance.friendRequests.Contains(request);
        row.ShowFriend(player, "remarksTxt");
        string remark = isEarlier ? MenuManager.Localization("之前的申请") : "";
        if (kind != Kind.SearchResults) row.Find<Widget>("remarksTxt").Text = remark;
        bool isFriend = Friends.GetFriendInfo(player.User.Id) != null, isFound = kind == Kind.SearchResults;
        row.Find("acceptBtn").Visible = row.Find("blockFriendBtn").Visible = kind == Kind.Requests;
        row.Find("declineBtn").Visible = kind == Kind.Requests && !isEarlier;
        row.Find("unblockFriendBtn").Visible = kind == Kind.Blocked;
        row.Find("addBtn").Visible = isFound && !isFriend && player.User.Id != UserManager.Instance.ObjectId;
        row.Find("chatBtn").Visible = row.Find("removeBtn").Visible = isFound && isFriend;
    }
}
