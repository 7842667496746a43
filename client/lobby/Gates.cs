using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Who may play what, and where that begins.</summary>
public sealed class Gates(GameLobby lobby)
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
    public bool Admits(MatchModeType mode)
    {
        if (mode != MatchModeType.LadderMatching) return MatchMode.Of(mode).Foes != Foes.Strangers || !IsSuspended() && HasCredit(mode);
        int missing = LadderGate.Missing(Player.unlockHero);
        if (missing > 0) lobby.SayRaw(string.Format(MenuManager.Localization("还需要解锁{0}个新英雄开启天梯赛"), missing));
        else if (!LadderGate.CanPay(Player.Cash)) lobby.Say("现金不足，无法进行天梯赛");
        else return HasCredit(mode) && !IsSuspended();
        return false;
    }

    public const string NotYet = "你还不能匹配，稍后再试";

    /// <summary>The server doesn't let him look for such a match now. It may know more than this device.</summary>
    public static string Hindrance(MatchModeType mode) => Player.SuspensionTime > 0 ? NotYet : LackOfCredit(mode) ?? NotYet;

    /// <summary>His last match may have been called off when he had gone already: for how long he has to wait he reads now.</summary>
    public async Task LookAgain()
    {
        await TapDataStorage.Instance.GetSuspensionForm();
        IsSuspended();
    }

    /// <summary>What he reads who has too little for such a match; null: he has enough.</summary>
    public static string? LackOfCredit(MatchModeType mode) =>
        MatchMode.Of(mode) is var row && row.Admits(Player.CreditScore) ? null : row.Gate!.Refusal;

    bool HasCredit(MatchModeType mode)
    {
        if (LackOfCredit(mode) is not { } refusal) return true;
        lobby.Say(refusal);
        return false;
    }

    /// <summary>He needs neither a room nor a server, and no account: the server plays no such match.</summary>
    public static bool IsAlone(MatchModeType mode) => MatchMode.Of(mode).Seats == 1;

    /// <summary>Where a mode begins.</summary>
    public static LobbyState Of(MatchModeType mode) => mode switch
    {
        MatchModeType.CreateRoom => new LobbyState.List(),
        _ when MatchMode.Of(mode).Foes == Foes.Guests => new LobbyState.OwnRoom(mode, Number: DateTimeUtil.GetTimestamp()),
        _ when MatchMode.Of(mode).HasTeamRoom => new LobbyState.Team(mode, InRoom.NewName()),
        _ when IsAlone(mode) => new LobbyState.Match(mode, "", null, 0),
        _ => new LobbyState.Search(mode, null, DateTimeUtil.GetTimestamp())
    };
}
