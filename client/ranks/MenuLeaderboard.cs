using Velmora.Client.Social;

namespace Velmora.Client.Ranks;

/// <summary>
/// The friends at the edge of the home screen. One page shows them with their status, the other one by rank.
/// </summary>
public sealed class MenuLeaderboard(Node home) : Component
{
    const string PageKey = "last-menuleaderboardtype";

    /// <summary>The pages.</summary>
    const int StatePage = 0, RankPage = 1;
    const float LoadDelay = .2f, UpdateInterval = 1, DimmedTabAlpha = .55f;

    /// <param name="Friend">null for the signed-in player, whose name and avatar may have changed</param>
    readonly record struct Cell(User LoadedUser, FriendRecord? Friend)
    {
        public User User => Friend == null && Player.OwnUser is { } ownUser ? ownUser : LoadedUser;
    }

    [Id] readonly Node menuLeaderboard = null!, emptyContent = null!, chosen = null!, MenuBar = null!;
    [Id] readonly Widget toggleState = null!, toggleRank = null!;
    [Id("friendStateContent")] readonly ScrollList list = null!;
    readonly List<Cell> rankedCells = [], friendCells = [];

    /// <summary>Seconds since the last update.</summary>
    float updateCd;
    int lastChangeCount;

    /// <summary>
    /// <see cref="DataRefresher.RefreshCount"/> when the friends were loaded; the maximum while they are loading.
    /// </summary>
    int lastRefreshCount = int.MaxValue;

    static UserManager Player => UserManager.Instance;

    /// <summary>The page that the player has chosen.</summary>
    int leaderboardType
    {
        get => App.Preferences.GetInt(PageKey);
        set => App.Preferences.SetInt(PageKey, value);
    }

    bool IsRanked => leaderboardType == RankPage;
    List<Cell> Cells => IsRanked ? rankedCells : friendCells;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, home);
        toggleState.Clicked += () => ShowPage(StatePage);
        toggleRank.Clicked += () => ShowPage(RankPage);
        emptyContent.Visible = false;
        ((Widget)emptyContent).Clicked += () => Panel.GetOrCreate<FriendsView>(Scene).SetActive();
        list.Bind = (cell, i) => Fill(cell, Cells[i]);
        list.OnTap(ShowCard);
        RefreshFriends();                       // they are known if the player comes from a match
        Show();
        App.Scheduler.After(Node, LoadDelay, () => _ = Cloud.RunAndLogErrors(Init));
    }

    /// <summary>Reloads the friends. The list may have changed during a match.</summary>
    async Task Init()
    {
        if (!await LoginManager.WaitForPlayer(this)) return;
        await TapFriendsAPI.Instance.RefreshFriendInfos();
        var rows = await TapDataStorage.Instance.GetFriendsRankingListData([Player.ObjectId,
            .. Player.friendInfos.Select(static friend => friend.User.Id)]);
        if (IsDestroyed) return;
        Player.friendRankData.Clear();
        foreach (var row in rows ?? []) Player.friendRankData[row.userId] = row;
        rankedCells.Clear();
        if (rows != null) rankedCells.AddRange(SortByRank(Player.friendRankData.Keys));
        RefreshFriends();
        Show();
        lastRefreshCount = DataRefresher.Instance.RefreshCount;
    }

    /// <summary>
    /// Returns the players in the order of their ranks. Friends without a rank come last. The signed-in player is only
    /// included if they have a rank, or if nobody has one.
    /// </summary>
    static IEnumerable<Cell> SortByRank(ICollection<string> rankedIds)
    {
        if (rankedIds.Count == 0) return FindCells([Player.ObjectId]);
        var unrankedFriends = Player.friendInfos.Where(friend => !rankedIds.Contains(friend.User.Id))
            .Select(static friend => new Cell(friend.User, friend));
        return FindCells(rankedIds).Concat(unrankedFriends);
    }

    /// <summary>Returns the cells of the signed-in player and of friends. Other IDs are skipped.</summary>
    static IEnumerable<Cell> FindCells(IEnumerable<string> ids)
    {
        foreach (string id in ids)
        {
            if (id == Player.ObjectId && Player.OwnUser is { } user) yield return new(user, null);
            else if (TapFriendsAPI.Instance.GetFriendInfo(id) is { } friend) yield return new(friend.User, friend);
        }
    }

    protected override void OnUpdate(float time)
    {
        menuLeaderboard.Visible = !MenuBar.Visible;
        updateCd += time;
        if (updateCd < UpdateInterval) return;
        updateCd = 0;
        if (lastRefreshCount < DataRefresher.Instance.RefreshCount)
        {
            lastRefreshCount = int.MaxValue;
            _ = Cloud.RunAndLogErrors(Init);
        }
        bool haveFriendsChanged = RefreshFriends();
        if (!haveFriendsChanged && lastChangeCount == TapDataStorage.Instance.ChangeCount) return;
        lastChangeCount = TapDataStorage.Instance.ChangeCount;
        Show();
    }

    /// <summary>Returns whether the list of friends has changed.</summary>
    bool RefreshFriends()
    {
        var friendInfos = Player.friendInfos;
        bool isSame = friendInfos.Count == friendCells.Count;
        for (int i = 0; isSame && i < friendInfos.Count; i++)
            isSame = ReferenceEquals(friendInfos[i], friendCells[i].Friend);
        if (isSame) return false;
        friendCells.Clear();
        foreach (var friend in friendInfos) friendCells.Add(new(friend.User, friend));
        return true;
    }

    void ShowPage(int page)
    {
        GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
        leaderboardType = page;
        list.Offset = 0;
        Show();
    }

    void Show()
    {
        foreach (var (tab, isChosen) in ((Widget, bool)[])[(toggleState, !IsRanked), (toggleRank, IsRanked)])
        {
            tab.Children[0].Alpha = isChosen ? 1 : DimmedTabAlpha;
            if (isChosen) chosen.Position.X = tab.Position.X + tab.Size.X * (.5f - tab.Pivot.X);
        }
        emptyContent.Visible = !IsRanked && Player.areFriendsKnown && friendCells.Count == 0;
        list.Count = Cells.Count;
        list.Refresh();
    }

    void Fill(Node cell, Cell player)
    {
        var (avatar, status) = (cell.Find<Widget>("avatar"), cell.Find<Widget>("status"));
        avatar.ShowAvatar(player.User.Avatar);
        avatar.Alpha = IsRanked || player.Friend is { Online: true } ? 1 : .5f;
        status.Visible = !IsRanked;
        if (!IsRanked) status.Text = FriendStatus.FormatShort(player.Friend!);
    }

    void ShowCard(int entry)
    {
        var user = Cells[entry].User;
        Panel.GetOrCreate<PlayerDetails>(Scene)
            .ShowCard(user.Id, user.Avatar, user.Nickname, list.GetEntryCentre(entry), Player.RankOf(user.Id));
    }
}
