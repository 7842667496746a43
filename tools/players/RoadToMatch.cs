using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Online;
using Velmora.Rules;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>From the menu into play: friends, a search or a room of their own, "I am there", and a hero.</summary>
sealed partial class PlayerWithoutWindow
{
    /// <summary>Who chose when, where the teams take turns: a digit for each player's team.</summary>
    readonly SortedDictionary<int, string> turns = [];

    /// <summary>How many of his team go back to their room because a match was called off.</summary>
    int comeBack;

    GamePlayStatus Status => session!.Verified.Global.Status;
    int Slot => session!.LocalSlots[0];
    bool IsWatching => session!.LocalSlots.Count == 0;
    RuntimePlayer? Own => session!.Verified.GetPlayerData(Slot);

    IEnumerable<RuntimePlayer> People => Enumerable.Range(0, session!.Verified.PlayerCount).Select(session.Verified.GetPlayerData).OfType<RuntimePlayer>();

    async Task FindMatch()
    {
        if (Lobby.connectType == ConnectType.ReturnTeamRoom)
        {
            await SearchAgain();
            return;
        }
        if (Follows && MatchMode.Of(mode).HasTeamRoom)
        {
            Lobby.Follow((await Invitation())!, mode);
            return;
        }
        if (MatchMode.Of(mode).Foes == Foes.Guests)
        {
            await OpenRoom();
            return;
        }
        switch (mode)
        {
            case MatchModeType.Matching: Lobby.PlayGame((int)mode); break;
            case MatchModeType.Qualifying: Lobby.PlayQualifying(); break;
            case MatchModeType.AIMatching: Lobby.AIMatchPlay(); return;
            case MatchModeType.LadderMatching: Lobby.LadderMatching(); return;
            case MatchModeType.NoviceGuidance: Lobby.NoviceGuidance(); return;
            default: Lobby.PlayGame((int)mode); return;
        }
        await Until(() => IsInTeamRoom, "the team room");
        if (Team > 1) Say(RoomMark + MenuManager.Room!.Name);
        await Until(() => MenuManager.Room?.PlayerCount == Team, "the friends");
        Search();
    }

    static bool IsInTeamRoom => MenuManager.Room != null && Lobby.Page == MenuPage.TeamRoom;

    static void Search()
    {
        Say($"searches with {MenuManager.Room!.PlayerCount}");
        Lobby.Team.OnStartMatching();
    }

    /// <summary>The menu leads back to the friends. Who is there first leads them on, unless the search begins by itself.</summary>
    async Task SearchAgain()
    {
        await Until(() => IsInTeamRoom, "the way back");
        await Task.Delay(500);          // he may have something to tell the room himself
        int sentOut = MenuManager.Room?.Properties.Get(InRoom.SentOut).Length ?? 0;          // the search may have begun
        Say("is back in the team room" + (sentOut == 0 ? "" : $", without {sentOut}"));
        await Until(() => session != null || Lobby.isMatching || !Lobby.isRematch && (!MenuManager.IsMaster || (Lobby.Team.CanStart && MenuManager.Room!.PlayerCount >= comeBack)), "the friends");
        if (!Lobby.isMatching && session == null && MenuManager.IsMaster) Search();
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
        if (!MenuManager.IsMaster) return;
        await Until(() => MenuManager.Room!.PlayerCount == Team && MenuManager.Room.Players.All(p => p.Properties.Has(InPlayer.Side) && p.Properties.Get(InPlayer.Entrance) == TeamSelectEntrance.SetTeam), "the others");
        await Task.Delay(1000);
        Say($"begins with {Lobby.CountTeam(0)} : {Lobby.CountTeam(1)}, {Lobby.CountTeam(MenuManager.ObserverTeamId)} watch");
        if (IsClone) Lobby.ChangeCloneState();
        Lobby.Unbalanced += static begin => begin();
        Lobby.StartGame();
    }

    /// <returns>false: somebody wasn't there, and the match is called off</returns>
    async Task<bool> Confirm()
    {
        if (IsWatching || Status != GamePlayStatus.ConfirmStartGame) return true;
        var check = new ReadyCheck(Lobby, session!);
        while (Status == GamePlayStatus.ConfirmStartGame && !check.IsOver)
        {
            check.Update();
            if (!IsLate) check.Confirm();
            await Task.Delay(1000 / Pictures);
        }
        if (!check.IsOver) return true;
        IsLate = false;
        comeBack = MenuManager.Back is { } way ? way.LineUp.Length - way.Late.Length : 0;
        Say(check.HasConfirmed ? "isn't to blame" : $"may not search for {UserManager.Instance.SuspensionTime:0} s");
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
            else if (LobbySystem.IsDrawn(hero) && Wardrobe.Has(GameData.Heroes[hero]) && Heroes?.Contains(hero) != false)
            {
                bool isLock = mine == hero;
                Me?.SetProperties(new() { { InPlayer.WantedHero, hero }, { InPlayer.IsSure, isLock }, { InPlayer.Hero, -1 }, { InPlayer.Message, "ChoseHero" } });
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
        if (session.Verified.Config.IsClone && People.GroupBy(p => p.TeamID).Any(team => team.DistinctBy(p => p.HeroIndex).Count() > 1)) throw new InvalidOperationException("the clones differ");
        if (!session.Verified.Config.IsClone && People.GroupBy(p => (isLadder ? 0 : p.TeamID, p.HeroIndex)).FirstOrDefault(same => same.Count() > 1) is { } twice)
            throw new InvalidOperationException($"{GameData.Heroes[twice.Key.HeroIndex].HeroName} is there twice");
        if (IsWatching) return;
        Say($"{PlayMark}{GameData.Heroes[Own!.HeroIndex].HeroName} in team {Own.TeamID}");
    }
}
