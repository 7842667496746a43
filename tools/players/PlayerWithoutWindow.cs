using System.Diagnostics;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Screen;
using Velmora.Screen.Scenes;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>The steps of a player on the way to a match.</summary>
enum PlayerPlace { Home, Room, Search, Found, Choice, Play }

/// <summary>
/// A player without a window, who uses the client's code from sign-in to the result of a match, and then starts again.
/// </summary>
sealed partial class PlayerWithoutWindow(App app, MatchModeType mode, int seed)
{
    public const string RoomMark = "ROOM ", EndMark = "END ", ChoiceMark = "takes ", PlayMark = "plays ",
        PlaceMark = "AT ", IdMark = "ID ";
    const int FramesPerSecond = 30;

    static readonly TimeSpan maxMatchTime = TimeSpan.FromMinutes(40);

    public sealed class Menu : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager()).Open();
    }

    readonly Random random = new(seed);
    Session? session;
    int? winner;
    ulong endChecksum;
    long requestTime;           // when the player asked for this match; 0 after returning to a running one

    /// <summary>Number of friends who play together, including this player.</summary>
    public int TeamSize { get; init; }

    /// <summary>Whether a friend leads this player into matches. Otherwise, this player leads the friends.</summary>
    public bool IsFollower { get; init; }

    /// <summary>Number of matches to play.</summary>
    public int Rounds { get; init; }

    /// <summary>Whether the player doesn't confirm the first match.</summary>
    public bool IsLate { get; set; }

    /// <summary>Access code of the room that the player opens or looks for; "0" if everybody can enter.</summary>
    public string AccessCode { get; init; } = "0";

    /// <summary>Whether all players of a team have the same hero in the player's room.</summary>
    public bool IsClone { get; init; }

    /// <summary>Seconds of play after which the player wants to surrender; 0 for never.</summary>
    public int SurrenderSeconds { get; init; }

    /// <summary>Time after which the player gives up waiting, such as for a match.</summary>
    public TimeSpan Timeout { get; init; } = TimeSpan.FromMinutes(3);

    /// <summary>Numbers of the heroes that the player can choose; null for all.</summary>
    public IReadOnlyCollection<int>? Heroes { get; init; }

    /// <summary>
    /// Plays the match with this ID to its end in place of the player, and returns the last frame. Null if the player
    /// plays the match themselves.
    /// </summary>
    public Func<string, Session, Task<Frame>>? Substitute { get; init; }

    /// <summary>Returns the room of the friend whom this player follows.</summary>
    public Func<Task<string?>> GetInvitation { get; init; } = static () => Task.Run(Console.ReadLine);

    /// <summary>Returns the account ID of the next friend to invite. Nobody else can enter the player's room.</summary>
    public Func<Task<string?>> GetNextFriendId { get; init; } = static () => Task.Run(Console.ReadLine);

    /// <summary>The player's gains from the last match.</summary>
    public MatchEnd? Result { get; private set; }

    static MenuManager Lobby => MenuManager.Instance!;

    static void Print(string text) => Console.WriteLine(text);

    public int Run(Uri[] servers) => MainLoop.Run(async () =>
    {
        Cloud.Open(servers, Task.CompletedTask);
        GameScene.CreateNextScene = static () => new Menu();
        var signInTask = new LoginManager(new(WindowFiles.OfThisWindow.Secrets()), app.Preferences).Start();
        app.Scheduler.Every(this, 1, app.Preferences.Save);        // as the window does
        _ = RunUpdates();
        if (!await signInTask)
        {
            Print("can't sign in");
            return 1;
        }
        await TapDataStorage.Instance.Execute(new CompleteTutorial());
        UserManager.Instance.isCompletedNoviceGuidance = true;
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        Print($"signed in as {UserManager.Instance.UserName}");
        if (IsFollower) Print(IdMark + UserManager.Instance.ObjectId);
        try
        {
            int round = 0;
            while (round < Rounds && UserManager.Instance.SuspensionTime <= 0)
                if (await Play()) round++;
            return obeysLaws ? 0 : 1;
        }
        catch (TimeoutException exception)
        {
            Print("has failed: " + exception.Message);
            return 1;
        }
    });

    /// <summary>Updates the client as the window does.</summary>
    async Task RunUpdates()
    {
        for (long lastUpdate = Stopwatch.GetTimestamp(); ;)
        {
            await Task.Delay(1000 / FramesPerSecond);
            float time = (float)Stopwatch.GetElapsedTime(lastUpdate).TotalSeconds;
            lastUpdate = Stopwatch.GetTimestamp();
            app.Update(time);
            Update(time);
        }
    }

    PlayerPlace place;
    string matchId = "";

    PlayerPlace Place
    {
        get
        {
            if (session != null && RunningMatches.Current == session)
                return Status switch
                {
                    GamePlayStatus.ConfirmStartGame => PlayerPlace.Found,
                    GamePlayStatus.Lobby => PlayerPlace.Choice,
                    _ => PlayerPlace.Play,
                };
            if (MenuManager.Instance is not { } lobby) return PlayerPlace.Home;
            if (lobby.isMatching) return PlayerPlace.Search;
            return lobby.Page is MenuPage.Room or MenuPage.TeamRoom ? PlayerPlace.Room : PlayerPlace.Home;
        }
    }

    public void Update(float time)
    {
        var newPlace = Place;
        if (place != newPlace)
        {
            place = newPlace;
            Print(PlaceMark + place);
        }
        if (session != null && RunningMatches.Current == session) session.Update(time);
    }

    /// <returns>false if the match was called off</returns>
    public async Task<bool> Play()
    {
        session = null;
        winner = null;
        endChecksum = 0;
        requestTime = 0;
        MatchEntry.Open = (_, newSession) => Join(newSession);
        if (MenuManager.Instance == null) app.Scenes.Load(new Menu());
        await WaitUntil(() => MenuManager.Instance != null, "the menu");
        bool isReturning = State is LobbyState.Match;
        if (isReturning) await WaitUntil(() => session != null || State is not LobbyState.Match, "the match");
        if (isReturning && session == null)
        {
            Print("returns too late: the match is over");
            return true;
        }
        await FindMatch();
        Print(isReturning ? "is back in the match" : "has found a match");
        if (!await Confirm()) return false;
        string match = ((LobbyState.Match)State).Activity.Match;
        if (IsWatching) Print("is a spectator");
        else await ChooseHero();
        await WaitUntil(() => Status >= GamePlayStatus.Game, "the match to begin");
        if (requestTime > 0)
            Print($"can move the hero {Stopwatch.GetElapsedTime(requestTime).TotalSeconds:0.0} s "
                + "after asking for a match");
        PrintHeroes();
        if (Substitute != null)
        {
            // Processes that only wait for the end shouldn't take CPU time from the process that plays the match.
            var lastFrameTask = Substitute(match, session!);
            RunningMatches.Shutdown(session!);
            using var lastFrame = await lastFrameTask;
            endChecksum = lastFrame.Checksum();
            Settle(lastFrame, WatchedMatch.FindWinner(lastFrame));
        }
        await WaitUntil(() => winner != null, "the end of the match", maxMatchTime);
        int metCount = UserManager.Instance.recentlyInfos.Count;
        Print($"team {winner} has won, and the player has met {metCount} others lately");
        Print($"{EndMark}{match} {endChecksum:x16}");
        await CheckLaws();
        await PrintResult();
        GoHome();
        return true;
    }

    bool obeysLaws = true;

    /// <summary>Checks the whole match against the laws. Only one player of each match does this.</summary>
    async Task CheckLaws()
    {
        var match = session!;
        if (Substitute != null || IsWatching) return;
        bool isFirst = Enumerable.Range(0, Slot).All(slot => match.Verified.GetPlayerData(slot) == null);
        if (!isFirst) return;
        var violations = await Task.Run(() => RecordingCheck.FindViolations(match));
        obeysLaws &= violations.Count == 0;
        foreach (string violation in violations) Print("BROKEN " + violation);
    }

    /// <summary>Returns to the menu, or to the friends with whom the player came.</summary>
    void GoHome()
    {
        RunningMatches.Shutdown(session!);
        session = null;
        // Without rounds, a MonthPlayer decides what comes next.
        GameManager.Leave(app, Rounds > 0 ? Result!.TeamRoom : null);
    }

    void Join(Session newSession)
    {
        session = newSession;
        matchId = Velmora.Client.Match.ServerMatch.IdOf(newSession);
        RunningMatches.Add(newSession);
        newSession.PollInput = _ => Fight();
        newSession.Events.Subscribe<EventGameEnded>(this, e => Settle(newSession.Verified, e.VictoriousTeam));
        newSession.TickVerified += frame =>
        {
            if (frame.Global.Status == GamePlayStatus.Finished && endChecksum == 0) endChecksum = frame.Checksum();
        };
        newSession.TickVerified += RecordTurns;
        if (SurrenderSeconds == 0) return;
        app.Scheduler.Every(newSession, 1, () =>
        {
            bool isDue = newSession == session && Status == GamePlayStatus.Game
                && newSession.Verified.Global.GameTime > SurrenderSeconds;
            if (isDue && winner == null) GiveUp(newSession);
        });
    }

    /// <summary>Surrenders if the player is in team 1, or if all human players are in team 0.</summary>
    void GiveUp(Session match)
    {
        var people = Enumerable.Range(0, match.Verified.PlayerCount).Select(match.Verified.GetPlayerData)
            .OfType<RuntimePlayer>();
        if (!IsWatching && match.Verified.GetPlayerData(Slot) is { } ownRecord
            && ownRecord.TeamID == people.Max(p => p.TeamID))
            match.SendCommand(Slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
    }

    async Task WaitUntil(Func<bool> condition, string description, TimeSpan? timeout = null)
    {
        for (long start = Stopwatch.GetTimestamp(); !condition(); await Task.Delay(50))
            if (Stopwatch.GetElapsedTime(start) > (timeout ?? Timeout))
                throw new TimeoutException($"timed out waiting for {description}");
    }
}
