using Velmora.Client.Ranks;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The team room: its members, friends to invite, and the button with which the leader starts a search.
/// </summary>
public sealed class RoomView()
    : Panel("team", opens: static sounds => sounds.PlayBackReturnSound(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Widget titleTxt = null!, closeBtn = null!;

    /// <summary>The button that starts a search.</summary>
    [Id] readonly Widget startMatchingBnt = null!;
    [Id] readonly Node search = null!;
    MatchingPlayer[] players = [];
    MenuManager lobby = null!;

    protected override void OnCreate()
    {
        lobby = MenuManager.Instance!;
        lobby.matchingRoomView = Widgets;
        var friends = Widgets.Attach(new InviteFriends());
        Widgets.Attach(new RoomChatView());
        search.Attach(new SearchIndicator());
        players = [.. Enumerable.Range(0, 3)
            .Select(i => new MatchingPlayer(Widgets.Find("player" + i), friends.RequestFriendship, friends.ShowCard,
                friends.HandleEmptySeatTap))];
        startMatchingBnt.Clicked += () => lobby.Team.OnStartMatching();
        lobby.Changed += Refresh;
        Refresh();
    }

    protected override void OnShow() => NoviceGuidanceView.ExplainPage(1);

    protected override void OnDestroy() => lobby.Changed -= Refresh;

    /// <summary>
    /// Closes the page and leaves the team, because the player goes back. Does nothing during a search.
    /// </summary>
    public override void Close()
    {
        if (lobby.Team.isMatching) return;
        base.Close();
        lobby.Leave();
        // Open the page for choosing a mode, even if the player has come directly from a match.
        Panel page = lobby.modeType == MatchModeType.Qualifying ? GetOrCreate<QualifyingView>(Scene)
            : GetOrCreate<ModeView>(Scene);
        page.OpenAtOnce();                              // with an animation, the home screen would flash up
        page.Open();                                    // selects the first tab
    }

    void Refresh()
    {
        titleTxt.Text = MenuManager.Localization(MatchMode.Of(lobby.modeType).Name);
        var team = lobby.Team;
        closeBtn.Enabled = !team.isMatching;
        search.Visible = lobby.PopUp.IsShown;
        startMatchingBnt.Visible = team.IsLeader;
        startMatchingBnt.Enabled = team.CanStart && !lobby.IsOffline;
        for (int i = 0; i < players.Length; i++)
        {
            if (team.Seats[i] is { } member)
                players[i].SetUserInfo(member.UserId, member.Name, member.IsMaster, member.IsBack);
            else players[i].ClearUserInfo();
            players[i].CanInvite = !lobby.IsConnecting;
        }
    }
}
