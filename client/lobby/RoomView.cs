using Velmora.Client.Ranks;
using Velmora.Screen.Text;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The team room: its members, friends to invite, and the button with which the leader starts a search.
/// </summary>
public sealed class RoomView()
    : Panel("team", opens: static sounds => sounds.PlayBackReturnSound(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Widget titleTxt = null!, closeBtn = null!, hostTxt = null!;

    /// <summary>The button that starts a search.</summary>
    [Id] readonly Widget startMatchingBnt = null!;
    [Id] readonly Node search = null!;
    MatchingPlayer[] players = [];
    MenuManager menu = null!;

    protected override void OnCreate()
    {
        menu = MenuManager.Instance!;
        menu.matchingRoomView = Widgets;
        var friends = Widgets.Attach(new InviteFriends());
        Widgets.Attach(new RoomChatView());
        search.Attach(new SearchIndicator());
        players = [.. Enumerable.Range(0, 3)
            .Select(i => new MatchingPlayer(Widgets.Find("player" + i), friends.RequestFriendship, friends.ShowCard,
                friends.HandleEmptySeatTap))];
        startMatchingBnt.Clicked += Start;
        menu.Changed += Refresh;
        Refresh();
    }

    /// <summary>Starts the search. If friends haven't returned, names them, and offers to go on without them.</summary>
    void Start()
    {
        var team = menu.Team;
        string names = string.Join(' ', team.MissingFriends.Select(id => $"[{RichText.Escape(team.NameOf(id))}]"));
        if (names == "") team.OnStartMatching();
        else
            Confirm("提示", new("还在上一局：{0}。不等了吗？之后可以再邀请", names), "不等了", team.RemoveMissingFriends, "继续等待");
    }

    protected override void OnShow() => NoviceGuidanceView.ExplainPage(1);

    protected override void OnDestroy() => menu.Changed -= Refresh;

    /// <summary>
    /// Closes the page and leaves the team, because the player goes back. Does nothing during a search.
    /// </summary>
    public override void Close()
    {
        if (menu.Team.isMatching) return;
        base.Close();
        menu.Leave();
        // Open the page for choosing a mode, even if the player has come directly from a match.
        Panel page = menu.modeType == MatchModeType.Qualifying ? GetOrCreate<QualifyingView>(Scene)
            : GetOrCreate<ModeView>(Scene);
        page.OpenAtOnce();                              // with an animation, the home screen would flash up
        page.Open();                                    // selects the first tab
    }

    void Refresh()
    {
        titleTxt.Text = MenuManager.Localization(MatchMode.Of(menu.modeType).Name);
        var team = menu.Team;
        closeBtn.Enabled = !team.isMatching;
        search.Visible = menu.PopUp.IsShown;
        startMatchingBnt.Visible = team.IsLeader;
        hostTxt.Text = team.isMatching ? "" : MenuManager.HostHint;
        startMatchingBnt.Enabled = !menu.IsOffline;
        App.Screens.ApplyLook(startMatchingBnt, team.CanStart ? "btn_play" : "btn_play_disabled");
        for (int i = 0; i < players.Length; i++)
        {
            if (team.Seats[i] is { } member)
                players[i].SetUserInfo(member.UserId, member.Name, member.IsMaster, member.Absence);
            else players[i].ClearUserInfo();
            players[i].CanInvite = !menu.IsConnecting;
        }
    }
}
