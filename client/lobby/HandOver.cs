using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>Out of a room that has started into its match, and the rows that will tell of it.</summary>
public partial class MenuManager
{
    const int MostRecent = 10, MostKnocks = 4;
    internal const float CatchUpTime = 5;

    static readonly Own<Action<App, Session>> openMatch = new(static () => static (app, session) => app.Scenes.Add(new GameScene(session)));

    /// <summary>Shows a match that has begun, over the menu. Players without a window do it their own way.</summary>
    public static Action<App, Session> OpenMatch { get => openMatch.Value; set => openMatch.Value = value; }

    /// <summary>What the running match knows of this player; null before there is one.</summary>
    public PlayerRecords? Records { get; private set; }

    /// <summary>He was in this match before: at first it hurries through all that he has seen.</summary>
    public bool ComesBack { get; private set; }

    /// <param name="isRejoin">the match runs already: its rows are there</param>
    /// <param name="wasIn">so does the player's seat, unless all is over</param>
    void StartMatchSimulation(bool isRejoin, bool wasIn = false)
    {
        if (gameHasStarted || Room is not { } room) return;
        (gameHasStarted, ComesBack) = (true, wasIn);
        Publisher.ShowFloatingWindow(false);
        room.SetProperties(new() { { InRoom.Begun, DateTimeUtil.GetTimestamp() } });
        // Who goes his own way without the first lesson doesn't wait for the teacher at home, either.
        if (IsTeamMode(modeType) || !Player.isCompletedNoviceGuidanceGame) Player.isCompletedNoviceGuidance = true;
        TellSearch("开始游戏", room.MaxPlayers, matchTime);
        if (room.Properties.Get(InRoom.SideOf(Player.ObjectId)) is >= 0 and var side) Memory.Team = side;
        else if (IsTeamMode(modeType)) AdjustMatchingAssignTeams();
        if (room.MaxPlayers > 1) Memory.Room = room.Name;          // a match of this machine alone ends with it
        PopUp.Close(Localization("游戏加载中"));
        _ = Cloud.Alone(() => EnterMatch(room, isRejoin, wasIn));
    }

    async Task EnterMatch(Online.Room room, bool isRejoin, bool wasIn)
    {
        try
        {
            var session = MatchMode.Of(modeType).Seats == 1 ? LocalMatch.Practise(modeType, Player.totalField, App.Texts.Language)
                : await Knock(() => ServerMatch.Open(Client!.Guest!, room.Name, App.Texts.Language, Memory.IsWatching));
            if (IsDestroyed)
            {
                session.Dispose();
                return;
            }
            if (session.LocalSlots.Count == 0) Memory.Team = ObserverTeamId;          // both sides were full
            Records = new(this, session, App.Preferences);
            // Whoever comes back has said it before: the match knows him as soon as it has caught up.
            if (!Memory.IsWatching) App.Calls.After(Node, isRejoin ? CatchUpTime : 0, Records.SendFirst);
            OpenMatch(App, session);
            OnMatchSceneLoaded();
            _ = Cloud.Alone(AddRecentlyPlayerInfos);
        }
        catch (Exception refusal) when (refusal is CloudException or InvalidDataException)
        {
            Log.Error("The match can't be entered: " + refusal.Message);
            if (IsDestroyed) return;
            gameHasStarted = false;
            GiveUp();
            Drop();
            Toast(wasIn && refusal is CloudException { Code: Refused.NotFound } ? "你回来时，这场对局已经结束了" : "匹配失败");
            return;
        }
        TapFriendsAPI.Instance.RemoveFriendStatusChangedDelegate();
    }

    /// <summary>The others are inside already, so one lost answer keeps nobody out.</summary>
    async Task<Session> Knock(Func<Task<Session>> open)
    {
        for (int left = MostKnocks; ; left--)
            try { return await open(); }
            catch (CloudException refusal) when (refusal.Code == Refused.NoAnswer && left > 1 && !IsDestroyed) { Cloud.Log(refusal); }
    }

    /// <summary>The match lies over the menu from now on.</summary>
    void OnMatchSceneLoaded()
    {
        PopUp.Hide();
        foreach (var kid in Scene.Root.Kids) kid.Visible = false;
        Changed?.Invoke();
    }

    /// <summary>Whom the player has met.</summary>
    async Task AddRecentlyPlayerInfos()
    {
        foreach (var met in Room?.Players.Where(p => !p.IsLocal && p.UserId.Length > 0).ToArray() ?? [])
        {
            if (await TapFriendsAPI.Instance.SearchUserById(met.UserId) is not { } player) continue;
            if (Player.friendInfos.Concat(Player.recentlyInfos).Any(known => known.User.Id == player.User.Id)) continue;
            if (Player.recentlyInfos.Count == MostRecent) Player.recentlyInfos.RemoveAt(0);
            Player.recentlyInfos.Add(player);
        }
    }
}
