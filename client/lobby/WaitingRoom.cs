using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>From picture to picture while a match is looked for: is it time to begin, to open the room, to let bots in?</summary>
public partial class MenuManager
{
    const int FewInLobby = 150, Full = 6;
    const float TesterTime = 10;

    public float matchTime = 1;
    int maxMatchingTime = 100, expectMatchingTime, quickStartCount, quickMatchMode = -1;

    float gameStartTimeout = LadderGrace;
    int shownSecond = -1;

    /// <summary>Seconds in which a new master hears what the last one has still said, and after which nobody waits for who hasn't said who he is.</summary>
    const float Calm = 1, Introduced = 3;
    float calm, silence, due = float.MaxValue;

    void Wait(float time)
    {
        if (!isMatching)
        {
            if (MatchMode.Of(modeType).Seats == 1) StartGame();
            return;
        }
        matchTime += time;
        int players = GetPlayerCount();
        if (Room != null && Player.isForceStartMatch && IsMaster && matchTime > TesterTime) StartGame();
        if ((int)matchTime != shownSecond)
        {
            shownSecond = (int)matchTime;
            PopUp.UpdateContent(modeType == MatchModeType.AIMatching ? BotSearchText(shownSecond) : SearchText(shownSecond, players), matchTime);
        }
        silence = Room == null || CheckPlayerPropertiesReady() ? 0 : silence + time;
        calm -= time;
        if (Room != null && IsTeamMode(modeType))
        {
            if (calm <= 0) WaitForOthers(players);
        }
        else if (modeType == MatchModeType.AIMatching && matchTime > maxMatchingTime) StartGame();
        else if (modeType == MatchModeType.LadderMatching && players >= Full)
        {
            if (gameStartTimeout > 0) gameStartTimeout -= time;
            if (CheckPlayerPropertiesReady() || gameStartTimeout < 0) StartGame();
        }
    }

    void WaitForOthers(int players)
    {
        if (!Player.isCompletedNoviceGuidance || Room!.PlayerCount == 1 && Player.totalField <= 2)
        {
            StartGame();
            return;
        }
        var has = Room!.Properties;
        int level = has.Get(InRoom.Level, 1), open = has.Get(InRoom.Openness);
        bool isOver = matchTime > maxMatchingTime, areKnown = silence is 0 or > Introduced;
        if (players >= Full && areKnown) StartGame();
        else if (level <= 2)
        {
            if (players == 5 && isOver) OpenRoom(1);
            else if (isOver && open != 1 && (level == 1 || players == 4) && areKnown) StartGame();
            else if (players == 3 && open == 0) OpenRoom(2);
        }
        if (matchTime <= quickStartCount || !isMatching) return;
        quickStartCount++;
        QuickStartGame();
    }

    void OpenRoom(int how)
    {
        if (IsMaster && Room!.Properties.Get(InRoom.Openness) != how) Room.SetProperties(new() { { InRoom.Openness, how } });
    }

    /// <summary>Whoever comes here lets players of other levels in, too.</summary>
    bool OpensToAll(Properties room) => room.Has(InRoom.Level) && room.Get(InRoom.Openness, 1) != 1
        && (matchLevel >= 3 && room.Get(InRoom.Level) <= 2 || Team.IsTeamMatchingAndHomeowner);

    /// <summary>A search has begun, in a team or alone.</summary>
    public void Matching()
    {
        isMatching = true;
        if (matchTime != 0) return;
        maxMatchingTime = matchLevel switch { 2 => chance.Next(26, 30), 1 => chance.Next(5, 8), _ => maxMatchingTime };
    }

