using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Checks whether the player can play a mode, and returns the place in which it begins.</summary>
public sealed class ModeAccess(GameLobby lobby)
{
    static UserManager Player => UserManager.Instance;

    /// <summary>Raised when a suspended player tries to play, with the remaining seconds.</summary>
    public event Action<float>? Suspended;

    /// <summary>Returns whether the player is suspended. If so, shows for how long.</summary>
    public bool ShowIfSuspended()
    {
        if (Player.SuspensionTime <= 0) return false;
        Suspended?.Invoke(Player.SuspensionTime);
        return true;
    }

    /// <summary>Returns whether the player can play this mode. If not, shows the reason.</summary>
    public bool CheckAccess(MatchModeType mode)
    {
        if (mode != MatchModeType.LadderMatching)
            return MatchMode.Of(mode).Opponents != Opponents.Strangers || !ShowIfSuspended() && CheckCredit(mode);
        int missingHeroCount = LadderRequirements.CountMissingHeroes(Player.unlockHero);
        if (missingHeroCount > 0)
            lobby.ShowRawToast(string.Format(MenuManager.Localization("还需要解锁{0}个新英雄开启天梯赛"), missingHeroCount));
        else if (!LadderRequirements.CanPay(Player.Cash)) lobby.ShowToast("现金不足，无法进行天梯赛");
        else return CheckCredit(mode) && !ShowIfSuspended();
        return false;
    }

    /// <summary>
    /// Loads and shows the player's suspension. The server may have suspended the player for a match that they had left
    /// before it was called off.
    /// </summary>
    public async Task ShowSuspension()
    {
        await TapDataStorage.Instance.GetSuspensionForm();
        ShowIfSuspended();
    }

    /// <summary>
    /// Returns the message for players whose credit score is too low for this mode; null if it is high enough.
    /// </summary>
    public static string? FindCreditProblem(MatchModeType mode)
    {
        var row = MatchMode.Of(mode);
        return row.AcceptsCredit(Player.CreditScore) ? null : row.CreditRequirement!.Refusal;
    }

    /// <summary>
    /// Returns whether the player's credit score is high enough for this mode. If not, shows the reason.
    /// </summary>
    bool CheckCredit(MatchModeType mode)
    {
        if (FindCreditProblem(mode) is not { } refusal) return true;
        lobby.ShowToast(refusal);
        return false;
    }

    /// <summary>Returns whether the mode runs on this device alone, without a room, a server or an account.</summary>
    public static bool IsLocalOnly(MatchModeType mode) => MatchMode.Of(mode).Seats == 1;

    /// <summary>Returns the place in which players begin a mode that needs a server.</summary>
    public static LobbyPlace GetInitialPlace(MatchModeType mode)
    {
        if (mode == MatchModeType.CreateRoom) return new LobbyState.List();
        return MatchMode.Of(mode).Opponents == Opponents.RoomMembers ? new LobbyState.CustomRoom(mode)
            : new LobbyState.Team(mode, RoomProperties.CreatePrivateName());
    }
}
