using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Reports the player's status to friends whenever it changes. While the player wouldn't notice an invitation, the
/// status tells friends that they are busy.
/// </summary>
public sealed class PresenceReporter(GameLobby lobby)
{
    const string Key = "status", Unknown = "?";

    string? lastSentStatus = Unknown;

    /// <summary>When the current match began, in Unix seconds; null outside matches.</summary>
    long? matchStartTime;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    /// <summary>Whether the player would notice an invitation.</summary>
    public bool IsFree => lobby.State is not (LobbyState.Search or LobbyState.Match) && RunningMatches.Current == null
        && MenuManager.Instance is { IsDestroyed: false } menu
        && menu.Scene.Root.GetComponent<TutorialStarter>() is not { IsTutorialStarting: true };

    /// <summary>The current status text; null if there is none.</summary>
    string? Status => lobby.State switch
    {
        LobbyState.Match when RunningMatches.Current?.Verified.Global.Status == GamePlayStatus.Finished => "结算中",
        // Friends' clients expect these two words, and show both as a match. "排位" means "ranked", but stands for all
        // modes except ranked matches.
        LobbyState.Match match => (match.Mode == MatchModeType.Qualifying ? "匹配&" : "排位&") + matchStartTime,
        LobbyState.Search => "匹配中",
        _ when !IsFree => "忙碌",
        LobbyState.Team => "房间中",
        _ => null
    };

    /// <summary>Sends the status if it has changed. Called for each rendered frame.</summary>
    public void Update()
    {
        matchStartTime = lobby.State is LobbyState.Match ? matchStartTime ?? DateTimeUtil.GetSecondsTimestamp() : null;
        if (Cloud.ConnectionOrNull?.SignedIn == null || Status is var status && status == lastSentStatus) return;
        lastSentStatus = status;
        _ = status == null ? Friends.ClearRichPresence(Key) : Friends.SetRichPresence(Key, status);
    }

    /// <summary>
    /// Makes <see cref="Update"/> send the status again, for example because another player has signed in.
    /// </summary>
    public void Reset() => lastSentStatus = Unknown;
}