    /// <summary>All members begin when the room says so; only its master can make it say that.</summary>
    public void StartGame(bool playSound = false)
    {
        if (playSound) GUISoundManager.Instance?.PlayCommonButtonClick();
        if (!IsMaster) Lead();
        if (!IsMaster || Room!.Properties.Get(InRoom.HasBegun)) return;
        if (modeType == MatchModeType.CreateRoom && (CountTeam(0) != TeamSize || CountTeam(1) != TeamSize))
        {
            Unbalanced?.Invoke(Begin);
            return;
        }
        var local = Client!.LocalPlayer;
        if (MatchMode.Of(modeType).Seats == 1)
        {
            Memory.Team = 0;
            local.SetProperties(new() { { InPlayer.Side, 0 }, { InPlayer.Message, None } });
        }
        if (MatchMode.Of(modeType).Foes == Foes.Strangers) MatchingAssignTeams();
        if (modeType == MatchModeType.AIMatching)
            foreach (var player in Room.Players) player.SetProperties(new() { { InPlayer.Side, 0 }, { InPlayer.Message, "SetLocalTeamId" } });
        Begin();
    }

    /// <summary>It is time to begin, and the master doesn't: then another has to.</summary>
    void Lead()
    {
        if (!isMatching || !IsTeamMode(modeType) || Room == null) return;
        due = Math.Min(due, matchTime + Introduced);
        if (matchTime < due) return;
        due = float.MaxValue;
        Client!.Lead();
    }

    /// <summary>A custom room isn't full: its master is asked whether to begin all the same, which the given call does.</summary>
    public event Action<Action>? Unbalanced;

    void Begin()
    {
        if (!IsMaster) return;
        isMatching = false;
        Room!.SetProperties(new() { { InRoom.HasBegun, true } });
        Room.Properties.Add(InRoom.HasBegun, true);                 // until the echo comes, nothing is started twice
        if (MatchMode.Of(modeType).Foes != Foes.Guests) Room.Show(false);
    }

    /// <summary>Few players are about: bots take the empty seats after a while.</summary>
    public void QuickStartGame()
    {
        if (lobbyPlayerCount > FewInLobby) return;
        int players = GetPlayerCount(), played = Player.totalField, level = Player.qualifyingLevel;
        bool isTrio = Room!.Players.LastOrDefault(LeadsTeam)?.Properties.Get(InPlayer.Friends).Length == 2;
        var quick = new QuickStart(Player.quickMatchConfig, chance);
        if (quickMatchMode == -1) quickMatchMode = quick.Mode(played, level, lobbyPlayerCount, Player.quickMatchNumber);
        if (quickMatchMode is < 0 or > 2) return;
        int wait = quick.Time(quickMatchMode, played, level, players, isTrio);
        if (players == 4 ? modeType == MatchModeType.Matching && isTrio || matchTime <= wait : matchTime < wait) return;
        if (!IsMaster)
        {
            Lead();
            return;
        }
        (Player.quickMatchMode, Player.quickMatchNumber) = (quickMatchMode, Player.quickMatchMode == quickMatchMode ? Player.quickMatchNumber + 1 : 0);
        StartGame();
    }

    /// <summary>Those in the room, and friends who are still on their way.</summary>
    public int GetPlayerCount()
    {
        if (Room is not { } room) return 1;
        int coming = 0;
        foreach (var player in room.Players)
            if (LeadsTeam(player))
                coming += player.Properties.Get(InPlayer.Friends).Count(id => room.Player(id) == null);
        return room.PlayerCount + coming;
    }

    public int GetTeamsCount() => Room?.Players.Count(LeadsTeam) ?? 0;

    static bool LeadsTeam(RoomPlayer player) => player.Properties.Get(InPlayer.Friends).Length > 0;

    public bool CheckPlayerPropertiesReady() => Room is { } room && room.Players.All(p => p.Properties.Has(InPlayer.IsKnown));

    internal string SearchText(int second, int players)
    {
        string dots = (second % 3) switch { 0 => ".      ", 1 => "..     ", _ => "...    " }, clock = $"{second / 60:D2}:{second % 60:D2}";
        bool hasCount = lobbyPlayerCount > FewInLobby || modeType == MatchModeType.LadderMatching;
        return Localization("匹配中") + dots + $"\n<size=30>{clock}" + (hasCount ? $"  {players}/{Full}" : "") + "</size>";
    }

    string BotSearchText(int second) => $"<size=27>{Localization("预计匹配时间")}  00:{expectMatchingTime:D2}</size>\n{second / 60:D2}:{second % 60:D2}";
}
