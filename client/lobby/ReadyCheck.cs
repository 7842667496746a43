using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// All who were found for a match say that they are there. If somebody doesn't in time, or says no, the match is called off: he has to
/// wait before his next search, the others go back to where they came from.
/// </summary>
public sealed class ReadyCheck(MenuManager lobby, Session session)
{
    const int TeamSize = 3;

    /// <param name="UserId">empty: a bot's seat</param>
    public readonly record struct Seat(string UserId, string Avatar, bool IsReady);

    /// <summary>Friends see the same faces.</summary>
    readonly string[] strangers = Faces(new(session.Verified.Config.Seed));

    static string[] Faces(Random chance) => RandomAvatarData.GetRandomAvatars(chance, 2 * TeamSize);

    Frame Frame => session.Verified;

    public bool IsOn => !IsOver && Frame.Global.Status == GamePlayStatus.ConfirmStartGame;
    public Fp Left => Frame.Config.ConfirmTime - Frame.Global.GameTime;

    /// <summary>Bots are always ready.</summary>
    public int Ready => (int)Frame.Config.AiPlayerCount + Frame.Global.ConfirmStartGameCount;
    public int Players => (int)Frame.Config.PlayersCount;

    /// <summary>The match has heard of this player: now he can confirm.</summary>
    public bool CanConfirm => !IsSaying && !HasConfirmed && Own != null;

    /// <summary>He has said it, and the match hasn't heard it: without a line he has to know.</summary>
    public bool IsSaying => hasSaid && !HasConfirmed;
    public bool HasConfirmed { get; private set; }
    bool hasSaid;

    /// <summary>He has said no, whether the match has heard it or not.</summary>
    public bool HasRefused { get; private set; }

    /// <summary>Time ran out or somebody said no, and the player has left the match.</summary>
    public bool IsOver { get; private set; }

    /// <summary>It was his doing.</summary>
    public bool IsToBlame { get; private set; }

    /// <summary>Three of one team, then three of the other.</summary>
    public Seat[] Seats { get; } = new Seat[2 * TeamSize];

    RuntimePlayer? Own => session.LocalSlots.Count == 0 ? null : Frame.GetPlayerData(session.LocalSlots[0]);

    public void Confirm()
    {
        if (!CanConfirm) return;
        hasSaid = true;
        lobby.Records?.Confirm();
    }

    /// <summary>He has changed his mind, and the others don't have to wait until time is up.</summary>
    public void Refuse()
    {
        if (!CanConfirm) return;
        hasSaid = HasRefused = true;
        session.SendCommand(session.LocalSlots[0], new SurrenderCommand { IsRefuse = true });
    }

    /// <returns>somebody has come, or has confirmed</returns>
    public bool Update()
    {
        bool isNew = Fill();
        HasConfirmed |= Own is { IsConfirmStartGame: true };
        if (IsOn && Left <= 0) Leave();
        return isNew;
    }

    /// <summary>The match knows its players from the first tick on. Bots have the other seats.</summary>
    bool Fill()
    {
        Span<int> taken = [0, 0];
        bool isNew = false;
        for (int slot = 0; slot < Frame.PlayerCount; slot++)
            if (Frame.GetPlayerData(slot) is { TeamID: (0 or 1) and var team } player && taken[team] < TeamSize)
                isNew |= Set(team * TeamSize + taken[team]++, new(player.UserId ?? "", player.AvatrUrl ?? "", player.IsConfirmStartGame));
        for (int team = 0; team < 2 && taken[0] + taken[1] > 0; team++)
            for (int i = taken[team]; i < TeamSize; i++) isNew |= Set(team * TeamSize + i, new("", strangers[team * TeamSize + i], true));
        return isNew;
    }

    bool Set(int seat, Seat now)
    {
        if (Seats[seat] == now) return false;
        Seats[seat] = now;
        return true;
    }

    int SlotOf(string userId)
    {
        for (int slot = 0; slot < Frame.PlayerCount; slot++)
            if (userId.Length > 0 && Frame.GetPlayerData(slot)?.UserId == userId) return slot;
        return -1;
    }

    /// <summary>Once: the scene may take a moment to go.</summary>
    void Leave()
    {
        IsOver = true;
        IsToBlame = Own == null || LobbySystem.HasCalledOff(Frame, session.LocalSlots[0]);
        if (!IsToBlame)
        {
            string[] late = [.. lobby.Team.Party?.All.Where(id => SlotOf(id) is var slot && (slot < 0 || LobbySystem.HasCalledOff(Frame, slot))) ?? []];
            GameLobby.Instance.Leave(lobby.WayFromHere(late, searchesAgain: late.Length == 0));
            return;
        }
        // The server knows whose doing it was. How long he waits can be said at once.
        TapDataStorage.Instance.ForeseeSuspension();
        MenuManager.WasLate = true;
        GameLobby.Instance.Leave(null);
    }
}
