using Velmora.Client.Match;
using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Takes the player from a room into its match.</summary>
public sealed class MatchEntry(GameLobby lobby)
{
    const int MaxRecentPlayers = 10, MaxAttempts = 4, MaxRateLimitedAttempts = 40;

    static readonly PerGame<Action<App, Session>> openHandler =
        new(static () => static (app, session) => app.Scenes.Add(new GameScene(session)));

    /// <summary>
    /// Opens the scene of a match in front of the menu. Programs without a window replace this function.
    /// </summary>
    public static Action<App, Session> Open { get => openHandler.Value; set => openHandler.Value = value; }

    /// <summary>
    /// The ID of the match that the player leaves if they enter another one: the last match on this device, or a match
    /// that they have agreed to leave.
    /// </summary>
    string replaceableMatch = "";

    static UserManager Player => UserManager.Instance;

    /// <summary>The player's data in the current or last match; null before the first match.</summary>
    public PlayerRecords? Records { get; private set; }

    /// <summary>
    /// The ladder scores that the players had before this match, by account ID. Null until the server has sent them,
    /// and in all modes except the ladder.
    /// </summary>
    public Dictionary<string, int>? LadderScores { get; private set; } = [];

    /// <summary>Opens a match on the server.</summary>
    public void Enter(RoomActivity match)
    {
        lobby.Facts = lobby.Facts with { Match = match };
        Publisher.ShowFloatingWindow(false);
        Player.isCompletedNoviceGuidance = true;  // players who have entered a match need no guidance
        if (lobby.Navigator.Room is { } room)
        {
            // Shows in the list of rooms that the match has begun. The server ignores repetitions.
            if (lobby.Facts.Place is LobbyState.CustomRoom)
                room.SetProperties(new() { { RoomProperties.StartTime, DateTimeUtil.GetTimestamp() } });
            lobby.Search?.Report(room, "开始游戏", MatchMode.Of(match.Mode).Seats);
        }
        entering = Cloud.RunAndLogErrors(() => Join(match));
    }

    public void StartPractice(MatchModeType mode)
    {
        Player.isCompletedNoviceGuidance = true;
        Publisher.ShowFloatingWindow(false);
        Show(LocalMatch.StartPractice(mode, Player.totalField, lobby.App!.Texts.Language));
    }

    void Show(Session session)
    {
        var app = lobby.App!;
        // Without a menu, the player is in a scene such as a replay, which the match replaces.
        if (MenuManager.Instance == null) app.Scenes.Load(GameScene.CreateNextScene());
        Records = new(session, app.Preferences, isKnown: session is not LocalSession);
        if (session is LocalSession) Records.SendProfile();
        Open(app, session);
        MenuManager.Instance?.HideBehindMatch();
    }

    Task entering = Task.CompletedTask;

    /// <summary>Whether the client waits for the server to open a match.</summary>
    public bool IsEntering => !entering.IsCompleted;

    async Task Join(RoomActivity match)
    {
        bool isReturning = lobby.IsReturning;
        var app = lobby.App!;
        var lastGuest = UIMain.Client!.Guest!;
        try
        {
            // If the server limits the player's rate, the client tries again many times, because the other players are
            // waiting.
            var session = await Retry.Run(() => OpenWithRetries(OpenMatch, IsWanted), MaxRateLimitedAttempts,
                canRetry: exception => exception is CloudException { Code: CloudError.RateLimited } && IsWanted());
            bool isSpectator = session.LocalSlots.Count == 0;
            if (!isSpectator) replaceableMatch = ServerMatch.IdOf(session);
            if (!IsWanted())
            {
                if (!isSpectator) Outbox.Instance.Post(new LeaveMatch(replaceableMatch), "");
                session.Dispose();
                return;
            }
            session.TickVerified += MeetPlayers;
            Show(session);
            if (lobby.Facts.Seat is { } seat)
                lobby.Facts = lobby.Facts with { Seat = seat with { LastEntered = match.Number } };

            void MeetPlayers(Frame first)
            {
                session.TickVerified -= MeetPlayers;
                string[] players = [.. Enumerable.Range(0, first.PlayerCount)
                    .Select(slot => first.GetPlayerData(slot)?.UserId ?? "").Where(static id => id != "")];
                _ = Cloud.RunAndLogErrors(() => RememberPlayers(players, match.Mode));
            }
        }
        catch (Exception exception)
        {
            // Other exceptions are bugs or come from a damaged installation, so log where they were thrown.
            bool isExpected = exception is CloudException or InvalidDataException;
            Log.Error("The match can't be entered: " + (isExpected ? exception.Message : exception.ToString()));
            bool isOver = exception is CloudException
                { Code: CloudError.NotFound, Message: not EnterMatch.JoinedOtherMatchMessage };
            if (IsWanted()) lobby.LeaveFailedMatch(GetReason(exception), isOver);
        }

        bool IsWanted() => lobby.Facts.Match == match;

        string GetReason(Exception exception) => exception switch
        {
            CloudException { Code: CloudError.AlreadyDone } => "",      // the player prefers to stay in another match
            { Message: EnterMatch.JoinedOtherMatchMessage } => LobbyState.Match.GetEndMessage(exception.Message),
            CloudException { Code: CloudError.NotFound } when isReturning || MatchMode.Of(match.Mode).HasTeamRoom =>
                LobbyState.Match.GetEndMessage(exception.Message),
            CloudException { Code: CloudError.Outdated } when isReturning => "游戏更新了，这场对局还按旧版本进行",
            CloudException { Code: CloudError.Outdated or CloudError.NoResponse or CloudError.RateLimited
                or CloudError.TryLater } cloudException => ErrorTexts.GetMessage(cloudException.Code),
            _ => "匹配失败"
        };

        // Between two attempts, the client may get another identity. It has none while it reconnects to the rooms.
        Task<Session> OpenMatch() => ServerMatch.Open(
            new(UIMain.Client?.Guest ?? lastGuest, match.Match, app.Texts.Language, AbandonedMatch: replaceableMatch));
    }

