/*
 * Fills one list and the player's own line from a Rankings object, for the combination of type
 * (ranks or ladder) and selected tab (whole region or friends). OnChangeActive stores the type
 * before the panel opens, and OnShow selects the friends tab and starts loading if the rankings
 * aren't current. Switching the type or tab goes through ShowPage to Refresh, while the Changed
 * event of the rankings calls Refresh directly. Refresh replaces entries and ownEntry, which Fill
 * and the tap handlers then read.
 */
using System.Globalization;
using Velmora.Client.Social;
using Velmora.Screen.Drawing;

namespace Velmora.Client.Ranks;

/// <summary>
/// Rankings by rank or by ladder score, among all players or among friends, always with the player's own line.
/// </summary>
public sealed class LeaderboardView() : Panel("rankings", opens: static sounds => sounds.PlayCommonButtonClick())
{
    /// <summary>The values of <see cref="type"/>.</summary>
    const int Ranked = 0, Ladder = 1;

    /// <summary>The indices of the tabs.</summary>
    const int WholeRegion = 0, Friends = 1;
    const int MaxTapDistance = 14, RankFontSize = 44, UnrankedFontSize = 26;
    const string OwnNameColour = "#FFD800", LadderIcon = "face/xianlong";

    /// <summary>Tints of the crowns for gold, silver and bronze.</summary>
    static readonly Color[] crownTints = [Color.White, Colours.Parse("#D6DCEE"), Colours.Parse("#E8A878")];

    /// <summary>
    /// Indexed by type first and tab second, so the order has to match the constants above:
    /// titles[Ladder, Friends] is the last text.
    /// </summary>
    static readonly string[,] titles = { { "全区排位榜", "好友排位榜" }, { "全区天梯榜", "好友天梯榜" } };

    [Id] readonly Widget title = null!, toggle0 = null!, toggle1 = null!;

    /// <summary>
    /// The button that switches between ranks and ladder, with the icon and the name of the other one.
    /// </summary>
    [Id] readonly Widget other = null!, otherIcon = null!, otherTxt = null!;

    /// <summary>The button that shows the rules while it is pressed.</summary>
    [Id] readonly Widget rule = null!;

    /// <summary>The area around the panel.</summary>
    [Id] readonly Widget far = null!;
    [Id] readonly Node ruleDetail = null!, wholeRegionEmptyContent = null!, podium = null!;

    /// <summary>The player's own line below the ranking.</summary>
    [Id] readonly Node wholeRegionItem = null!;
    [Id("wholeRegionContent")] readonly ScrollList list = null!;
    Rankings rankings = null!;
    Tabs toggles = null!;
    List<LeaderboardEntry> entries = [];
    /// <summary>
    /// Has no value until the first Refresh, which OnShow reaches before the player can tap the
    /// line.
    /// </summary>
    LeaderboardEntry ownEntry = null!;
    int type;

    bool IsLadder => type == Ladder;

