using Velmora.Client.Lobby;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// What the end of a match means for its player. The server books it; what that will be is shown at once. Who only watches gets
/// nothing. It needs no window.
/// </summary>
/// <param name="match">its id at the server; none: it was played on this machine alone</param>
public sealed class MatchEnd(MatchScores scores, bool isWatching, Preferences preferences, string match = "")
{
    public MatchScores Scores => scores;
    public bool IsWatching => isWatching;
    public DateTime Begun { get; } = DateTimeUtil.GetLocalTime().AddSeconds(-scores.Seconds);

    /// <summary>What the player is shown: first what this device expects, then what the server has booked.</summary>
    public MatchGains Gains { get; private set; } = new();

    /// <summary>Nobody could judge it, as after an update: it has changed nothing.</summary>
    public bool CountsForNobody { get; private set; }

    /// <summary>It has brought something else than was shown.</summary>
    public event Action? Corrected;

    /// <summary>What the server has booked; null: nobody can say.</summary>
    public Task<MatchGains?> Booked { get; private set; } = Task.FromResult<MatchGains?>(null);

    /// <summary>How he can get back to the friends with whom he came; null: he came alone.</summary>
    public WayBack? Way { get; private set; }

    static TapDataStorage Store => TapDataStorage.Instance;

    MatchModeType Mode => scores.Mode;
    MatchMode Rules => MatchMode.Of(Mode);

    public void Settle()
    {
        if (isWatching || scores.Own == null) return;
        if (Rules.Gains.HasFlag(Sim.Gains.Lesson)) CompleteLesson();
        else if (match != "")
        {
            Gains = Store.Foresee(Result);
            Booked = Correct(Store.EndMatch(match));
        }
        if (Rules.HasTeamRoom) _ = Cloud.Alone(FindWay);
    }

    async Task<MatchGains?> Correct(Task<Done<MatchGains>?> told)
    {
        if (await told is not var (booked, _)) return null;
        bool wasRight = booked == Gains;
        (Gains, CountsForNobody) = (booked, booked == new MatchGains());
        if (!wasRight) Corrected?.Invoke();
        return booked;
    }

    /// <summary>Says what somebody has done. The server hears it as soon as it knows how the match has ended.</summary>
    public void Accuse(string player, int[] reasons, string words)
    {
        if (match != "") Outbox.Instance.Post(new Accuse(match, player, reasons, words), "举报没有送达");
    }

    /// <summary>As this device has seen it.</summary>
    MatchResult Result =>
        new(match, Mode, scores.GameTime, scores.WinTeam, scores.Kills,
            [.. scores.Heroes.Select(static hero => hero with { Role = GameData.HeroOf(hero.Info)?.Role ?? 0 })],
        [.. scores.Heroes.Where(static hero => hero.UserId != LobbySystem.BotUserId)
            .Select(static hero => new Seat(hero.UserId, WasReady: true, SawEnd: true, CameWithFriends: false, Curses: 0, hero.Raise.FloorToInt))])
            { Towers = scores.Towers };

    /// <summary>The lobby knows with whom he came; where it doesn't, the record of his search may.</summary>
    async Task FindWay()
    {
        Way = MenuManager.Instance?.WayFromHere([], searchesAgain: false);
        if (Way != null || await Store.GetMatchingForm() is not { } search) return;
        if (search.teamingRoomName is { Length: > 0 } room)
            Way = new(Mode, room, search.matchAllPlayerInfo.Split('&', StringSplitOptions.RemoveEmptyEntries), [], SearchesAgain: false);
    }

    void CompleteLesson()
    {
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        preferences.SetInt(LoginManager.GuidanceDone, 1);
        preferences.SetText(LoginManager.Taught, UserManager.Instance.ObjectId);
        if (UserManager.Instance.Account.isCompletedNoviceGuidance) return;              // its present comes once
        Gains = new(Prizes.Lesson.Coin, Prizes.Lesson.Xp);
        _ = Store.Do(new FinishLesson());
    }
}
