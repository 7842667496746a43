using System.Diagnostics;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>From the menu into play: friends, a search or a room of their own, "I am there", and a hero.</summary>
sealed partial class PlayerWithoutWindow
{
    /// <summary>Who chose when, where the teams take turns: a digit for each player's team.</summary>
    readonly SortedDictionary<int, string> turns = [];

    /// <summary>How many of his friends come back to their room; 0: all.</summary>
    int comeBack;

    GamePlayStatus Status => session!.Verified.Global.Status;
    int Slot => session!.LocalSlots[0];
    bool IsWatching => session!.LocalSlots.Count == 0;
    RuntimePlayer? Own => session!.Verified.GetPlayerData(Slot);

    IEnumerable<RuntimePlayer> People => Enumerable.Range(0, session!.Verified.PlayerCount).Select(session.Verified.GetPlayerData).OfType<RuntimePlayer>();

    /// <summary>Wherever he is when it begins, and whatever breaks on the way: one who leads friends goes on as soon as all are there.</summary>
    async Task FindMatch()
    {
        if (State is LobbyState.Home) await Set();
        await Until(() =>
        {
            if (State is LobbyState.Home { Why: var why })
                throw new TimeoutException("he was sent home: " + (why == "" ? "nobody says why" : why) + ", so a match");
            if (State is LobbyState.OwnRoom && MenuManager.Room is { } own) Begin(own);
            if (State is not LobbyState.Team || MenuManager.Room is not { } room) return session != null;
            if (Team > 1 && !Follows && !hasCalled)
            {
                hasCalled = true;
                _ = Call(room);
            }
            if (Lobby.Team.CanStart && room.PlayerCount >= (comeBack > 0 ? comeBack : Team)
                && (Follows || Team == 1 || room.Players.All(static player => player.Properties.Has(InPlayer.Played))))
                Search(room);
            return false;
        }, "a match");
    }

    async Task Call(Online.Room room)
    {
        for (int called = 1; called < Team; called++)
            if (await Friend() is { } friend)
                // Nobody reads it before the server does, also when the line breaks right now.
                while (MenuManager.Room?.SetProperties(new() { { InRoom.Invited, [friend] } }) != true
                    || await Cloud.OrNone(static () => Cloud.Connection.Ask(new AskRegions())!) == null) await Task.Delay(1000);
        Say(RoomMark + room.Name);
    }

    static LobbyState State => GameLobby.Instance.State;

    /// <summary>Once for each room's search.</summary>
    void Search(Online.Room room)
    {
        if (app.Time < nextSearch) return;
        nextSearch = app.Time + 3;
        Say($"searches with {room.PlayerCount}");
        Lobby.Team.OnStartMatching();
    }

    double nextSearch;
    bool hasCalled;

    async Task Set()
    {
        var row = MatchMode.Of(mode);
        clicked = Stopwatch.GetTimestamp();
        if (row.HasTeamRoom && Follows) Lobby.Follow((await Invitation())!, mode);
        else if (row.Foes == Foes.Guests) await OpenRoom();
        else Lobby.PlayGame((int)mode);
        await Until(static () => State is not LobbyState.Home, "the way in");
    }

    /// <summary>The first opens a room, the others find it: in the list, or by a search.</summary>
    async Task OpenRoom()
    {
        Lobby.PlayGame((int)mode);
        if (mode == MatchModeType.CreateRoom)
        {
            await Until(() => Lobby.IsInLobby && (!Follows || Lobby.OpenRooms.Count > 0), "the list of rooms");
            if (!Follows) Lobby.CreateRoom(Key);
            else if (Key == "0") Lobby.JoinRoom(Lobby.OpenRooms.First().Name);
            else Lobby.JoinByKey(Key, "no room has this key");
        }
        await Until(() => MenuManager.Room != null, "the way in");
        Lobby.Unbalanced += static begin => begin();
    }

    /// <summary>As soon as all are there and have their sides. Whoever leads the room by then does it: the one who opened it may have been away.</summary>
    void Begin(Online.Room room)
    {
        bool areThere = room.PlayerCount >= Team
            && room.Players.All(static player => !player.IsInactive && player.Properties.Has(InPlayer.Side)
                && player.Properties.Get(InPlayer.Entrance) == TeamSelectEntrance.SetTeam);
        if (!MenuManager.IsMaster || !areThere || app.Time < nextSearch) return;
        nextSearch = app.Time + 3;
        if (Team > 1 && Lobby.CountTeam(1) == 0) Lobby.SwitchTeam();
        else if (IsClone && !room.Properties.Get(InRoom.AreClones)) Lobby.ChangeCloneState();
        else
        {
            Say($"begins with {Lobby.CountTeam(0)} : {Lobby.CountTeam(1)}, {Lobby.CountTeam(MenuManager.ObserverTeamId)} watch");
            Lobby.StartGame();
        }
    }

