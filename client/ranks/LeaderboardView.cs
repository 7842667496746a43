using System.Globalization;
using Velmora.Client.Social;
using Velmora.Screen.Drawing;

namespace Velmora.Client.Ranks;

/// <summary>Who leads, by rank or on the ladder, among all or among friends; and always the own line.</summary>
public sealed class LeaderboardView() : Panel("rankings", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const int Ranked = 0, Ladder = 1, WholeRegion = 0, Friends = 1;
    const int TapReach = 14, PlaceSize = 44, WordSize = 26;
    const string OwnName = "#FFD800", LadderIcon = "face/xianlong";

    /// <summary>Gold, silver and bronze.</summary>
    static readonly Color[] crowns = [Color.White, Colours.Parse("#D6DCEE"), Colours.Parse("#E8A878")];

    static readonly string[,] titles = { { "全区排位榜", "好友排位榜" }, { "全区天梯榜", "好友天梯榜" } };

    [Id] readonly Widget title = null!, toggle0 = null!, toggle1 = null!, other = null!, otherIcon = null!, otherTxt = null!, rule = null!, far = null!;
    [Id] readonly Node ruleDetail = null!, wholeRegionEmptyContent = null!, podium = null!, wholeRegionItem = null!;
    [Id("wholeRegionContent")] readonly ScrollList list = null!;
    Rankings rankings = null!;
    Tabs toggles = null!;
    List<Standing> board = [];
    Standing own = null!;
    int type;

    bool IsLadder => type == Ladder;

    protected override void OnCreate()
    {
        rankings = Rankings.Of(Scene);
        rankings.Changed += () => { if (IsOpen) Refresh(); };
        toggles = new([toggle0, toggle1]);
        toggles.Changed += _ =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            Turn();
        };
        other.Clicked += OnSwitchType;
        list.Bind = (row, i) => Fill(row, board[i]);
        list.OnTap(i => ShowCard(board[i]), "avatar");
        list.OnTap(i => Of<ChatView>(Scene).Show(board[i].UserId), "chatBtn");
        list.OnTap(i => AskFriendship(board[i]), "addFriendBtn");
        wholeRegionItem.Find<Widget>("avatar").Clicked += () => ShowCard(own);
        rule.Attach(new Explanation(ruleDetail));
        // A tap beside everything closes, a drag there doesn't.
        far.Touched += touch => { if (touch.Phase == Phase.Up && Vector2.Distance(touch.At, touch.Start) < TapReach * far.TotalScale) Close(); };
    }

    /// <param name="type">0: by rank; 1: the ladder</param>
    public void OnChangeActive(int type)
    {
        this.type = type;
        SetActive();
    }

    protected override void OnShow()
    {
        toggles.Choose(Friends, silent: true);
        Turn();
        if (!rankings.AreCurrent) _ = Cloud.Alone(() => Waiting.Until(Node, rankings.Known));
    }

    void OnSwitchType()
    {
        type = IsLadder ? Ranked : Ladder;
        Turn();
    }

    void Turn()
    {
        list.Offset = 0;
        Refresh();
    }

    void Refresh()
    {
        bool isFriends = toggles.Chosen == Friends;
        (board, own) = (rankings.Board(IsLadder, isFriends), rankings.OwnLine(IsLadder, isFriends));
        title.Text = MenuManager.Localization(titles[type, toggles.Chosen]);
        (otherIcon.Look, otherTxt.Text) = IsLadder ? ("rank/7", MenuManager.Localization("排位赛")) : (LadderIcon, MenuManager.Localization("天梯赛"));
        wholeRegionEmptyContent.Visible = toggles.Chosen == WholeRegion && rankings.AreKnown && board.Count == 0;
        podium.Visible = board.Count > 0;
        wholeRegionItem.Visible = rankings.AreKnown && (!isFriends || UserManager.Instance.friendInfos.Count > 0);
        Fill(wholeRegionItem, own);
        list.Count = board.Count;
        list.Refresh();
    }

    void Fill(Node row, Standing who)
    {
        Widget crown = row.Find<Widget>("crown"), rank = row.Find<Widget>("rank"), badge = row.Find<Widget>("rankIcon"),
            score = row.Find<Widget>("score"), star = row.Find<Widget>("star");
        crown.Visible = who.Rank <= crowns.Length;
        if (crown.Visible) crown.Tint = crowns[who.Rank - 1];
        bool isListed = who.Rank <= Rankings.Top;
        (rank.Text, rank.Style) =
            (crown.Visible ? "" : isListed
                ? Numbers.Of(who.Rank) : MenuManager.Localization("未上榜"), rank.Style with { Size = isListed ? PlaceSize : WordSize });
        row.Find<Widget>("avatar").ShowFaceOf(who.UserId, who.Avatar);
        var name = row.Find<Widget>("nickname");
        (name.Text, name.Style) = (Typed.Line(who.Name), name.Style with { Colour = who.IsOwn ? Colours.Parse(OwnName) : Color.White });
        if (IsLadder) (badge.Visible, badge.Look) = (true, LadderIcon);
        else badge.ShowRank(who.Level);
        score.Text = IsLadder ? Numbers.Of(who.Score) : UserManager.Instance.GetQualifyingLevelName(who.Level - 1, isHomePage: false);
        row.Find("starIcon").Visible = !IsLadder;
        star.Text = IsLadder ? "" : "x " + who.Stars.ToString(CultureInfo.InvariantCulture);
        bool isFriend = who.Friend != null;
        (row.Find("chatBtn").Visible, row.Find("addFriendBtn").Visible) = (isFriend && !who.IsOwn, !isFriend && !who.IsOwn);
    }

    void ShowCard(Standing who) =>
        Of<PlayerDetails>(Scene).Show(who.UserId, who.Avatar, who.Name, who.Level);

    void AskFriendship(Standing who)
    {
        Ask("添加好友", new(IsLadder ? "确认添加[{0}]？" : "确定添加{0}吗", IsLadder ? who.Name : $"[{who.Name}]"), "确定",
            () => TapFriendsAPI.Instance.AddFriend(who.UserId, () => Say("已发送好友申请")));
    }
}
