using Velmora.Client.Lobby;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>
/// What the end of a match means for its player. All that it brings and costs him is written down here, once, and nothing
/// waits for the server's answers. Who only watches gets nothing, and writes nothing. It needs no window.
/// </summary>
public sealed partial class MatchEnd(MatchScores scores, bool isWatching, Preferences preferences)
{
    const int KeysFrom = 180, RepeatsFrom = 4, RookieMatches = 10;
    const string LastWin = "last-winDate";

    public MatchScores Scores => scores;
    public bool IsWatching => isWatching;
    public DateTime Begun { get; } = DateTime.Now.AddSeconds(-scores.Seconds);

    // What the player is shown; null: this match doesn't give it.
    public int? Coin { get; private set; }
    public int? Xp { get; private set; }
    public int? Keys { get; private set; }
    public int? Cash { get; private set; }
    public int? LadderScore { get; private set; }

    /// <summary>How he can get back to the friends with whom he came; null: he came alone.</summary>
    public WayBack? Way { get; private set; }

    /// <summary>What the system saw of everybody: a report of a player is judged by it.</summary>
    public List<ReduceCreditScoreInfo> Conduct { get; private set; } = [];

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    MatchModeType Mode => scores.Mode;
    Fp Idle => scores.Own!.Did.HangUpTime;

    bool Gives(Gains gains) => MatchMode.Of(Mode).Gains.HasFlag(gains);

    /// <summary>Long enough, and he was there.</summary>
    public bool IsCounted => Prizes.IsCounted(scores.GameTime, Idle);

    public void Settle()
    {
        _ = TapFriendsAPI.Instance.SetRichPresence("status", "结算中");
        if (isWatching || scores.Own == null) return;
        _ = Cloud.Alone(() => MatchRecord.Complete(scores));
        if (Gives(Gains.Match) && scores.Heroes.Length == 2 * scores.TeamSize)
        {
            Give(Prizes.OfMatch(scores.Seconds, scores.IsWin, Idle, scores.GetLocalScore()));
            if (Gives(Gains.Open)) TellTasks();
            UpdateMatchData();
        }
        if (MatchMode.Of(Mode).HasTeamRoom) _ = Cloud.Alone(FindWay);
        if (Gives(Gains.Stakes)) SettleLadder();
        if (Gives(Gains.Tickets)) GiveCash(0, IsCounted ? Prizes.RankedCash(Player.qualifyingLevel, scores.IsWin) : 0);
        if (Gives(Gains.Lesson)) CompleteLesson();
        if (Gives(Gains.Open) && scores.GameTime >= KeysFrom) GiveKeys();
        _ = Cloud.Alone(Judge);
    }

    /// <summary>Daily tasks and the season pass hear here what was done: kills and assists of every match, the rest when it <see cref="IsCounted"/>.</summary>
    partial void TellTasks();

    /// <summary>And here that he came with friends.</summary>
    partial void TellTeam();

    void Give((int Coin, int? Xp) prize)
    {
        (Coin, Xp) = prize;
        if (prize.Xp is { } xp) PlayerLevel.AddXP(xp);
        _ = Store.Earn(Balance.Coin, prize.Coin);
    }

    /// <summary>By these numbers players of like experience meet.</summary>
    void UpdateMatchData()
    {
        var data = Player.matchData;
        if (!data.TryGetValue("totalField", out int played)) return;
        data["totalField"] = Player.totalField = ++played;
        MatchLevel.Count(data, scores.IsWin, countsRow: played >= RepeatsFrom);
        Player.isRookie = played < RookieMatches;
        _ = Store.SetBattleData(played, data);
    }

    /// <summary>The record of his search may come late; it knows better than what the device remembers.</summary>
    async Task FindWay()
    {
        Way = MenuManager.Instance?.WayFromHere([], searchesAgain: false);
        if (await Store.GetMatchingForm() is not { } form) return;
        if (form.Text("teamingRoomName") is { Length: > 0 } room)
            Way = new(Mode, room, form.Text("matchAllPlayerInfo").Split('&', StringSplitOptions.RemoveEmptyEntries), [], SearchesAgain: false);
        if (form.Flag("isTeamMatching")) TellTeam();
    }

    void SettleLadder()
    {
        if (scores.CountsForLadder)
        {
            LadderScore = scores.IsScoreImpunity() ? 0
                : TapLeaderboard.Instance.UpdateLeaderboardStatistics(scores.GetLocalScore(), scores.GetLocalScoreRanking() == 1, scores.IsWin, isTeamMatching: false);
            Player.LadderScore += LadderScore.Value;
        }
        GiveCash(scores.GetLocalInvestmentCash(), scores.GetLocalCashIncome());
    }

    /// <summary>Raises were paid when they were made, so stake and income come back together.</summary>
    void GiveCash(int stake, int income)
    {
        Cash = income;
        if (stake + income > 0) _ = Store.Earn(Balance.Cash, stake + income);
    }

    void CompleteLesson()
    {
        Player.isCompletedNoviceGuidanceGame = true;
        preferences.SetInt(LoginManager.GuidanceDone, 1);
        _ = Store.CompletedNoviceGuidance();
        Give(Prizes.Lesson);
    }

    void GiveKeys()
    {
        string today = DateTimeUtil.ShortDate(DateTimeUtil.GetWorldTime());
        bool isFirstWin = scores.IsWin && preferences.GetText(LastWin) != today;
        if (isFirstWin) preferences.SetText(LastWin, today);
        float mean = scores.GetTeamAverageScore(isContainSelf: false, out float lowest);
        int keys = Prizes.Keys(scores.IsWin, scores.GetLocalScore(), scores.GetLocalScoreRanking(), mean, lowest, isFirstWin);
        Log.Message("---keyCount:" + keys);
        Keys = keys;
        Player.keyCount += keys;
        _ = Store.Earn(Balance.Coin, 0, new Change("InheritForm") { Add = new() { ["keyCount"] = keys } });
    }

    /// <summary>The system looks at everybody, once for each match; who has played properly is trusted a little more.</summary>
    async Task Judge()
    {
        if (MatchMode.Of(Mode).Foes == Foes.Strangers)
        {
            Conduct = FairPlay.Watch(scores, GameManager.Instance?.swearings);
            if (MenuManager.IsMaster) await TapCloud.Instance.SystemReduceCreditScore(Conduct);
            if (Prizes.IsHangUp(scores.GameTime, Idle) || Player.CreditScore >= FairPlay.FullCredit) return;
        }
        if (Gives(Gains.Trust)) await Store.SetCreditScore((scores.IsWin ? 1 : 0) + (scores.GameTime > KeysFrom ? 2 : 0), FairPlay.FullCredit);
    }
}
