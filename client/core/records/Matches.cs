namespace Velmora.Client.Core;

/// <summary>Matches that were played: one row for the match, one for each player in it.</summary>
public partial class TapDataStorage
{
    /// <returns>the match's id; null when nobody is signed in</returns>
    public async Task<string?> AddCompetitionInfo() => !IsSignedIn ? null : (await Add(new("CompetitionInfoForm")
    {
        First = new Fields { ["totalScore"] = "", ["TeamA"] = "", ["TeamB"] = "", ["winTeam"] = -1, ["gameDuration"] = 0 }
    }))?.Id;

    public Task UpdateCompetitionInfo(string objectId, string totalScore, string teamA, string teamB, int winTeam, int gameDuration) =>
        Write("CompetitionInfoForm", objectId, new()
        {
            ["totalScore"] = totalScore, ["TeamA"] = teamA, ["TeamB"] = teamB, ["winTeam"] = winTeam, ["gameDuration"] = gameDuration
        });

    public async Task<Row?> GetCompetitionInfo(string objectId) => IsSignedIn ? await Find("CompetitionInfoForm", objectId) : null;

    public async Task<string?> AddCompetitionRecord(string name, string competitionInfoId, long heroGuid, string type, int teamId) =>
        !IsSignedIn ? null : (await Add(new("CompetitionRecordForm")
        {
            First = new Fields
            {
                ["userId"] = Player.ObjectId, ["userName"] = name, ["competitionInfoId"] = competitionInfoId, ["heroGuid"] = heroGuid, ["type"] = type,
                ["teamId"] = teamId, ["isFinish"] = false, ["isWin"] = false, ["isMvp"] = false, ["kda"] = "", ["equipmentId"] = "", ["gameDuration"] = 0, ["score"] = 0
            }
        }))?.Id;

    public Task UpdateCompetitionRecord(string objectId, long heroGuid, bool isWin, bool isMvp, string kda, string equipmentId, int gameDuration, float score) =>
        Write("CompetitionRecordForm", objectId, new()
        {
            ["isFinish"] = true, ["heroGuid"] = heroGuid, ["isWin"] = isWin, ["isMvp"] = isMvp, ["kda"] = kda, ["equipmentId"] = equipmentId,
            ["gameDuration"] = gameDuration, ["score"] = score
        });

    public async Task<Row?> GetCompetitionRecord(string objectId) => IsSignedIn ? await Find("CompetitionRecordForm", objectId) : null;

    /// <summary>The match that the player is in, or left before its end.</summary>
    public async Task<Row?> GetCompetitionRecord() =>
        (await GetUserData())?.Text("recordId") is { } id && !string.IsNullOrWhiteSpace(id) ? await GetCompetitionRecord(id) : null;

    /// <summary>Finished matches, the newest first.</summary>
    public Task<List<Row>?> GetCompetitionRecord(string userId, int limit, int pages) => If(() =>
        Find(Finished(userId) with { Limit = limit, Skip = limit * pages, Orders = [new(Search.UpdatedAt, Descending: true)] }));

    public async Task<int> GetTotalField(string userId) => IsSignedIn ? await Cloud.Connection.Ask(new CountRows(Finished(userId))) : 0;

    static Search Finished(string userId) => new Search("CompetitionRecordForm").Where("userId", userId).Where("isFinish", true);

    /// <summary>Writes fields of a row that isn't read.</summary>
    static Task Write(string className, string objectId, Fields fields) => IsSignedIn && objectId.Length > 0
        ? Cloud.Alone(() => Add(new(className, objectId) { Set = fields })) : Task.CompletedTask;
}
