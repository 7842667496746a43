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

/// <summary>How far a player has come.</summary>
enum PlayerPlace { Home, Room, Search, Found, Choice, Play }

/// <summary>One player on the whole road: signs in, searches, confirms, picks, plays, reads the result, and goes again.</summary>
sealed partial class PlayerWithoutWindow(App app, MatchModeType mode, int seed)
{
    public const string RoomMark = "ROOM ", EndMark = "END ", ChoiceMark = "takes ", PlayMark = "plays ", PlaceMark = "AT ", IdMark = "ID ";
    const int Pictures = 30;

    static readonly TimeSpan longestMatch = TimeSpan.FromMinutes(40);

    public sealed class Menu : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager()).Open();
    }

    readonly Random chance = new(seed);
    Session? session;
    int? winner;
    ulong end;
    long clicked;           // when he asked for this match; 0: he came back to it

    /// <summary>How many play together; the one who follows nobody leads them.</summary>
    public int Team { get; init; }
    public bool Follows { get; init; }
    public int Rounds { get; init; }

    /// <summary>He isn't there when his first match is found.</summary>
    public bool IsLate { get; set; }

    /// <summary>Of the room that he opens, or looks for; "0": all may enter.</summary>
    public string Key { get; init; } = "0";

    /// <summary>In his room all of a team play one hero.</summary>
    public bool IsClone { get; init; }

    /// <summary>He wants to give up after so many seconds of play; 0: never.</summary>
    public int Seconds { get; init; }

    /// <summary>After so long he takes a search, or whatever he waits for, for lost.</summary>
    public TimeSpan Patience { get; init; } = TimeSpan.FromMinutes(3);

    /// <summary>Whom he may choose, by their numbers; null: anybody.</summary>
    public IReadOnlyCollection<int>? Heroes { get; init; }

    /// <summary>Plays the match of that name to its end in his place, and gives him the last frame. Null: he fights himself.</summary>
    public Func<string, Session, Task<Frame>>? Substitute { get; init; }

    /// <summary>Who follows hears here into which room.</summary>
    public Func<Task<string?>> Invitation { get; init; } = static () => Task.Run(Console.ReadLine);

    /// <summary>Who leads hears here whom he calls into his room, one after the other: nobody else gets in.</summary>
    public Func<Task<string?>> Friend { get; init; } = static () => Task.Run(Console.ReadLine);

    /// <summary>What the last match was worth to him.</summary>
    public MatchEnd? Result { get; private set; }

    static MenuManager Lobby => MenuManager.Instance!;

    static void Say(string what) => Console.WriteLine(what);

    public int Run(Uri[] servers) => MainLoop.Run(async () =>
    {
        Cloud.Open(servers, Task.CompletedTask);
        GameScene.Next = static () => new Menu();
        var entering = new LoginManager(new(WindowFiles.OfThisWindow.Secrets()), app.Preferences).Start();
        app.Calls.Every(this, 1, app.Preferences.Save);        // as the window does
        _ = Live();
        if (!await entering)
        {
            Say("can't sign in");
            return 1;
        }
        await TapDataStorage.Instance.Do(new FinishLesson());
        UserManager.Instance.isCompletedNoviceGuidance = UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        Say($"signed in as {UserManager.Instance.UserName}");
        if (Follows) Say(IdMark + UserManager.Instance.ObjectId);
        try
        {
            for (int round = 0; round < Rounds && UserManager.Instance.SuspensionTime <= 0;)
                if (await Play()) round++;
            return isLawful ? 0 : 1;
        }
        catch (TimeoutException late)
        {
            Say("gives up: " + late.Message);
            return 1;
        }
    });

    /// <summary>Time passes as in the window.</summary>
    async Task Live()
    {
        for (long before = Stopwatch.GetTimestamp(); ;)
        {
            await Task.Delay(1000 / Pictures);
            float time = (float)Stopwatch.GetElapsedTime(before).TotalSeconds;
            before = Stopwatch.GetTimestamp();
            app.Update(time);
            Update(time);
        }
    }

    PlayerPlace place;
    string matchId = "";

    PlayerPlace Place =>
        session != null && RunningMatches.Current == session
            ? Status switch { GamePlayStatus.ConfirmStartGame => PlayerPlace.Found, GamePlayStatus.Lobby => PlayerPlace.Choice, _ => PlayerPlace.Play }
        : MenuManager.Instance is not { } lobby
            ? PlayerPlace.Home : lobby.isMatching ? PlayerPlace.Search : lobby.Page is MenuPage.Room or MenuPage.TeamRoom ? PlayerPlace.Room : PlayerPlace.Home;

    public void Update(float time)
    {
        if (place != Place) Say(PlaceMark + (place = Place));
        if (session != null && RunningMatches.Current == session) session.Update(time);
    }

    /// <returns>false: the match was called off</returns>
    public async Task<bool> Play()
    {
        (session, winner, end, clicked) = (null, null, 0, 0);
        IntoMatch.Open = (_, begun) => Join(begun);
        if (MenuManager.Instance == null) app.Scenes.Load(new Menu());
        await Until(() => MenuManager.Instance != null, "the menu");
        bool comesBack = State is LobbyState.Match;
        if (comesBack) await Until(() => session != null || State is not LobbyState.Match, "his match");
        if (comesBack && session == null)
        {
            Say("finds that his match is over");
            return true;
        }
        await FindMatch();
        Say(comesBack ? "is back in his match" : "has a match");
        if (!await Confirm()) return false;
        string match = GameLobby.Instance.Guide.Here!.Room;
        if (IsWatching) Say("watches");
        else await Pick();
        await Until(() => Status >= GamePlayStatus.Game, "the match to begin");
        if (clicked > 0) Say($"may walk {Stopwatch.GetElapsedTime(clicked).TotalSeconds:0.0} s after his click");
        TellHeroes();
        if (Substitute != null)
        {
            // Programs that only wait for the end shouldn't keep the machine from playing it.
            var begun = Substitute(match, session!);
            RunningMatches.Shutdown(session!);
            using var last = await begun;
            end = last.Checksum();
            Settle(last, WatchedMatch.WinnerOf(last));
        }
        await Until(() => winner != null, "the end", longestMatch);
        Say($"team {winner} has won, and {UserManager.Instance.recentlyInfos.Count} players are known now");
        Say($"{EndMark}{match} {end:x16}");
        await Judge();
        await TellResult();
        GoHome();
        return true;
    }

    bool isLawful = true;

    /// <summary>One of those who were there holds the whole match against the laws.</summary>
    async Task Judge()
    {
        var match = session!;
        if (Substitute != null || IsWatching || Enumerable.Range(0, Slot).Any(slot => match.Verified.GetPlayerData(slot) != null)) return;
        var breaches = await Task.Run(() => Lookback.Breaches(match));
        isLawful &= breaches.Count == 0;
        foreach (string breach in breaches) Say("BROKEN " + breach);
    }

    /// <summary>Where he came with friends, back to them.</summary>
    void GoHome()
    {
        RunningMatches.Shutdown(session!);
        (session, comeBack) = (null, 0);
        GameManager.Leave(app, Rounds > 0 ? Result!.Way : null);
    }

    void Join(Session begun)
    {
        (session, matchId) = (begun, Velmora.Client.Match.ServerMatch.IdOf(begun));
        RunningMatches.Add(begun);
        begun.PollInput = _ => Fight();
        begun.Events.Subscribe<EventGameEnded>(this, e => Settle(begun.Verified, e.VictoriousTeam));
        begun.TickClosed += frame =>
        {
            if (frame.Global.Status == GamePlayStatus.Finished && end == 0) end = frame.Checksum();
        };
        begun.TickClosed += NoteTurns;
        if (Seconds == 0) return;
        app.Calls.Every(begun, 1, () =>
        {
            if (begun == session && Status == GamePlayStatus.Game && begun.Verified.Global.GameTime > Seconds && winner == null) GiveUp(begun);
        });
    }

    /// <summary>All people of one team want to surrender: of team 1, if there are any.</summary>
    void GiveUp(Session match)
    {
        var people = Enumerable.Range(0, match.Verified.PlayerCount).Select(match.Verified.GetPlayerData).OfType<RuntimePlayer>();
        if (!IsWatching && match.Verified.GetPlayerData(Slot) is { } own && own.TeamID == people.Max(p => p.TeamID))
            match.SendCommand(Slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
    }

    async Task Until(Func<bool> isSo, string what, TimeSpan? longest = null)
    {
        for (long start = Stopwatch.GetTimestamp(); !isSo(); await Task.Delay(50))
            if (Stopwatch.GetElapsedTime(start) > (longest ?? Patience)) throw new TimeoutException($"{what} didn't come");
    }
}