    /// <returns>false: somebody wasn't there, and the match is called off</returns>
    async Task<bool> Confirm()
    {
        if (IsWatching || Status != GamePlayStatus.ConfirmStartGame) return true;
        var check = new ReadyCheck(Lobby, session!);
        while (Status == GamePlayStatus.ConfirmStartGame && !check.IsOver)
        {
            if (session!.Lost is { } why) throw new TimeoutException(why);
            check.Update();
            if (!IsLate) check.Confirm();
            await Task.Delay(1000 / Pictures);
        }
        if (!check.IsOver) return true;
        IsLate = false;
        comeBack = Lobby.Team.previousMatchAllPlayerInfos.Count + 1;
        Say(!check.IsToBlame ? "isn't to blame" : $"may not search for {UserManager.Instance.SuspensionTime:0} s");
        RunningMatches.Shutdown(session!);
        session = null;
        app.Scenes.Load(new Menu());
        return false;
    }

    /// <summary>Asks for heroes until one is his, then locks him; where the teams choose in turns, when it is his. At first all want the same one.</summary>
    async Task Pick()
    {
        var lobby = Lobby;
        int mine = -1;
        bool isSure = false;
        lobby.ChoseHeroEvent = (hero, isLock) =>
        {
            (mine, isSure) = (hero, isLock);
            lobby.Records!.Choose(hero, isLock);
            if (isLock) Me?.SetProperties(new() { { InPlayer.IsLocked, true } });
        };
        await Until(() => lobby.Records != null, "a seat");
        if (MenuManager.Room?.Properties.Get(InRoom.HeroOf(UserManager.Instance.ObjectId)) is >= 0 and var had) lobby.ChoseHeroEvent(had, true);
        for (int hero = session!.Verified.Config.Seed; !isSure && Status <= GamePlayStatus.Lobby; hero = mine >= 0 ? mine : chance.Next(GameData.Heroes.Length))
        {
            hero %= GameData.Heroes.Length;
            if (session.Verified.Global.isBanPick && lobby.Records!.Of(Slot) is not { IsBanPick: true }) await Task.Delay(100);
            else if (GameData.Heroes[hero].IsDrawn && Wardrobe.Has(GameData.Heroes[hero]) && Heroes?.Contains(hero) != false)
            {
                bool isLock = mine == hero;
                Me?.SetProperties(new()
                    { { InPlayer.WantedHero, hero }, { InPlayer.IsSure, isLock }, { InPlayer.Hero, -1 }, { InPlayer.Message, "ChoseHero" } });
                for (int i = 0; i < 10 && !(isLock ? isSure : mine == hero); i++) await Task.Delay(100);
            }
        }
        // He is his once the match has heard of it, and that may have begun meanwhile.
        await Until(() => !isSure || Own is { Lock: true } || Status > GamePlayStatus.Lobby, "his hero");
        isSure &= Own is { Lock: true } own && own.HeroIndex == mine;
        if (isSure && !session.Verified.Config.IsClone) Say($"{ChoiceMark}{GameData.Heroes[mine].HeroName}");
        if (mine >= 0 && !isSure) Say("couldn't lock his hero");
    }

    /// <summary>Null: the server is away for a moment.</summary>
    static RoomPlayer? Me => MenuManager.Room?.Players.First(p => p.IsLocal);

    void NoteTurns(Frame frame)
    {
        if (!frame.Global.isBanPick || frame.Global.Status != GamePlayStatus.Lobby || turns.ContainsKey((int)frame.Global.BanPickStep)) return;
        turns[(int)frame.Global.BanPickStep] = string.Concat(People.Where(p => p.IsBanPick).Select(p => p.TeamID));
    }

    /// <summary>Nobody may meet himself: not in his team, and on the ladder nowhere.</summary>
    void TellHeroes()
    {
        bool isLadder = session!.Verified.Global.isBanPick;
        if (isLadder) Say("turns of teams: " + string.Join(' ', turns.Values));
        if (session.Verified.Config.IsClone && People.GroupBy(p => p.TeamID).Any(team => team.DistinctBy(p => p.HeroIndex).Count() > 1))
            throw new InvalidOperationException("the clones differ");
        if (!session.Verified.Config.IsClone
            && People.GroupBy(p => (isLadder ? 0 : p.TeamID, p.HeroIndex)).FirstOrDefault(same => same.Count() > 1) is { } twice)
            throw new InvalidOperationException($"{GameData.Heroes[twice.Key.HeroIndex].HeroName} is there twice");
        if (IsWatching) return;
        Say($"{PlayMark}{GameData.Heroes[Own!.HeroIndex].HeroName} in team {Own.TeamID}");
    }
}
