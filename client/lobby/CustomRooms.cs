using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Rooms that players create themselves: their list, teams, spectators, bots and clones.</summary>
public sealed class CustomRooms(GameLobby lobby)
{
    const int SpectatorSide = PlayerProperties.SpectatorSide, ThisChannel = (int)Channel.Online;

    readonly Dictionary<string, RoomEntry> roomsByName = [];

    /// <summary>All listed rooms, those that wait for players first.</summary>
    public IReadOnlyCollection<RoomEntry> SortedRooms =>
        [.. roomsByName.Values.OrderBy(static room => room.Properties.Get(RoomProperties.HasStarted)
            || room.PlayerCount >= room.MaxPlayers)];

    public void ClearList()
    {
        roomsByName.Clear();
        lobby.NotifyChanged();
    }

    public void SetListedRooms(IReadOnlyList<RoomEntry> rooms)
    {
        foreach (var room in rooms)
            if (room.IsRemoved) roomsByName.Remove(room.Name);
            else if (room.Properties.Get(RoomProperties.Mode) == MatchModeType.CreateRoom
                && room.Properties.Get(RoomProperties.Channel) == ThisChannel
                && room.Properties.Get(RoomProperties.Version) == MenuManager.matchVersion)
                roomsByName[room.Name] = room;
        lobby.NotifyChanged();
    }

    /// <summary>Enters or creates the room of this state.</summary>
    public static void FindRoom(RoomClient client, LobbyState.CustomRoom state)
    {
        if (state.RoomKey is { } key) client.CreateRoom(state.Room, CreateOptions(state.Mode, key));
        else if (state.Room != "") client.JoinRoom(state.Room, state.Listed);
        else
        {
            var requiredProperties = new Properties
            {
                { RoomProperties.Mode, state.Mode }, { RoomProperties.Channel, ThisChannel },
                { RoomProperties.AccessCode, "0" },
                { RoomProperties.Version, MenuManager.matchVersion }, { RoomProperties.HasStarted, false }
            };
            client.JoinRandomOrCreateRoom(new(MatchMode.Of(state.Mode).Seats, requiredProperties),
                CreateOptions(state.Mode, "0"));
        }
    }

    /// <param name="key">six digits, or "0" for a public room</param>
    static RoomOptions CreateOptions(MatchModeType mode, string key) => new(MatchMode.Of(mode).Seats)
    {
        PlayerTtl = RoomNavigator.Settings.PlayerTtl, LobbyProperties = RoomProperties.ListedProperties,
        Properties = new()
        {
            { RoomProperties.Mode, mode }, { RoomProperties.Channel, ThisChannel },
            { RoomProperties.Title, UserManager.Instance.UserName },
            { RoomProperties.AccessCode, key }, { RoomProperties.Version, MenuManager.matchVersion },
            { RoomProperties.StartTime, 0L }, { RoomProperties.HasStarted, false }
        }
    };

    /// <summary>
    /// Requests a seat: in a team if one is free, otherwise among the spectators. After the match has started, only
    /// players who return to the room can stay.
    /// </summary>
    /// <param name="isNew">whether the player had no seat in the room before</param>
    public void OnJoined(Online.Room room, bool isNew)
    {
        if (room.Properties.Get(RoomProperties.HasStarted) && isNew)
        {
            lobby.OnRefused("该房间已开始游戏");
            return;
        }
        var localPlayer = UIMain.Client!.LocalPlayer;
        if (!localPlayer.Properties.Has(PlayerProperties.Side))
            localPlayer.SetProperties(new()
            {
                { PlayerProperties.AvatarUrl, UserManager.Instance.Avatar },
                // With this entrance, the server looks for a free seat in a team, whatever side is requested.
                { PlayerProperties.RequestedSide, SpectatorSide },
                { PlayerProperties.Entrance, TeamSelectEntrance.OnJoin }
            });
        if (MenuManager.IsMaster && !room.Properties.Has(RoomProperties.HasBots))
            room.SetProperties(new() { { RoomProperties.HasBots, false }, { RoomProperties.AreClones, false } });
    }

