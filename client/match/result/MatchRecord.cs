namespace Velmora.Client.Match;

/// <summary>Writes a finished match into the records: each client its player's row, the first of them the row of the match, too.</summary>
public static class MatchRecord
{
    static readonly Own<Task> own = new(static () => Task.CompletedTask);

    /// <summary>The last match is no longer open, or nobody could say so: home asks for matches that were left before their end.</summary>
    public static Task Closed { get => own.Value; private set => own.Value = value; }

    public static async Task Complete(MatchScores scores)
    {
        var store = TapDataStorage.Instance;
        var reading = store.GetUserData(userId: UserManager.Instance.ObjectId);
        Closed = Close(reading);
        if ((await reading)?.Text("recordId") is not { } recordId || string.IsNullOrWhiteSpace(recordId)) return;         // there is none, or it is complete already
        // Both set out at once: the player may leave the game at any moment.
        var own = scores.GetPlayerInfo(scores.Own!);
        await store.UpdateCompetitionRecord(recordId, own.heroGuid, scores.IsWin, isMvp: scores.GetLocalScoreRanking() == 1, own.kda, own.equipmentId, scores.Seconds, own.score);
        if (await store.GetCompetitionRecord(recordId) is not { } record || await store.GetCompetitionInfo(record.Text("competitionInfoId")) is not { } match) return;
        if (match.CreatedAt == match.UpdatedAt) await store.UpdateCompetitionInfo(match.Id, scores.KillScore, scores.ResultOf(0), scores.ResultOf(1), scores.WinTeam, scores.Seconds);
    }

    static async Task Close(Task<Row?> account)
    {
        if (await account is { } row && row.Text("recordId").Length > 0) await TapDataStorage.Instance.SaveUserData(recordId: "");
    }
}
