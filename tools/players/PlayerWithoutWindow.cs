using System.Diagnostics;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Online;
using Velmora.Screen;
using Velmora.Screen.Scenes;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>One player on the whole road: signs in, searches, confirms, picks, plays, reads the result, and goes again.</summary>
sealed class PlayerWithoutWindow(MatchModeType mode, int seed)
{
    public const string RoomMark = "ROOM ", EndMark = "END ";
    const int PlayedBefore = 10, HeroesOwned = 12, CashOwned = 1000, Pictures = 30;

    static readonly TimeSpan patience = TimeSpan.FromMinutes(3), longestMatch = TimeSpan.FromMinutes(40);

    sealed class Menu : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager()).Open();
    }

    readonly Random chance = new(seed);
    readonly App app = new(new Preferences(HomePath.Of("preferences.json")), silent: true);
    Session? session;
    int? winner;
    ulong end;

    /// <summary>How many play together, with this one as their leader.</summary>
    public int Team { get; init; }
    public bool Follows { get; init; }
    public int Rounds { get; init; }

    /// <summary>He wants to give up after so many seconds of play; 0: never.</summary>
    public int Seconds { get; init; }

    static MenuManager Lobby => MenuManager.Instance!;

    static void Say(string what) => Console.WriteLine(what);

    public int Run(Uri[] servers) => MainLoop.Run(async () =>
    {
        Cloud.Open(servers, Task.CompletedTask);
        MenuManager.OpenMatch = (_, begun) => Join(begun);
        new LoginManager(new(Secrets.OfThisWindow()), app.Preferences).Start();
        app.Calls.Every(this, 1, app.Preferences.Save);        // as the window does
        _ = Live();
        if (!await LoginManager.Record)
        {
            Say("can't sign in");
            return 1;
        }
        await HavePlayed();
        Say($"signed in as {UserManager.Instance.UserName}");
        try
        {
            for (int round = 0; round < Rounds; round++) await Play();
            return 0;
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
            session?.Update(time);
        }
    }

    /// <summary>Newcomers never meet others: this one isn't new any more.</summary>
    static async Task HavePlayed()
    {
        var player = UserManager.Instance;
        (player.isCompletedNoviceGuidance, player.isCompletedNoviceGuidanceGame, player.totalField) = (true, true, Math.Max(player.totalField, PlayedBefore));
        player.matchData["totalField"] = player.totalField;
        await TapDataStorage.Instance.SetBattleData(player.totalField, player.matchData);
        if (player.Cash > 0) return;
        // Enough for the ladder: its entry, and heroes to choose from.
        player.unlockHero = GameData.Heroes.Take(HeroesOwned).ToDictionary(hero => hero.HeroName, _ => true);
        await TapDataStorage.Instance.UpdateUnLockHero(player.unlockHero);
        await TapDataStorage.Instance.UpdateCash(CashOwned);
    }

    async Task Play()
    {
        (session, winner, end) = (null, null, 0);
        app.Scenes.Load(new Menu());
        await Until(() => MenuManager.Instance != null, "the menu");
        bool comesBack = Lobby.Memory.Room.Length > 0;
        if (!comesBack) await FindMatch();
        await Until(() => session != null, "a match");
        Say(comesBack ? "is back in his match" : "has a match");
        var lobby = Lobby;
        string match = MenuManager.Room!.Name;
        await Until(() => Status != GamePlayStatus.ConfirmStartGame || lobby.Records!.Of(Slot) != null, "the ready check");
        if (Status == GamePlayStatus.ConfirmStartGame) lobby.Records!.Confirm();
        await Until(() => Status != GamePlayStatus.ConfirmStartGame, "all to be ready");
        await Pick();
        await Until(() => Status >= GamePlayStatus.Game, "the match to begin");
        Say($"plays {GameData.Heroes[session!.Verified.GetPlayerData(Slot)!.HeroIndex].HeroName} in team {session.Verified.GetPlayerData(Slot)!.TeamID}");
        await Until(() => winner != null, "the end", longestMatch);
        Say($"team {winner} has won");
        Say($"{EndMark}{match} {end:x16}");
        RunningMatches.Shutdown(session!);
        session = null;
    }

    GamePlayStatus Status => session!.Verified.Global.Status;
    int Slot => session!.LocalSlots[0];

    async Task FindMatch()
    {
        switch (mode)
        {
            case MatchModeType.Matching or MatchModeType.Qualifying when Follows:
                string room = (await Task.Run(Console.ReadLine))!;
                (Lobby.isInvitation, Lobby.invitationRoomName, Lobby.modeType, Lobby.connectType) = (true, room, mode, ConnectType.Matching);
                Lobby.Connect(reconnect: false);
                return;
            case MatchModeType.Matching: Lobby.PlayGame((int)mode); break;
            case MatchModeType.Qualifying: Lobby.PlayQualifying(); break;
            case MatchModeType.AIMatching: Lobby.AIMatchPlay(); return;
            case MatchModeType.LadderMatching: Lobby.LadderMatching(); return;
            case MatchModeType.NoviceGuidance: Lobby.NoviceGuidance(); return;
            default: Lobby.PlayGame((int)mode); return;
        }
        await Until(() => MenuManager.Room != null && Lobby.Page == MenuPage.TeamRoom, "the team room");
        if (Team > 1) Say(RoomMark + MenuManager.Room!.Name);
        await Until(() => MenuManager.Room!.PlayerCount == Team, "the friends");
        Say($"searches with {Team}");
        Lobby.Team.OnStartMatching();
    }

    /// <summary>Asks for heroes until one is his; where the teams choose in turns, when it is his.</summary>
    async Task Pick()
    {
        var lobby = Lobby;
        bool isMine = false;
        lobby.ChoseHeroEvent = (hero, _) =>
        {
            isMine = true;
            lobby.Records!.Choose(hero, isLock: true);
            MenuManager.Room?.Players.First(p => p.IsLocal).SetProperties(new() { { "lock", true } });
        };
        while (!isMine && Status == GamePlayStatus.Lobby)
        {
            if (session!.Verified.Global.isBanPick && lobby.Records!.Of(Slot) is not { IsBanPick: true })
            {
                await Task.Delay(100);
                continue;
            }
            int hero = chance.Next(GameData.Heroes.Length);
            if (LobbySystem.IsDrawn(hero)) MenuManager.Room!.Players.First(p => p.IsLocal).SetProperties(new() { { "chose", hero }, { "isLock", true }, { "confirmChose", -1 }, { "callbackMethod", "ChoseHero" } });
            for (int i = 0; i < 10 && !isMine; i++) await Task.Delay(100);
        }
    }

    void Join(Session begun)
    {
        session = begun;
        RunningMatches.Add(begun);
        begun.Events.Subscribe<EventGameEnded>(this, e => winner = e.VictoriousTeam);
        begun.TickClosed += frame =>
        {
            if (frame.Global.Status == GamePlayStatus.Finished && end == 0) end = frame.Checksum();
        };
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
        if (match.Verified.GetPlayerData(Slot) is { } own && own.TeamID == people.Max(p => p.TeamID))
            match.SendCommand(Slot, new SurrenderCommand { IsSurrender = true, IsAgree = true });
    }

    static async Task Until(Func<bool> isSo, string what, TimeSpan? longest = null)
    {
        for (long start = Stopwatch.GetTimestamp(); !isSo(); await Task.Delay(50))
            if (Stopwatch.GetElapsedTime(start) > (longest ?? patience)) throw new TimeoutException($"{what} didn't come");
    }
}