    /// <summary>
    /// Opens the match, in several attempts if necessary. A single lost response mustn't prevent the player from
    /// entering a match in which the other players are.
    /// </summary>
    async Task<Session> OpenWithRetries(Func<Task<Session>> open, Func<bool> isWanted)
    {
        for (int attemptsLeft = MaxAttempts; ; attemptsLeft--)
        {
            try { return await open(); }
            catch (CloudException exception)
                when (exception.Code is CloudError.NoResponse or CloudError.TryLater && attemptsLeft > 1
                && isWanted()) { Cloud.Log(exception); }
            catch (CloudException exception) when (exception.Code == CloudError.AlreadyDone && isWanted())
            {
                bool isConfirmed = await ConfirmLeaving(exception.Message);
                if (!isConfirmed) throw;
            }
        }
    }

    /// <summary>
    /// Returns whether the player may search for a match. An account can only be in one match. If the player is in a
    /// match, perhaps on another device, a dialog asks whether to leave it.
    /// </summary>
    /// <param name="home">the node on which a walking cat appears while the client waits for the server</param>
    /// <param name="isWanted">returns false if the player has changed their mind before the server responds</param>
    public async Task<bool> CanSearch(Node home, Func<bool> isWanted)
    {
        if (lobby.Navigator.IsOffline) return true;
        string match = await LoadingOverlay.ShowWithoutBlocking(home, Cloud.TryRequest(FindMatch)) ?? "";
        return isWanted() && await ConfirmLeaving(match);

        async Task<string> FindMatch()
        {
            // If the player has left a match before it opened, its ID is only known afterwards.
            await entering;
            return await Cloud.Connection.Request(new GetCurrentMatch());
        }
    }

    async Task<bool> ConfirmLeaving(string match)
    {
        if (match == "") return true;
        if (match != replaceableMatch)
        {
            var popUp = PopUpUI.GetOrCreate(lobby.App!.Scenes.All[^1]);
            bool isConfirmed = await popUp.Confirm("提示", "你还有一场对局没打完。开始新的，就算中途离开那一场", "开始", "取消");
            if (!isConfirmed) return false;
            replaceableMatch = match;
        }
        // Another device may have returned to the match since the player agreed to leave it.
        Outbox.Instance.Post(new LeaveMatch(match), "");
        return true;
    }

    async Task RememberPlayers(string[] players, MatchModeType mode)
    {
        LadderScores = null;
        if (mode == MatchModeType.LadderMatching)
            LadderScores = (await TapLeaderboard.Instance.GetGroupLeaderboard(players))
                ?.ToDictionary(static row => row.User.Id, static row => TapLeaderboard.FirstScore + (int)row.Value);
        foreach (string userId in players.Where(static id => id != Player.ObjectId))
        {
            if (await TapFriendsAPI.Instance.SearchUserById(userId) is not { } player) continue;
            if (Player.friendInfos.Concat(Player.recentlyInfos)
                .Any(recentPlayer => recentPlayer.User.Id == player.User.Id))
                continue;
            if (Player.recentlyInfos.Count == MaxRecentPlayers) Player.recentlyInfos.RemoveAt(0);
            Player.recentlyInfos.Add(player);
        }
    }
}
