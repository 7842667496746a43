using System.Diagnostics;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

// The way from the menu into a match: friends, a search or a room of their own, the confirmation, and the choice of a
// hero.
sealed partial class PlayerWithoutWindow
{
    /// <summary>For each step of hero selection, the teams of the players who choose in this step, as digits.</summary>
    readonly SortedDictionary<int, string> choosingTeams = [];

    /// <summary>
    /// Whether the friends have searched for a match before. If so, the leader doesn't wait for friends who are still
    /// in that match.
    /// </summary>
    bool hasSearched;

    GamePlayStatus Status => session!.Verified.Global.Status;
    int Slot => session!.LocalSlots[0];
    bool IsWatching => session!.LocalSlots.Count == 0;
    RuntimePlayer? OwnRecord => session!.Verified.GetPlayerData(Slot);

    IEnumerable<RuntimePlayer> Players => Enumerable.Range(0, session!.Verified.PlayerCount)
        .Select(session.Verified.GetPlayerData).OfType<RuntimePlayer>();

    /// <summary>
    /// Goes from wherever the player is into a match. If something fails on the way, the player tries again. A player
    /// who leads friends starts the search as soon as all friends are in the room.
    /// </summary>
    async Task FindMatch()
    {
        if (State is LobbyState.Home) await EnterLobby();
        await WaitUntil(() =>
        {
            if (State is LobbyState.Home { Why: var reason })
                throw new TimeoutException("returned to the menu: " + (reason == "" ? "no reason given" : reason));
            if (State is LobbyState.CustomRoom && MenuManager.Room is { } customRoom) StartCustomMatch(customRoom);
            if (State is not LobbyState.Team || MenuManager.Room is not { } room) return session != null;
            if (TeamSize > 1 && !IsFollower && !hasInvited)
            {
                hasInvited = true;
                _ = InviteFriends(room);
            }
            if (Lobby.Team.CanStart && (hasSearched || room.PlayerCount >= TeamSize)) Search(room);
            return false;
        }, "a match");
    }

    async Task InviteFriends(Online.Room room)
    {
        for (int friendNumber = 1; friendNumber < TeamSize; friendNumber++)
            if (await GetNextFriendId() is { } friend) await Invite(friend);
        Print(RoomMark + room.Name);

        static async Task Invite(string friend)
        {
            // The second request makes sure that the server has received the invitation, even if the connection breaks
            // right now.
            while (MenuManager.Room?.SetProperties(new() { { RoomProperties.InvitedPlayers, [friend] } }) != true
                || await Cloud.TryRequest(static () => Cloud.Connection.Request(new AskRegions())!) == null)
                await Task.Delay(1000);
        }
    }

    static LobbyState State => GameLobby.Instance.State;

    /// <summary>Starts the search, at most every three seconds.</summary>
    void Search(Online.Room room)
    {
        if (app.Time < nextSearch) return;
        nextSearch = app.Time + 3;
        hasSearched = true;
        Print($"searches with {room.PlayerCount} players in the room");
        Lobby.Team.OnStartMatching();
    }

    double nextSearch;
    bool hasInvited;

    async Task EnterLobby()
    {
        var matchMode = MatchMode.Of(mode);
        requestTime = Stopwatch.GetTimestamp();
        if (matchMode.HasTeamRoom && IsFollower) await EnterFriendsRoom((await GetInvitation())!);
        else if (matchMode.Opponents == Opponents.RoomMembers) await OpenRoom();
        else Lobby.PlayGame((int)mode);
        await WaitUntil(static () => State is not LobbyState.Home, "the lobby");
    }

    /// <summary>
    /// Enters the room of a friend, who may have invited the player faster than the room has noticed.
    /// </summary>
    async Task EnterFriendsRoom(string room)
    {
        const int MaxAttempts = 5;
        for (int attempt = 0; attempt < MaxAttempts && State is LobbyState.Home; attempt++)
        {
            await Lobby.JoinFriend(room, mode);
            await WaitUntil(static () => MenuManager.Room != null || State is LobbyState.Home, "the friend's room");
        }
    }

    /// <summary>The first player opens a room. The others find it in the list, or by its access code.</summary>
    async Task OpenRoom()
    {
        Lobby.PlayGame((int)mode);
        if (mode == MatchModeType.CreateRoom)
        {
            await WaitUntil(() => Lobby.IsInLobby && (!IsFollower || Lobby.OpenRooms.Count > 0), "the list of rooms");
            if (!IsFollower) Lobby.CreateRoom(AccessCode);
            else if (AccessCode == "0") Lobby.JoinRoom(Lobby.OpenRooms.First().Name);
            else Lobby.JoinByKey(AccessCode, "there is no room with this access code");
        }
        await WaitUntil(() => MenuManager.Room != null, "the room");
        Lobby.IncompleteStartRequested += static startMatch => startMatch();
    }

