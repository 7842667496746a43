using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Reports the player's status to friends whenever it changes. The status allows invitations only while the player
/// would notice them.
/// </summary>
public sealed class PresenceReporter(GameLobby lobby)
{
    const string Key = "status", Unknown = "?";

    string? sent = Unknown;
    (LobbyState.Match? Match, long Begun) playing;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    /// <summary>Whether the player would notice an invitation.</summary>
    public bool IsFree => lobby.State is not (LobbyState.Search or LobbyState.Match) && RunningMatches.Current == null
        && MenuManager.Instance is { IsDestroyed: false } menu
        && menu.Scene.Root.GetComponent<TutorialStarter>() is not { IsComing: true };

    /// <summary>The current status text; null if there is none.</summary>
    string? Now => lobby.State switch
    {
        LobbyState.Match when RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished => "结算中",
        // Friends' clients expect these two words, and show both as a match. "排位" means "ranked", but stands for all
        // modes except ranked matches.
        LobbyState.Match match => (match.Mode == MatchModeType.Qualifying ? "匹配&" : "排位&") + GetStartTime(match),
        LobbyState.Search => "匹配中",
        _ when !IsFree => "忙碌",
        LobbyState.Team => "房间中",
        _ => null
    };

    long GetStartTime(LobbyState.Match match)
    {
        if (playing.Match?.Where != match.Where) playing = (match, DateTimeUtil.GetSecondsTimestamp());
        return playing.Begun;
    }

    /// <summary>Sends the status if it has changed. Called for each rendered frame.</summary>
    public void Update()
    {
        if (Cloud.ConnectionOrNull?.SignedIn == null || Now is var now && now == sent) return;
        sent = now;
        _ = now == null ? Friends.ClearRichPresence(Key) : Friends.SetRichPresence(Key, now);
    }

    /// <summary>
    /// Makes <see cref="Update"/> send the status again, for example because another player has signed in.
    /// </summary>
    public void Reset() => sent = Unknown;
}
