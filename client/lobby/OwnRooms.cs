/*
 * Keeps a list of rooms opened by players and runs the one that the player is in. See merges list
 * updates into the dictionary that Open sorts, and Seek creates or joins a room. From then on, the
 * state lives in properties of the room and its players: Watch and SwitchTeam write only the
 * player's wanted side, while the room's own properties are changed here only by its master. Start
 * checks the teams and leads to Begin, which sets HasBegun; Hear turns that property into a lobby
 * event.
 */
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Rooms that players open themselves: their list, teams, spectators, bots and clones.</summary>
public sealed class OwnRooms(GameLobby lobby)
{
    const int Watches = InPlayer.Watches, ThisChannel = (int)Channel.Online;

    /// <summary>
    /// Keyed by room name, so a newer entry for the same room replaces the older one.
    /// </summary>
    readonly Dictionary<string, RoomEntry> listed = [];

    /// <summary>All listed rooms, those that wait for players first.</summary>
    public IReadOnlyCollection<RoomEntry> Open =>
        [.. listed.Values.OrderBy(static room => room.Properties.Get(InRoom.HasBegun) || room.PlayerCount >= room.MaxPlayers)];

    public void Forget()
    {
        listed.Clear();
        lobby.Tell();
    }

    /// <summary>
    /// Takes changes, not a full list: rooms that aren't mentioned stay listed. A room is added
    /// only if its mode, channel and version match this client's.
    /// </summary>
    public void See(IReadOnlyList<RoomEntry> rooms)
    {
        foreach (var room in rooms)
            if (room.IsRemoved) listed.Remove(room.Name);
            else if (room.Properties.Get(InRoom.Mode) == MatchModeType.CreateRoom && room.Properties.Get(InRoom.Channel) == ThisChannel
                && room.Properties.Get(InRoom.Version) == MenuManager.matchVersion)
                listed[room.Name] = room;
        lobby.Tell();
    }

    /// <summary>
    /// A key means a new room with that lock, a name alone means joining that room, and neither
    /// means any open room of the mode.
    /// </summary>
    public static void Seek(RoomClient client, LobbyState.OwnRoom wanted)
    {
        if (wanted.Key is { } key) client.CreateRoom(wanted.Room, NewRoom(wanted.Mode, key));
        else if (wanted.Room != "") client.JoinRoom(wanted.Room, wanted.Listed);
        else
        {
            // These values must agree with what NewRoom sets for key "0". Otherwise a room created
            // by the fallback below couldn't be found by the next player who searches.
            var expected = new Properties
            {
                { InRoom.Mode, wanted.Mode }, { InRoom.Channel, ThisChannel }, { InRoom.Lock, "0" },
                { InRoom.Version, MenuManager.matchVersion }, { InRoom.HasBegun, false }
            };
            client.JoinRandomOrCreateRoom(new(MatchMode.Of(wanted.Mode).Seats, expected), NewRoom(wanted.Mode, "0"));
        }
    }

    /// <param name="key">six digits; "0": anybody may enter</param>
    static RoomOptions NewRoom(MatchModeType mode, string key) => new(MatchMode.Of(mode).Seats)
    {
        PlayerTtl = Guide.Settings.PlayerTtl, LobbyProperties = InRoom.ShownInList,
        Properties = new()
        {
            { InRoom.Mode, mode }, { InRoom.Channel, ThisChannel }, { InRoom.Title, UserManager.Instance.UserName },
            { InRoom.Lock, key }, { InRoom.Version, MenuManager.matchVersion },
            { InRoom.Begun, 0L }, { InRoom.HasBegun, false }
        }
    };

    /// <summary>Asks the room for a side. A match that has begun is only open to players who were there.</summary>
    public void Greet(Online.Room room)
    {
        if (room.Properties.Get(InRoom.HasBegun) && !lobby.Guide.IsBack)
        {
            lobby.Take(new IsOff("该房间已开始游戏"));
            return;
        }
        // A player without a side enters as a spectator. One who already has a side keeps it, so a
        // return doesn't move them.
        var own = UIMain.Client!.LocalPlayer;
        if (!own.Properties.Has(InPlayer.Side))
            own.SetProperties(new()
            {
                { InPlayer.Face, UserManager.Instance.Avatar }, { InPlayer.WantedSide, Watches },
                { InPlayer.Entrance, TeamSelectEntrance.OnJoin }
            });
        // Set only if missing, so that greeting again doesn't undo switches that the master has
        // flipped.
        if (MenuManager.IsMaster && !room.Properties.Has(InRoom.HasBots)) room.SetProperties(new() { { InRoom.HasBots, false }, { InRoom.AreClones, false } });
    }

