namespace Velmora.Client.Social;

/// <summary>The window over the friends: players who were found, who ask for friendship, or who are blocked.</summary>
sealed class PlayersPopUp(FriendsView screen) : Panel("", closes: static sounds => sounds.PlayBackReturnSound())
{
    enum Kind { Found, Requests, Blocked }

    [Id] readonly ScrollList popUpItemParent = null!;
    [Id] readonly Node emptyContent = null!;
    [Id] readonly Widget popUpTitleTxt = null!;
    readonly List<(FriendRecord Who, FriendRequest? Request)> popUpItems = [];
    Kind kind;
    int asked;
    bool isSearchUser;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    protected override void OnCreate()
    {
        popUpItemParent.Bind = ShowPlayer;
        popUpItemParent.OnTap(i => screen.ShowCard(popUpItemParent, i, popUpItems[i].Who), "avatarImg");
        popUpItemParent.OnTap(i => Of<ChatView>(Scene).Show(popUpItems[i].Who.User.Id), "chatBtn");
        popUpItemParent.OnTap(i => screen.AskRemove(popUpItems[i].Who), "removeBtn");
        OnTap("addBtn", (who, _) => Friends.AddFriend(who, () => Say("已发送好友申请")));
        OnTap("acceptBtn", (_, request) => Friends.ReplyFriendshipRequest(request!, TapFriendsAPI.ReplyType.Accept));
        OnTap("declineBtn", (_, request) => Friends.ReplyFriendshipRequest(request!, TapFriendsAPI.ReplyType.Decline));
        popUpItemParent.OnPress(i => Unblock(popUpItems[i].Who), "unblockFriendBtn");
        popUpItemParent.OnTap(i => AskBlock(popUpItems[i].Who), "blockFriendBtn");
    }

    /// <summary>What goes by the outbox: the row goes at once, so a second tap meets another one.</summary>
    void OnTap(string button, Action<string, FriendRequest?> act) => popUpItemParent.OnTap(i =>
    {
        var (who, request) = popUpItems[i];
        Remove(who);
        if (kind == Kind.Found && popUpItems.Count == 0) Close();
        act(who.User.Id, request);
    }, button);

    void Remove(FriendRecord who)
    {
        popUpItems.RemoveAll(item => item.Who == who);
        Refresh();
    }

    async Task Unblock(FriendRecord who)
    {
        await Friends.UnblockFriend(who.User.Id);
        Remove(who);
        await Friends.UpdateFriendInfos();
    }

    void AskBlock(FriendRecord who)
    {
        Ask("拉黑", new("确定拉黑{0}吗", $"[{who.User.Nickname}]"), "确定", async () =>
        {
            await Friends.BlockFriend(who.User.Id);
            Remove(who);
        });
    }

    // ---- the three lists

    /// <param name="name">or the ID in the other one's settings</param>
    public async Task Search(string name)
    {
        if (isSearchUser) return;
        isSearchUser = true;
        try
        {
            int mine = ++asked;
            var found = await Friends.SearchUserByName(name);
            if (found == null) Say("玩家不存在");
            else
            {
                if (await Friends.SearchUserByShortCode(name) is { } numbered) found = [numbered, .. found.Where(who => who.User.Id != numbered.User.Id)];
                Show(mine, Kind.Found, "查找好友", found.Select(static who => (who, (FriendRequest?)null)));
            }
        }
        finally { isSearchUser = false; }
    }

    public async Task ShowRequests()
    {
        int mine = ++asked;
        await Friends.LookForRequests();
        Show(mine, Kind.Requests, "申请列表", Waiting);
    }

    static IEnumerable<(FriendRecord, FriendRequest?)> Waiting =>
        UserManager.Instance.friendRequests.Select(static request => (new FriendRecord(request.From, true, null), (FriendRequest?)request));

    /// <summary>Who asks while it is open stands there, too, and who has his answer doesn't.</summary>
    protected override void OnUpdate(float time)
    {
        if (kind != Kind.Requests) return;
        Friends.SeeRequests();
        if (popUpItems.Select(static item => item.Request).SequenceEqual(UserManager.Instance.friendRequests)) return;
        popUpItems.Clear();
        popUpItems.AddRange(Waiting);
        Refresh();
    }

    public async Task ShowBlocked()
    {
        int mine = ++asked;
        if (await Friends.QueryBlockList() is { } blocked) Show(mine, Kind.Blocked, "黑名单", blocked.Select(static who => (who, (FriendRequest?)null)));
    }

    /// <summary>Only what was asked for last is shown.</summary>
    void Show(int mine, Kind kind, string title, IEnumerable<(FriendRecord, FriendRequest?)> players)
    {
        if (mine != asked || !screen.IsOpen) return;
        this.kind = kind;
        popUpItems.Clear();
        popUpItems.AddRange(players);
        popUpTitleTxt.Text = MenuManager.Localization(title);
        emptyContent.Find<Widget>("line").Text = MenuManager.Localization(kind == Kind.Found ? "玩家不存在" : "这里还没有人");
        popUpItemParent.Offset = 0;
        Refresh();
        Open();
    }

    protected override void OnHide() => asked++;

    public void Refresh()
    {
        (popUpItemParent.Count, emptyContent.Visible) = (popUpItems.Count, popUpItems.Count == 0);
        popUpItemParent.Refresh();
    }

    void ShowPlayer(Node row, int i)
    {
        var who = popUpItems[i].Who;
        row.ShowFriend(who, "remarksTxt");
        if (kind != Kind.Found) row.Find<Widget>("remarksTxt").Text = "";
        bool isFriend = Friends.GetFriendInfo(who.User.Id) != null, isFound = kind == Kind.Found;
        foreach (string button in (ReadOnlySpan<string>)["acceptBtn", "declineBtn", "blockFriendBtn"]) row.Find(button).Visible = kind == Kind.Requests;
        row.Find("unblockFriendBtn").Visible = kind == Kind.Blocked;
        row.Find("addBtn").Visible = isFound && !isFriend && who.User.Id != UserManager.Instance.ObjectId;
        row.Find("chatBtn").Visible = row.Find("removeBtn").Visible = isFound && isFriend;
    }
}