    /// <summary>
    /// Starts the match as soon as all players are in the room and have their sides. The current leader does it,
    /// because the player who opened the room may have lost the connection.
    /// </summary>
    void StartCustomMatch(Online.Room room)
    {
        bool areAllReady = room.PlayerCount >= TeamSize
            && room.Players.All(static player => !player.IsInactive && player.Properties.Has(PlayerProperties.Side)
                && player.Properties.Get(PlayerProperties.Entrance) == TeamSelectEntrance.SetTeam);
        if (!MenuManager.IsMaster || !areAllReady || app.Time < nextSearch) return;
        nextSearch = app.Time + 3;
        if (TeamSize > 1 && Lobby.CountTeam(1) == 0) Lobby.SwitchTeam();
        else if (IsClone && !room.Properties.Get(RoomProperties.AreClones)) Lobby.ChangeCloneState();
        else
        {
            Print($"begins with {Lobby.CountTeam(0)} : {Lobby.CountTeam(1)}, "
                + $"{Lobby.CountTeam(MenuManager.ObserverTeamId)} spectators");
            Lobby.StartGame();
        }
    }

    /// <returns>false if a player didn't confirm, so that the match is called off</returns>
    async Task<bool> Confirm()
    {
        if (IsWatching || Status != GamePlayStatus.ConfirmStartGame) return true;
        var check = new ReadyCheck(Lobby, session!);
        while (Status == GamePlayStatus.ConfirmStartGame && !check.IsOver)
        {
            if (session!.DisconnectReason is { } reason) throw new TimeoutException(reason);
            check.Update();
            if (!IsLate) check.Confirm();
            await Task.Delay(1000 / FramesPerSecond);
        }
        if (!check.IsOver) return true;
        IsLate = false;
        Print(!check.HasCausedCancellation ? "isn't suspended, because others didn't confirm"
            : $"is suspended for {UserManager.Instance.SuspensionTime:0} s");
        RunningMatches.Shutdown(session!);
        session = null;
        app.Scenes.Load(new Menu());
        return false;
    }

    /// <summary>
    /// Tries heroes until the match gives the player one, and then locks that hero. If the teams choose in turns, the
    /// player waits for their turn. At first, all players try the same hero.
    /// </summary>
    async Task ChooseHero()
    {
        await WaitUntil(static () => Lobby.Records != null, "a seat");
        bool CanChoose(int hero) => GameData.Heroes[hero].CanBeRandom && HeroCollection.Owns(GameData.Heroes[hero])
            && Heroes?.Contains(hero) != false;
        int hero = session!.Verified.Config.Seed;
        while (Status <= GamePlayStatus.Lobby && OwnRecord is not { Lock: true })
        {
            int currentHero = OwnRecord?.HeroIndex ?? -1;
            int nextHero = currentHero >= 0 ? currentHero : hero % GameData.Heroes.Length;
            if (session.Verified.Global.isBanPick && OwnRecord is not { IsBanPick: true }) await Task.Delay(100);
            else if (CanChoose(nextHero))
            {
                Lobby.Records!.Choose(nextHero, isLock: currentHero >= 0);
                await WaitUntil(() => !session.IsSendingRecord || Status > GamePlayStatus.Lobby,
                    "a response from the match");
            }
            hero = random.Next(GameData.Heroes.Length);
        }
        if (OwnRecord is not { Lock: true, HeroIndex: >= 0 and var chosenHero }) Print("couldn't lock a hero");
        else if (!session.Verified.Config.IsClone) Print($"{ChoiceMark}{GameData.Heroes[chosenHero].HeroName}");
    }

    void RecordTurns(Frame frame)
    {
        int step = (int)frame.Global.BanPickStep;
        if (!frame.Global.isBanPick || frame.Global.Status != GamePlayStatus.Lobby || choosingTeams.ContainsKey(step))
            return;
        choosingTeams[step] = string.Concat(Players.Where(p => p.IsBanPick).Select(p => p.TeamID));
    }

    /// <summary>Checks that no hero was chosen twice in a team or, on the ladder, in the whole match.</summary>
    void PrintHeroes()
    {
        bool isLadder = session!.Verified.Global.isBanPick;
        if (isLadder) Print("order of teams: " + string.Join(' ', choosingTeams.Values));
        bool isClone = session.Verified.Config.IsClone;
        if (isClone && Players.GroupBy(p => p.TeamID).Any(team => team.DistinctBy(p => p.HeroIndex).Count() > 1))
            throw new InvalidOperationException("the players of a team have different heroes");
        var choices = Players.GroupBy(p => (isLadder ? 0 : p.TeamID, p.HeroIndex));
        if (!isClone && choices.FirstOrDefault(group => group.Count() > 1) is { } duplicate)
            throw new InvalidOperationException(
                $"{GameData.Heroes[duplicate.Key.HeroIndex].HeroName} was chosen twice");
        if (IsWatching) return;
        Print($"{PlayMark}{GameData.Heroes[OwnRecord!.HeroIndex].HeroName} in team {OwnRecord.TeamID}");
    }
}