    public void Hear(Online.Room room)
    {
        if (!room.Properties.Get(InRoom.HasBegun)) return;
        // all players have gone home
        if (lobby.State is LobbyState.OwnRoom { HasSeen: true } && Count(room, 0) + Count(room, 1) == 0) lobby.Take(new IsOff("该房间已关闭"));
        else lobby.Take(new Begins(lobby.Side));
    }

    // ---- sides

    int TeamSize => MatchMode.Of(lobby.Mode).TeamSize;

    public void Watch()
    {
        if (lobby.Hearing() != null) Ask(Watches);
    }

    static void Ask(int side) =>
        UIMain.Client?.LocalPlayer.SetProperties(new() { { InPlayer.WantedSide, side }, { InPlayer.Entrance, TeamSelectEntrance.SwitchTeam } });

    /// <summary>
    /// Counts the side a player has, not the one they asked for. Players without a side count as
    /// spectators, and a null room gives 0.
    /// </summary>
    public static int Count(Online.Room? room, int side) => room?.Players.Count(player => player.Properties.Get(InPlayer.Side, Watches) == side) ?? 0;

    public void SwitchTeam()
    {
        if (lobby.Hearing() is not { } room) return;
        bool has0 = Count(room, 0) < TeamSize, has1 = Count(room, 1) < TeamSize;
        // Null means no free place, and nothing is sent. With teams of 3 and counts of 3 and 2, a
        // spectator gets side 1, but a player on side 1 stays there.
        int? side = lobby.Side switch { 0 => has1 ? 1 : null, 1 => has0 ? 0 : null, _ => has0 ? 0 : has1 ? 1 : null };
        if (side is { } free) Ask(free);
    }

    // ---- what its master decides

    /// <summary>Flips a switch. Bots don't play clones, so one switch turns the other off.</summary>
    public void Flip(Key<bool> key, Key<bool> other)
    {
        if (lobby.Hearing() is not { } room || !MenuManager.IsMaster) return;
        bool isOn = !room.Properties.Get(key);
        var changes = new Properties { { key, isOn } };
        // Both switches change in one call. Turning one off leaves the other as it is.
        if (isOn) changes.Add(other, false);
        room.SetProperties(changes);
        if (isOn && key == InRoom.AreClones) lobby.Say("每队都用同一位英雄，没有机器人");
    }

    /// <summary>Raised when a custom room isn't full, with the call that begins its match anyway.</summary>
    public event Action<Action>? Unbalanced;

    public void Start()
    {
        if (lobby.Hearing() is not { } room || !MenuManager.IsMaster || lobby.State is not LobbyState.OwnRoom { Mode: var mode }) return;
        int count0 = Count(room, 0), count1 = Count(room, 1);
        bool hasBots = mode != MatchModeType.CreateRoom || room.Properties.Get(InRoom.HasBots);        // in a duel a bot takes the free seat
        // A custom room without bots needs a player on both sides: 2 against 0 is refused. With
        // bots, the same 2 against 0 passes and raises Unbalanced, unless both teams are full.
        if (count0 + count1 == 0 || !hasBots && (count0 == 0 || count1 == 0)) lobby.Say("每边至少要有一位玩家");
        else if (mode == MatchModeType.CreateRoom && (count0 != TeamSize || count1 != TeamSize)) Unbalanced?.Invoke(Begin);
        else Begin();
    }

    void Begin()
    {
        // Checked again because an Unbalanced handler may call this later, when the player may
        // have left the room or no longer be its master.
        if (MenuManager.IsMaster && lobby is { State: LobbyState.OwnRoom, Guide.Room: { } room }) room.SetProperties(new() { { InRoom.HasBegun, true } });
    }
}
