using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Who may play what, and where that begins.</summary>
public sealed class ModeAccess(GameLobby lobby)
{
    static UserManager Player => UserManager.Instance;

    /// <summary>He is suspended, and for how many seconds.</summary>
    public event Action<float>? Suspended;

    public bool IsSuspended()
    {
        if (Player.SuspensionTime <= 0) return false;
        Suspended?.Invoke(Player.SuspensionTime);
        return true;
    }

    /// <summary>Says why not.</summary>
    public bool CheckAccess(MatchModeType mode)
    {
        if (mode != MatchModeType.LadderMatching) return MatchMode.Of(mode).Opponents != Opponents.Strangers || !IsSuspended() && HasCredit(mode);
        int missing = LadderRequirements.CountMissingHeroes(Player.unlockHero);
        if (missing > 0) lobby.ShowRawToast(string.Format(MenuManager.Localization("还需要解锁{0}个新英雄开启天梯赛"), missing));
        else if (!LadderRequirements.CanPay(Player.Cash)) lobby.ShowToast("现金不足，无法进行天梯赛");
        else return HasCredit(mode) && !IsSuspended();
        return false;
    }

    public const string CannotSearchMessage = "你还不能匹配，稍后再试";

    /// <summary>The server doesn't let him look for such a match now. It may know more than this device.</summary>
    public static string GetSearchObstacle(MatchModeType mode) =>
        Player.SuspensionTime > 0 ? CannotSearchMessage : FindCreditProblem(mode) ?? CannotSearchMessage;

    /// <summary>His last match may have been called off when he had gone already: for how long he has to wait he reads now.</summary>
    public async Task ReloadSuspension()
    {
        await TapDataStorage.Instance.GetSuspensionForm();
        IsSuspended();
    }

    /// <summary>What he reads who has too little for such a match; null: he has enough.</summary>
    public static string? FindCreditProblem(MatchModeType mode) =>
        MatchMode.Of(mode) is var row && row.AcceptsCredit(Player.CreditScore) ? null : row.CreditRequirement!.Refusal;

    bool HasCredit(MatchModeType mode)
    {
        if (FindCreditProblem(mode) is not { } refusal) return true;
        lobby.ShowToast(refusal);
        return false;
    }

    /// <summary>He needs neither a room nor a server, and no account: the server plays no such match.</summary>
    public static bool IsLocalOnly(MatchModeType mode) => MatchMode.Of(mode).Seats == 1;

    /// <summary>Where a mode begins.</summary>
    public static LobbyState GetInitialState(MatchModeType mode) => mode switch
    {
        MatchModeType.CreateRoom => new LobbyState.List(),
        _ when MatchMode.Of(mode).Opponents == Opponents.Guests => new LobbyState.CustomRoom(mode, Number: DateTimeUtil.GetTimestamp()),
        _ when MatchMode.Of(mode).HasTeamRoom => new LobbyState.Team(mode, RoomProperties.NewName()),
        _ when IsLocalOnly(mode) => new LobbyState.Match(mode, "", null, 0),
        _ => new LobbyState.Search(mode, null, DateTimeUtil.GetTimestamp())
    };
}
