namespace Velmora.Client.Social;

/// <summary>
/// The panel with all friends. Those who can play now come first. Players can also search for new friends there.
/// </summary>
public sealed class FriendsView() : Panel("friends", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const float UpdateInterval = 1;

    /// <summary>The list of friends.</summary>
    [Id] readonly ScrollList itemParent = null!;
    [Id] readonly Node emptyFriends = null!, friendsRequestRedDot = null!;
    [Id] readonly Widget input = null!, search = null!, requests = null!, blocked = null!;
    readonly List<FriendRecord> friends = [];
    PlayersPopUp popUpView = null!;
    TextField searchField = null!;

    /// <summary>Seconds until the list is updated.</summary>
    float updateFriendListTime;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    protected override void OnCreate()
    {
        popUpView = AddWindow("popUpView", new PlayersPopUp(this));
        itemParent.Bind = (row, i) =>
        {
            row.ShowFriend(friends[i], "remarksTxt");
            row.Find("redDot").Visible = ChatLog.IsUnread(friends[i].User.Id);
        };
        itemParent.OnTap(i => GetOrCreate<ChatView>(Scene).Show(friends[i].User.Id), "chatBtn");
        itemParent.OnTap(i => ConfirmRemove(friends[i]), "removeBtn");
        itemParent.OnTap(i => ShowCard(itemParent, i, friends[i]), "avatarImg");
        searchField = new(input, 31);
        searchField.Submitted += _ => OnSearchClick();
        search.Clicked += OnSearchClick;
        requests.OnTapAsync(popUpView.ShowRequests);
        blocked.OnTapAsync(popUpView.ShowBlocked);
    }

    protected override void OnShow()
    {
        searchField.Set("");
        popUpView.Widgets.Visible = false;
        _ = Cloud.RunAndLogErrors(Friends.LoadRequests);
        Refresh();
        _ = Cloud.RunAndLogErrors(() => UserManager.Instance.areFriendsKnown
            ? ReloadFriends() : LoadingOverlay.Load(Node, ReloadFriends));
    }

    /// <summary>Reloads the friends; returns null if they can't be loaded.</summary>
    static async Task<List<FriendRecord>?> ReloadFriends()
    {
        await Friends.ReloadFriends();
        return UserManager.Instance is { areFriendsKnown: true } player ? player.friendInfos : null;
    }

    protected override void OnHide()
    {
        if (MenuManager.Instance is { } menu) menu.needUpdateFriendList = false;
    }

    protected override void OnUpdate(float time)
    {
        friendsRequestRedDot.Visible = Friends.HasNewRequests;
        updateFriendListTime -= time;
        if (updateFriendListTime <= 0) Refresh();
    }

    /// <summary>
    /// Shows the friends that were last loaded. <c>needUpdateFriendList</c> makes the client reload the friends when
    /// something changes.
    /// </summary>
    void Refresh()
    {
        updateFriendListTime = UpdateInterval;
        if (MenuManager.Instance is { } menu) menu.needUpdateFriendList = true;
        friends.Clear();
        friends.AddRange(UserManager.Instance.friendInfos);
        itemParent.Count = friends.Count;
        emptyFriends.Visible = UserManager.Instance.areFriendsKnown && friends.Count == 0;
        itemParent.Refresh();
    }

    void OnSearchClick()
    {
        string name = searchField.Text;
        searchField.Set(name);                            // the next name that the player types replaces this one
        if (name == "") ShowToast("昵称不可为空");
        else _ = PressHandler.Run(search, () => popUpView.Search(name));
    }

    // ---- actions for the rows of this panel and of its window

    internal void ShowCard(ScrollList list, int entry, FriendRecord player) =>
        GetOrCreate<PlayerDetails>(Scene).ShowCard(player.User.Id, player.User.Avatar, player.User.Nickname,
            list.GetEntryCentre(entry), level: null, this);

    internal void ConfirmRemove(FriendRecord friend)
    {
        Confirm("删除好友", new("确定删除{0}吗", $"[{friend.User.Nickname}]"), "确定", async () =>
        {
            await Friends.SetRichPresenceAwait("delete", friend.User.Id);
            await Friends.DeleteFriend(friend.User.Id);
            Refresh();
            popUpView.Refresh();
        });
    }
}
