using System.Globalization;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>What the menu settles when it opens: a match that the player left before its end, and whether he has to wait for the next one.</summary>
public partial class MenuManager
{
    const int ForgivenAfter = 6 * 3600;

    enum Settled { Nothing, Won, Lost }

    static readonly Own<Task> settling = new(static () => Task.CompletedTask);

    /// <summary>Books a match that was left. The menu before this one may still be at it: a match is only booked once.</summary>
    public static Task Settling { get => settling.Value; private set => settling.Value = value; }

    Task suspension = Task.CompletedTask;

    /// <summary>Who has behaved for a while after his last suspension begins anew.</summary>
    static async Task InitSuspensionInfo()
    {
        if (!await LoginManager.Record || Player.SuspensionTime > 0 || await Store.GetSuspensionForm() is not { } row) return;
        long end = long.TryParse(row.Text("endSuspensionTime"), CultureInfo.InvariantCulture, out long time) ? time : 0;
        Player.SuspensioncCount = row.Int("suspensionCount");
        Player.SuspensionTime = end <= 0 ? -1 : end - DateTimeUtil.GetBeiJingSecondsTimestamp();
        if (Player.SuspensioncCount != 0 && Player.SuspensionTime < -ForgivenAfter) _ = Store.SetSuspensionForm(0, 0);
    }

    async Task Init()
    {
        if (!await LoginManager.Record) return;
        if (Player.UserName.Length > 0) nickname = Player.UserName;
        TakeLevel();                                   // he may search before the rest is known
        await MatchRecord.Closed;                      // the last match may still be writing that it is over
        await Store.Settled();
        var turn = GetOfflineResults(Settling);
        Settling = turn;
        var result = await turn;
        if (result != Settled.Nothing)
        {
            ClearStatus();
            MatchLevel.Count(Player.matchData, result == Settled.Won);
            await Store.SetBattleData(Player.matchData.GetValueOrDefault("totalField"), Player.matchData);
        }
        TakeLevel();
    }

    void TakeLevel()
    {
        matchLevel = Player.matchData.GetValueOrDefault("level", matchLevel);
        Player.isRookie = MatchLevel.IsRookie(Player.totalField);
    }

    /// <summary>Books a match whose result this client never saw, once.</summary>
    static async Task<Settled> GetOfflineResults(Task before)
    {
        await before.ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        if (await Store.GetCompetitionRecord() is not { } record || record.Flag("isFinish")) return Settled.Nothing;
        string type = record.Text("type"), match = record.Text("competitionInfoId");
        if (type is not ("Matching" or "LadderMatching" or "Qualifying") || match.Length == 0) return Settled.Nothing;
        if (await Store.GetCompetitionInfo(match) is not { } info) return Settled.Nothing;
        int winner = info.Int("winTeam", -1), team = Entry("TeamA") != null ? 0 : 1;
        if (winner is not (0 or 1) || (Entry("TeamA") ?? Entry("TeamB")) is not { } own) return Settled.Nothing;
        bool isWon = winner == team;
        if (type == "Qualifying" && await Qualifying.Load() == null) return Settled.Nothing;              // the next start tries again
        // First of all it is no longer open: whatever breaks now, it isn't booked again.
        await Store.SaveUserData(recordId: "");
        if ((await Store.GetUserData(userId: Player.ObjectId))?.Text("recordId") != "") return Settled.Nothing;
        if (type == "LadderMatching") Player.LadderScore += TapLeaderboard.Instance.UpdateLeaderboardStatistics(own.score, own.isMvp, isWon, isTeamMatching: false);
        await Store.UpdateCompetitionRecord(record.Id, own.heroGuid, isWon, isMvp: false, own.kda, own.equipmentId, info.Int("gameDuration"), own.score);
        if (type == "Qualifying") await Qualifying.UpdateQualifyingData(isWon);
        return isWon ? Settled.Won : Settled.Lost;

        PlayerInfo? Entry(string side) => PlayerInfo.Split(info.Text(side)).Find(p => p.userName == record.Text("userName"));
    }
}
