using Velmora.Client.Match;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>Takes the player from a room into its match.</summary>
public sealed class MatchEntry(GameLobby lobby)
{
    const int MaxRecentPlayers = 10, MaxAttempts = 4, MaxRateLimitedAttempts = 40;
    public const float CatchUpTime = 5;

    static readonly PerGame<Action<App, Session>> open =
        new(static () => static (app, session) => app.Scenes.Add(new GameScene(session)));

    /// <summary>Shows a match that has begun, above the menu. Programs without a window replace this.</summary>
    public static Action<App, Session> Open { get => open.Value; set => open.Value = value; }

    string entered = "";

    /// <summary>
    /// The ID of a match that is over for this player: the last one on this device, or one that they have agreed to
    /// leave.
    /// </summary>
    string left = "";

    static UserManager CurrentUser => UserManager.Instance;

    /// <summary>The player's data in the current match, or in the last one; null before the first.</summary>
    public PlayerRecords? Records { get; private set; }

    /// <summary>Whether the player has been in this match before. It then fast-forwards to the present.</summary>
    public bool IsReturning { get; set; }

    /// <summary>Shows the match again after it has left the screen while the player still belongs to it.</summary>
    public void ReturnToMatch() => (entered, IsReturning) = ("", true);

    /// <summary>Lets the player enter the same match again.</summary>
    public void AllowReentry() => entered = "";

    public void Enter(Online.Room room, LobbyState.Match match)
    {
        if (entered == match.Where) return;
        entered = match.Where;
        Publisher.ShowFloatingWindow(false);
        // If the server failed before anybody had entered the match, it begins now.
        bool wasIn = IsReturning &= room.Properties.Get(RoomProperties.StartTime) > 0;
        if (!wasIn) room.SetProperties(new() { { RoomProperties.StartTime, DateTimeUtil.GetTimestamp() } });
        CurrentUser.isCompletedNoviceGuidance = true;  // any match shows that the player knows where to start one
        lobby.Search?.Report(room, "开始游戏", room.MaxPlayers);
        if (Sim.MatchMode.Of(match.Mode).Opponents == Sim.Opponents.Strangers)
            foreach (var _ in room.Players.Where(static player => !player.Properties.Has(PlayerProperties.Side)))
                Analytics.Track("#AssignTeamIdMiss", []);
        _ = Cloud.RunAndLogErrors(() => Enter(room, match, wasIn));
    }

    public void StartPractice(LobbyState.Match match)
    {
        CurrentUser.isCompletedNoviceGuidance = true;
        Publisher.ShowFloatingWindow(false);
        Show(LocalMatch.StartPractice(match.Mode, CurrentUser.totalField, lobby.App!.Texts.Language));
    }

    void Show(Session session)
    {
        var app = lobby.App!;
        // Without a menu, the player is in a scene such as a replay, which the match replaces.
        if (MenuManager.Instance == null) app.Scenes.Load(GameScene.Next());
        Records = new(session, app.Preferences, isKnown: session is not LocalSession);
        if (session.LocalSlots.Count == 0) lobby.BecomeSpectator();          // both sides may have been full
        if (session is LocalSession) Records.SendFirst();
        Open(app, session);
        MenuManager.Instance?.HideBehindMatch();
    }

    async Task Enter(Online.Room room, LobbyState.Match match, bool wasIn)
    {
        bool watches = match.Side == MenuManager.ObserverTeamId;
        var app = lobby.App!;
        var client = UIMain.Client!.Guest!;
        try
        {
            // If the server limits the player's rate, the client tries again for a while, because the others are
            // waiting.
            var session = await Retry.Run(() => OpenWithRetries(match, OpenMatch), MaxRateLimitedAttempts,
                mayPass: exception => exception is CloudException { Code: CloudError.RateLimited }
                    && lobby.State == match);
            if (!watches) left = ServerMatch.IdOf(session);
            if (lobby.State != match)
            {
                session.Dispose();
                return;
            }
            Show(session);
            _ = Cloud.RunAndLogErrors(() => RememberPlayers(room));
        }
        catch (Exception exception) when (exception is CloudException or InvalidDataException)
        {
            Log.Error("The match can't be entered: " + exception.Message);
            if (lobby.State == match) lobby.LeaveWithError(exception switch
            {
                CloudException { Code: CloudError.Outdated } when wasIn => "游戏更新了，这场对局还按旧版本进行",
                CloudException { Code: CloudError.NotFound } when wasIn =>
                    LobbyState.Match.GetEndMessage(exception.Message),
                { Message: EnterMatch.JoinedOtherMatchMessage } => LobbyState.Match.GetEndMessage(exception.Message),
                CloudException { Code: CloudError.Outdated or CloudError.NoResponse or CloudError.RateLimited
                    or CloudError.TryLater } cloudException =>
                    ErrorTexts.GetMessage(cloudException.Code),
                _ => "匹配失败"
            });
        }

        Task<Session> OpenMatch() => ServerMatch.Open(
            new(UIMain.Client?.Guest ?? client, room.Name, app.Texts.Language, watches, AbandonedMatch: left));
    }

    /// <summary>
    /// Opens the match, in several attempts: the others are inside already, so one lost response mustn't keep the
    /// player out.
    /// </summary>
    async Task<Session> OpenWithRetries(LobbyState.Match match, Func<Task<Session>> open)
    {
        for (int more = MaxAttempts; ; more--)
            try { return await open(); }
            catch (CloudException exception)
                when (exception.Code is CloudError.NoResponse or CloudError.TryLater && more > 1
                && lobby.State == match) { Cloud.Log(exception); }
            catch (CloudException exception) when (exception.Code == CloudError.AlreadyDone && lobby.State == match)
            {
                if (await ConfirmLeaving(exception.Message)) continue;
                if (lobby.State == match) lobby.LeaveWithError("");
                throw;
            }
    }

    /// <summary>
    /// Returns whether the player may search for a match. An account can only be in one match. Players who are still in
    /// one, perhaps on another device, are asked whether to leave it.
    /// </summary>
    /// <param name="home">the node that shows that the client waits for the server</param>
    /// <param name="isWanted">returns whether the player still wants to search when the server has responded</param>
    public async Task<bool> CanSearch(Node home, Func<bool> isWanted)
    {
        if (lobby.Navigator.IsOffline) return true;
        var request = Cloud.OrDefault(static () => Cloud.Connection.Request(new GetCurrentMatch()));
        string match = await LoadingOverlay.ForNonBlocking(home, request) ?? "";
        return isWanted() && await ConfirmLeaving(match);
    }

    async Task<bool> ConfirmLeaving(string match)
    {
        if (match == "" || match == left) return true;
        var popUp = PopUpUI.GetOrCreate(lobby.App!.Scenes.All[^1]);
        bool isConfirmed = await popUp.Confirm("提示", "你还有一场对局没打完。开始新的，就算中途离开那一场", "开始", "取消");
        if (!isConfirmed) return false;
        left = match;
        return true;
    }

    static async Task RememberPlayers(Online.Room room)
    {
        foreach (var met in room.Players.Where(static player => !player.IsLocal && player.UserId.Length > 0).ToArray())
        {
            if (await TapFriendsAPI.Instance.SearchUserById(met.UserId) is not { } player) continue;
            if (CurrentUser.friendInfos.Concat(CurrentUser.recentlyInfos).Any(known => known.User.Id == player.User.Id))
                continue;
            if (CurrentUser.recentlyInfos.Count == MaxRecentPlayers) CurrentUser.recentlyInfos.RemoveAt(0);
            CurrentUser.recentlyInfos.Add(player);
        }
    }
}