    protected override void OnCreate()
    {
        rankings = Rankings.GetOrCreate(Scene);
        // A closed panel can ignore the event, because OnShow fetches the entries again.
        rankings.Changed += () => { if (IsOpen) Refresh(); };
        toggles = new([toggle0, toggle1]);
        toggles.Changed += _ =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            ShowPage();
        };
        other.Clicked += OnSwitchType;
        // This and the tap handlers read the field when they run, so they follow each new list
        // that Refresh assigns.
        list.Bind = (row, i) => Fill(row, entries[i]);
        list.OnTap(i => ShowCard(entries[i]), "avatar");
        list.OnTap(i => GetOrCreate<ChatView>(Scene).Show(entries[i].UserId), "chatBtn");
        list.OnTap(i => RequestFriendship(entries[i]), "addFriendBtn");
        wholeRegionItem.Find<Widget>("avatar").Clicked += () => ShowCard(ownEntry);
        rule.Attach(new Tooltip(ruleDetail));
        // A tap next to the panel closes the panel, a drag doesn't.
        far.Touched += touch =>
        {
            // The limit grows with the scale of the panel: at a scale of 2, a touch may move by
            // almost 28 units and still count as a tap.
            bool isTap = Vector2.Distance(touch.Position, touch.Start) < MaxTapDistance * far.TotalScale;
            if (touch.Phase == TouchPhase.Up && isTap) Close();
        };
    }

    /// <summary>Opens the panel, or closes it if it is open.</summary>
    /// <param name="type">0 for ranks, 1 for the ladder</param>
    public void OnChangeActive(int type)
    {
        this.type = type;
        SetActive();
    }

    protected override void OnShow()
    {
        // The selection is silent, so the page is drawn by the explicit call below and opening
        // doesn't depend on the handler of the tabs.
        toggles.Select(Friends, silent: true);
        ShowPage();
        // What is already known is on screen before loading starts. New data gets there through
        // the Changed event, not through this call.
        if (!rankings.AreCurrent) _ = Cloud.RunAndLogErrors(() => LoadingOverlay.Load(Node, rankings.GetOrLoad));
    }

    void OnSwitchType()
    {
        type = IsLadder ? Ranked : Ladder;
        ShowPage();
    }

    void ShowPage()
    {
        // Another ranking starts at its top. Refresh leaves the offset alone, so that an update in
        // the background doesn't move the list under the player's finger.
        list.Offset = 0;
        Refresh();
    }

    void Refresh()
    {
        bool isFriends = toggles.SelectedIndex == Friends;
        (entries, ownEntry) = (rankings.GetEntries(IsLadder, isFriends), rankings.GetOwnEntry(IsLadder, isFriends));
        title.Text = MenuManager.Localization(titles[type, toggles.SelectedIndex]);
        (otherIcon.Look, otherTxt.Text) = IsLadder
            ? ("rank/7", MenuManager.Localization("排位赛")) : (LadderIcon, MenuManager.Localization("天梯赛"));
        // Waits for the rankings to be loaded, as an empty list means nothing before that. The
        // friends tab doesn't show this hint.
        wholeRegionEmptyContent.Visible = toggles.SelectedIndex == WholeRegion && rankings.AreLoaded
            && entries.Count == 0;
        podium.Visible = entries.Count > 0;
        wholeRegionItem.Visible = rankings.AreLoaded && (!isFriends || UserManager.Instance.friendInfos.Count > 0);
        // Runs even while the line is hidden, so GetOwnEntry has to return an entry before the
        // rankings are loaded too.
        Fill(wholeRegionItem, ownEntry);
        list.Count = entries.Count;
        list.Refresh();
    }

    /// <summary>
    /// Serves both the rows of the list and the player's own line. Rows are filled repeatedly, so
    /// each property is set in both cases; otherwise a row could keep the look of its previous
    /// entry.
    /// </summary>
    void Fill(Node row, LeaderboardEntry entry)
    {
        Widget crown = row.Find<Widget>("crown"), rank = row.Find<Widget>("rank"), badge = row.Find<Widget>("rankIcon"),
            score = row.Find<Widget>("score"), star = row.Find<Widget>("star");
        crown.Visible = entry.Rank <= crownTints.Length;
        // Ranks count from 1: rank 2 takes the tint at index 1, silver, and rank 4 gets a number
        // instead of a crown.
        if (crown.Visible) crown.Tint = crownTints[entry.Rank - 1];
        // A rank beyond MaxEntries stands for a player outside the ranking, who gets a text in a
        // smaller font instead of a number.
        bool isListed = entry.Rank <= Rankings.MaxEntries;
        if (crown.Visible) rank.Text = "";
        else rank.Text = isListed ? Numbers.Format(entry.Rank) : MenuManager.Localization("未上榜");
        rank.Style = rank.Style with { Size = isListed ? RankFontSize : UnrankedFontSize };
        row.Find<Widget>("avatar").ShowAvatarOf(entry.UserId, entry.Avatar);
        var name = row.Find<Widget>("nickname");
        name.Text = PlayerText.ToSingleLine(entry.Name);
        name.Style = name.Style with { Colour = entry.IsOwn ? Colours.Parse(OwnNameColour) : Color.White };
        if (IsLadder)
        {
            badge.Visible = true;
            badge.Look = LadderIcon;
        }
        else badge.ShowRank(entry.Level);
        // Levels count from 1 but the name lookup from 0, so level 11 is looked up as 10.
        score.Text = IsLadder
            ? Numbers.Format(entry.Score)
            : UserManager.Instance.GetQualifyingLevelName(entry.Level - 1, isHomePage: false);
        row.Find("starIcon").Visible = !IsLadder;
        star.Text = IsLadder ? "" : "x " + entry.Stars.ToString(CultureInfo.InvariantCulture);
        bool isFriend = entry.Friend != null;
        // The two buttons exclude each other, and the player's own line has neither.
        row.Find("chatBtn").Visible = isFriend && !entry.IsOwn;
        row.Find("addFriendBtn").Visible = !isFriend && !entry.IsOwn;
    }

    void ShowCard(LeaderboardEntry entry) =>
        GetOrCreate<PlayerDetails>(Scene).Show(entry.UserId, entry.Avatar, entry.Name, entry.Level);

    void RequestFriendship(LeaderboardEntry entry)
    {
        // Both wordings put the name in brackets. The ladder has them in its text, the ranks add
        // them to the argument: for Ann, "确认添加[Ann]？" and "确定添加[Ann]吗".
        Confirm("添加好友", new(IsLadder ? "确认添加[{0}]？" : "确定添加{0}吗", IsLadder ? entry.Name : $"[{entry.Name}]"), "确定",
            () => TapFriendsAPI.Instance.AddFriend(entry.UserId, () => ShowToast("已发送好友申请")));
    }
}
