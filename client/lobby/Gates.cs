using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Who may play what, and what a room is made like for it.</summary>
public sealed class Gates(GameLobby lobby)
{
    static UserManager Player => UserManager.Instance;

    public static Channel Channel => Channel.Online;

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
        var row = MatchMode.Of(mode);
        if (mode != MatchModeType.LadderMatching) return row.Foes != Foes.Strangers || !IsSuspended() && HasCredit(row);
        int missing = LadderGate.Missing(Player.unlockHero);
        if (missing > 0) lobby.SayRaw(string.Format(MenuManager.Localization("还需要解锁{0}个新英雄开启天梯赛"), missing));
        else if (!LadderGate.CanPay(Player.Cash)) lobby.Say("现金不足，无法进行天梯赛");
        else return HasCredit(row) && !IsSuspended();
        return false;
    }

    /// <summary>Why he may not look for such a match now; null: nothing that this device knows of.</summary>
    public static string? Hindrance(MatchModeType mode) =>
        Player.SuspensionTime > 0 ? "你还不能匹配，稍后再试" : MatchMode.Of(mode) is { } row && !row.Admits(Player.CreditScore) ? row.Gate!.Refusal : null;

    bool HasCredit(MatchMode mode)
    {
        if (mode.Admits(Player.CreditScore)) return true;
        lobby.Say(mode.Gate!.Refusal);
        return false;
    }

    /// <summary>Where a mode begins.</summary>
    public static LobbyState Of(MatchModeType mode) => mode switch
    {
        MatchModeType.CreateRoom => new LobbyState.List(),
        _ when MatchMode.Of(mode).Foes == Foes.Guests => new LobbyState.Own(mode, Number: DateTimeUtil.GetTimestamp()),
        _ when MatchMode.Of(mode).HasTeamRoom =>
            new LobbyState.Team(mode, (Player.ShortId.Length > 0 ? Player.ShortId : Player.UserName) + DateTimeUtil.GetSecondsTimestamp()),
        MatchModeType.Practice => new LobbyState.Match(mode, "", null, 0),                // alone he needs neither a room nor a server
        _ => new LobbyState.Search(mode, null, DateTimeUtil.GetTimestamp())
    };

    /// <param name="key">six digits; "0": anybody may enter</param>
    public static Properties NewRoom(MatchModeType mode, string key) => new()
    {
        { InRoom.Mode, mode }, { InRoom.Channel, (int)Channel }, { InRoom.Title, Player.UserName },
        { InRoom.Lock, key }, { InRoom.Version, MenuManager.matchVersion },
        { InRoom.Begun, 0L }, { InRoom.HasBegun, false }
    };
}