    public void OnRoomChanged(Online.Room room)
    {
        // After watching the match, the player stays in the room until both teams have left it.
        if (room.Properties.Get(RoomProperties.HasStarted) && CountPlayers(room, 0) + CountPlayers(room, 1) == 0)
            lobby.OnRefused("该房间已关闭");
    }

    // ---- teams

    int TeamSize => MatchMode.Of(lobby.Mode).TeamSize;

    public void BecomeSpectator()
    {
        if (lobby.RequireRoom() != null) RequestSide(SpectatorSide);
    }

    static void RequestSide(int side) =>
        UIMain.Client?.LocalPlayer.SetProperties(new() { { PlayerProperties.RequestedSide, side },
            { PlayerProperties.Entrance, TeamSelectEntrance.SwitchTeam } });

    public static int CountPlayers(Online.Room? room, int side) =>
        room?.Players.Count(player => player.Properties.Get(PlayerProperties.Side, SpectatorSide) == side) ?? 0;

    public void SwitchTeam()
    {
        if (lobby.RequireRoom() is not { } room) return;
        bool isTeam0Open = CountPlayers(room, 0) < TeamSize, isTeam1Open = CountPlayers(room, 1) < TeamSize;
        int? side = lobby.Side switch
        {
            0 => isTeam1Open ? 1 : null,
            1 => isTeam0Open ? 0 : null,
            _ when isTeam0Open => 0,
            _ => isTeam1Open ? 1 : null
        };
        if (side is { } freeSide) RequestSide(freeSide);
    }

    // ---- settings of the host

    /// <summary>Toggles a setting. Bots and clones exclude each other, so turning one on turns the other off.</summary>
    public void Toggle(PropertyKey<bool> key, PropertyKey<bool> excludedKey)
    {
        if (lobby.RequireRoom() is not { } room || !MenuManager.IsMaster) return;
        bool isOn = !room.Properties.Get(key);
        var changes = new Properties { { key, isOn } };
        if (isOn) changes.Add(excludedKey, false);
        room.SetProperties(changes);
        if (isOn && key == RoomProperties.AreClones) lobby.ShowToast("每队都用同一位英雄，没有机器人");
    }

    /// <summary>
    /// Raised when the host wants to start a match in a room that isn't full. The parameter starts the match.
    /// </summary>
    public event Action<Action>? IncompleteStartRequested;

    /// <summary>
    /// Whether the player can start the match. The host can, and in a duel also the opponent, because the host may have
    /// gone away.
    /// </summary>
    public bool CanStart => MenuManager.IsMaster || lobby.Mode == MatchModeType.Solo && lobby.Side is 0 or 1
        && CountPlayers(lobby.Navigator.Room, 1 - lobby.Side) > 0;

    public void Start()
    {
        if (lobby.RequireRoom() is not { } room || !CanStart
            || lobby.State is not LobbyState.CustomRoom { Mode: var mode }) return;
        int count0 = CountPlayers(room, 0), count1 = CountPlayers(room, 1);
        // In a duel, a bot takes the free seat.
        bool hasBots = mode != MatchModeType.CreateRoom || room.Properties.Get(RoomProperties.HasBots);
        if (hasBots && count0 + count1 == 0) lobby.ShowToast("至少要有一位玩家上场");
        else if (!hasBots && (count0 == 0 || count1 == 0)) lobby.ShowToast("每边至少要有一位玩家");
        else if (mode == MatchModeType.CreateRoom && (count0 != TeamSize || count1 != TeamSize))
            IncompleteStartRequested?.Invoke(StartMatch);
        else StartMatch();
    }

    void StartMatch()
    {
        if (CanStart && lobby is { State: LobbyState.CustomRoom, Navigator.Room: { } room })
            room.SetProperties(new() { { RoomProperties.HasStarted, true } });
    }
}
