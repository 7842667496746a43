using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// All players who were found for a match confirm that they are there. If one doesn't in time, or refuses, the match is called off. That player has to wait
/// before the next search, and the others go back to where they came from.
/// </summary>
public sealed class ReadyCheck(MenuManager lobby, Session session)
{
    const int TeamSize = 3;

    /// <param name="UserId">empty: a bot's seat</param>
    public readonly record struct Seat(string UserId, string Avatar, bool IsReady);

    /// <summary>Avatars of bots. All players see the same ones.</summary>
    readonly string[] strangers = Faces(new(session.Verified.Config.Seed));

    static string[] Faces(Random random) => RandomAvatarData.GetRandomAvatars(random, 2 * TeamSize);

    Frame Frame => session.Verified;

    public bool IsOn => !IsOver && Frame.Global.Status == GamePlayStatus.ConfirmStartGame;
    public Fp Left => Frame.Config.ConfirmTime - Frame.Global.GameTime;

    /// <summary>Bots are always ready.</summary>
    public int Ready => (int)Frame.Config.AiPlayerCount + Frame.Global.ConfirmStartGameCount;
    public int Players => (int)Frame.Config.PlayersCount;

    /// <summary>The match knows the player, and they haven't confirmed yet.</summary>
    public bool CanConfirm => !IsConfirming && !HasConfirmed && Own != null;

    /// <summary>The player has confirmed, and the match doesn't know it yet.</summary>
    public bool IsConfirming => hasSaid && !HasConfirmed;
    public bool HasConfirmed { get; private set; }
    bool hasSaid;

    /// <summary>The player has refused, whether the match knows it or not.</summary>
    public bool HasRefused { get; private set; }

    /// <summary>The match was called off, and the player has left it.</summary>
    public bool IsOver { get; private set; }

    /// <summary>The player was the one who refused, or didn't confirm.</summary>
    public bool HasCausedCancellation { get; private set; }

    /// <summary>Three of one team, then three of the other.</summary>
    public Seat[] Seats { get; } = new Seat[2 * TeamSize];

    RuntimePlayer? Own => session.LocalSlots.Count == 0 ? null : Frame.GetPlayerData(session.LocalSlots[0]);

    public void Confirm()
    {
        if (!CanConfirm) return;
        hasSaid = true;
        lobby.Records?.Confirm();
    }

    /// <summary>Refuses the match, so that the others don't have to wait until time is up.</summary>
    public void Refuse()
    {
        if (!CanConfirm) return;
        hasSaid = HasRefused = true;
        session.SendCommand(session.LocalSlots[0], new SurrenderCommand { IsRefuse = true });
    }

    /// <returns>whether the seats have changed</returns>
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

    /// <summary>Leaves the match. Called once, because the scene may take a moment to end.</summary>
    void Leave()
    {
        IsOver = true;
        HasCausedCancellation = Own == null || LobbySystem.HasCalledOff(Frame, session.LocalSlots[0]);
        if (!HasCausedCancellation)
        {
            string[] late = [.. lobby.Team.Party?.All.Where(id => SlotOf(id) is var slot && (slot < 0 || LobbySystem.HasCalledOff(Frame, slot))) ?? []];
            GameLobby.Instance.Leave(lobby.GetReturnPlan(late, searchesAgain: late.Length == 0));
            return;
        }
        // The server decides on the suspension. Its length can be shown at once.
        TapDataStorage.Instance.PredictSuspension();
        MenuManager.HasMissedMatch = true;
        GameLobby.Instance.Leave(null);
    }
}
