using Velmora.Screen.Drawing;
using Velmora.Screen.Text;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>A custom room or a duel: both teams, the spectators, and the settings of the host.</summary>
public sealed class RoomPanel() : Panel("room")
{
    /// <summary>A match needs two players. All others in the room can be spectators.</summary>
    const int MinPlayers = 2;

    const int SeatsPerTeam = 3;

    static readonly Color ownColour = Colours.Parse("#FFD800");

    [Id] readonly Widget roomName = null!, roomKey = null!, observers = null!, fillAi = null!, clone = null!,
        start = null!, modeTxt = null!, hostTxt = null!;
    [Id("switch")] readonly Widget switchTeamButton = null!;

    /// <summary>The seats of spectators, and the ring around each seat.</summary>
    Widget[] spectators = [], spectatorRings = [];
    TeamSeat[][] teams = [];
    MenuManager menu = null!;

    /// <summary>A seat, and the node that is shown while it is free.</summary>
    readonly record struct TeamSeat(Widget Seat, Node Free);

    protected override void OnCreate()
    {
        menu = MenuManager.Instance!;
        teams = [CreateSeats("teamA"), CreateSeats("teamB")];
        spectatorRings = [.. observers.Children.Skip(1).Cast<Widget>()];
        spectators = [.. spectatorRings.Select(ring =>
            observers.Add(new Widget { Position = ring.Position, Size = ring.Size, DesignSize = ring.DesignSize,
                Anchor = ring.Anchor, Pivot = ring.Pivot }))];
        // The table shows a sample avatar on the first seat.
        observers.Find<Widget>("o0").Look = "portrait_ring";
        observers.Find("o0").Alpha = observers.Children[2].Alpha;
        Widgets.Attach(new RoomChatView());
        switchTeamButton.Clicked += menu.SwitchTeam;
        observers.Clicked += menu.SwitchObserver;
        fillAi.Clicked += menu.ChangeFillAiState;
        clone.Clicked += menu.ChangeCloneState;
        start.Clicked += menu.StartGame;
        menu.Changed += Refresh;
        Refresh();
    }

    TeamSeat[] CreateSeats(string teamId)
    {
        var node = Widgets.Find(teamId);
        float top = node.Children[1].Position.Y, step = node.Children[2].Position.Y - top;
        var position = node.Children[1].Position;
        foreach (var sample in node.Children.Skip(1).ToArray()) sample.Destroy();
        return [.. Enumerable.Range(0, SeatsPerTeam)
            .Select(i => new TeamSeat((Widget)AddPart("seat", i), AddPart("free", i)))];

        Node AddPart(string part, int i)
        {
            var partNode = node.Add(App.Screens.BuildPart("room", part));
            partNode.Position = position with { Y = top + i * step };
            return partNode;
        }
    }

    protected override void OnDestroy() => menu.Changed -= Refresh;

    public override void Close()
    {
        base.Close();
        if (menu.Page == MenuPage.Room) menu.Leave();
    }

    void Refresh()
    {
        start.Enabled = switchTeamButton.Enabled = observers.Enabled = fillAi.Enabled = clone.Enabled =
            !menu.IsOffline;
        if (MenuManager.Room is not { } room) return;
        var properties = room.Properties;
        bool isMaster = MenuManager.IsMaster, isCustom = menu.modeType == MatchModeType.CreateRoom;
        roomName.Text = isCustom
            ? RichText.Escape(properties.Get(RoomProperties.Title))
            : MenuManager.Localization(MatchMode.Of(menu.modeType).Name);
        modeTxt.Visible = !isCustom;
        roomKey.Visible = menu.GetRoomKey() != "";
        roomKey.Text = $"{MenuManager.Localization("密钥")} {menu.GetRoomKey()}";
        // The start button appears when the room has given the player a place in a team or among the spectators.
        start.Visible = menu.CanStartGame && !properties.Get(RoomProperties.HasStarted)
            && UIMain.Client!.LocalPlayer.Properties.Has(PlayerProperties.Side);
        hostTxt.Text = start.Visible || properties.Get(RoomProperties.HasStarted) ? "" : MenuManager.HostHint;
        ShowSetting(fillAi, properties.Get(RoomProperties.HasBots), "填充AI", "不填充AI");
        ShowSetting(clone, properties.Get(RoomProperties.AreClones), "克隆开启", "克隆关闭");
        for (int team = 0; team < teams.Length; team++)
            for (int i = 0; i < SeatsPerTeam; i++)
                ShowSeat(teams[team][i], FindPlayer(room, team, i), i < menu.TeamSize);
        int maxSpectators = MatchMode.Of(menu.modeType).Seats - MinPlayers;
        for (int i = 0; i < spectators.Length; i++)
        {
            spectatorRings[i].Visible = i < maxSpectators;
            var spectator = FindPlayer(room, MenuManager.ObserverTeamId, i);
            spectators[i].Visible = spectator != null;
            if (spectator != null) ShowPlayer(spectators[i], spectators[i], spectator);
        }

        void ShowSetting(Widget button, bool isOn, string on, string off)
        {
            button.Visible = isCustom;
            button.Enabled = isMaster && !menu.IsOffline;
            App.Screens.ApplyLook(button, isOn ? "btn_gold_selected" : "btn_cream");
            button.Text = MenuManager.Localization(isOn ? on : off);
        }
    }

    /// <summary>
    /// Returns one of the players in a team, or of the spectators. The local player is in neither until the room has
    /// given them a place.
    /// </summary>
    static RoomPlayer? FindPlayer(Online.Room room, int team, int number) =>
        room.Players.Where(player => !player.IsLocal || player.Properties.Has(PlayerProperties.Side))
            .Where(player => player.Properties.Get(PlayerProperties.Side, MenuManager.ObserverTeamId) == team)
            .ElementAtOrDefault(number);

    /// <summary>Shows a player's avatar. It is half transparent while the player's connection is broken.</summary>
    static void ShowPlayer(Node place, Widget face, RoomPlayer player)
    {
        place.Alpha = player.IsInactive ? .5f : 1;
        face.ShowAvatar(player.Properties.Get(PlayerProperties.AvatarUrl));
    }

    static void ShowSeat(TeamSeat place, RoomPlayer? player, bool exists)
    {
        (place.Seat.Visible, place.Free.Visible) = (player != null, player == null && exists);
        if (player == null) return;
        place.Seat.Look = player.IsLocal ? "row_dark_selected" : "row_dark";
        var name = place.Seat.Find<Widget>("name");
        name.Text = RichText.Escape(player.NickName);
        name.Style = name.Style with { Colour = player.IsLocal ? ownColour : Color.White };
        ShowPlayer(place.Seat, place.Seat.Find<Widget>("avatar"), player);
        place.Seat.Find("crown").Visible = player.IsMasterClient;
    }
}
