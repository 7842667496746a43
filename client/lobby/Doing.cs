using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// What friends read of the player is what he does now: it is drawn from that, and told whenever it changes. So he can be invited
/// exactly while he would see it.
/// </summary>
public sealed class Doing(GameLobby lobby)
{
    const string Key = "status", Unknown = "?";

    string? told = Unknown;
    (LobbyState.Match? Match, long Begun) playing;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    /// <summary>He would see who calls him.</summary>
    public bool IsFree => lobby.State is not (LobbyState.Search or LobbyState.Match) && RunningMatches.Current == null
        && MenuManager.Instance is { IsDestroyed: false } menu && menu.Scene.Root.Component<FirstLesson>() is not { IsComing: true };

    /// <summary>Null: nothing special.</summary>
    string? Now => lobby.State switch
    {
        LobbyState.Match when RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished => "结算中",
        // The words are agreed on, though "ranked" stands for all others: friends read both alike.
        LobbyState.Match match => (match.Mode == MatchModeType.Qualifying ? "匹配&" : "排位&") + Begun(match),
        LobbyState.Search => "匹配中",
        _ when !IsFree => "忙碌",
        LobbyState.Team => "房间中",
        _ => null
    };

    long Begun(LobbyState.Match match)
    {
        if (playing.Match?.Where != match.Where) playing = (match, DateTimeUtil.GetSecondsTimestamp());
        return playing.Begun;
    }

    /// <summary>Once for each picture.</summary>
    public void Tell()
    {
        if (Cloud.Road?.SignedIn == null || Now is var now && now == told) return;
        told = now;
        _ = now == null ? Friends.ClearRichPresence(Key) : Friends.SetRichPresence(Key, now);
    }

    /// <summary>Somebody else plays, or nobody has heard it.</summary>
    public void Forget() => told = Unknown;
}
