using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// Asks all players of a new match to confirm that they are ready. If one refuses or doesn't respond in time, the match
/// is called off. That player is suspended for a while, and the others return to their team room or search.
/// </summary>
public sealed class ReadyCheck(MenuManager menu, Session session)
{
    const int TeamSize = 3;

    /// <param name="UserId">empty for a bot</param>
    public readonly record struct Seat(string UserId, string Avatar, bool IsReady);

    /// <summary>The bots' avatars, which are the same for all players.</summary>
    readonly string[] botAvatars = CreateAvatars(new(session.Verified.Config.Seed));

    static string[] CreateAvatars(Random random) => RandomAvatarData.GetRandomAvatars(random, 2 * TeamSize);

    Frame Frame => session.Verified;

    public bool IsActive => !IsOver && Frame.Global.Status == GamePlayStatus.ConfirmStartGame;
    public Fp TimeLeft => Frame.Config.ConfirmTime - Frame.Global.GameTime;

    /// <summary>Bots are always ready.</summary>
    public int ReadyCount => (int)Frame.Config.AiPlayerCount + Frame.Global.ConfirmStartGameCount;
    public int PlayerCount => (int)Frame.Config.PlayersCount;

    /// <summary>Whether the match knows its players. That takes a moment.</summary>
    public bool HasPlayers => OwnRecord != null;

    /// <summary>Whether the player can confirm or refuse now.</summary>
    public bool CanConfirm => !IsConfirming && !HasConfirmed && HasPlayers;

    /// <summary>Whether the player has confirmed or refused, and the match hasn't received the answer yet.</summary>
    public bool IsConfirming => hasAnswered && !HasConfirmed;
    public bool HasConfirmed { get; private set; }
    bool hasAnswered;

    /// <summary>Whether the player has refused. The match may not have received the answer yet.</summary>
    public bool HasRefused { get; private set; }

    /// <summary>Whether the match was called off and the player has left it.</summary>
    public bool IsOver { get; private set; }

    /// <summary>Whether the match was called off because this player has refused or hasn't confirmed.</summary>
    public bool HasCausedCancellation { get; private set; }

    /// <summary>The seats of both teams, one team after the other.</summary>
    public Seat[] Seats { get; } = new Seat[2 * TeamSize];

    RuntimePlayer? OwnRecord => session.LocalSlots.Count == 0 ? null : Frame.GetPlayerData(session.LocalSlots[0]);

    public void Confirm()
    {
        if (!CanConfirm) return;
        hasAnswered = true;
        menu.Records?.Confirm();
    }

    /// <summary>Refuses the match, so that the other players don't have to wait for the end of the time.</summary>
    public void Refuse()
    {
        if (!CanConfirm) return;
        hasAnswered = HasRefused = true;
        session.SendCommand(session.LocalSlots[0], new SurrenderCommand { IsRefuse = true });
    }

    /// <returns>whether the seats have changed</returns>
    public bool Update()
    {
        bool hasChanged = Fill();
        HasConfirmed |= OwnRecord is { IsConfirmStartGame: true };
        if (IsActive && TimeLeft <= 0) Leave();
        return hasChanged;
    }

    /// <summary>Fills the seats with the match's players, and the remaining ones with bots.</summary>
    bool Fill()
    {
        Span<int> seatCounts = [0, 0];
        bool hasChanged = false;
        for (int slot = 0; slot < Frame.PlayerCount; slot++)
        {
            if (Frame.GetPlayerData(slot) is not { TeamID: (0 or 1) and var team } player
                || seatCounts[team] >= TeamSize)
                continue;
            int seat = team * TeamSize + seatCounts[team];
            seatCounts[team]++;
            hasChanged |= Set(seat, new(player.UserId ?? "", player.AvatrUrl ?? "", player.IsConfirmStartGame));
        }
        for (int team = 0; team < 2 && seatCounts[0] + seatCounts[1] > 0; team++)
            for (int i = seatCounts[team]; i < TeamSize; i++)
                hasChanged |= Set(team * TeamSize + i, new("", botAvatars[team * TeamSize + i], true));
        return hasChanged;
    }

    bool Set(int seat, Seat state)
    {
        if (Seats[seat] == state) return false;
        Seats[seat] = state;
        return true;
    }

    int FindSlot(string userId)
    {
        for (int slot = 0; slot < Frame.PlayerCount; slot++)
            if (userId.Length > 0 && Frame.GetPlayerData(slot)?.UserId == userId) return slot;
        return -1;
    }

    /// <summary>
    /// Leaves the match. Sets <see cref="IsOver"/>, which prevents a second call while the scene is ending.
    /// </summary>
    void Leave()
    {
        IsOver = true;
        HasCausedCancellation = OwnRecord == null || LobbySystem.HasCancelled(Frame, session.LocalSlots[0]);
        if (!HasCausedCancellation)
        {
            string[] unreadyFriends = [.. menu.Team.Activity?.Players.Where(id => FindSlot(id) is var slot
                && (slot < 0 || LobbySystem.HasCancelled(Frame, slot))) ?? []];
            GameLobby.Instance.LeaveUnconfirmedMatch(unreadyFriends);
            return;
        }
        // The server suspends the player. The client predicts for how long, so that it can show the time at once.
        TapDataStorage.Instance.PredictSuspension();
        MenuManager.HasMissedMatch = true;
        GameLobby.Instance.Leave(null);
    }
}
