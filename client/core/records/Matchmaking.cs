namespace Velmora.Client.Core;

/// <summary>How the player last searched for a match, and whether he has to wait before the next search.</summary>
public partial class TapDataStorage
{
    public Task<Row?> GetMatchingForm() => Get(matchingForm);

    public Task SetMatchingForm(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) =>
        Tell(matchingForm, new()
        {
            ["teamingRoomName"] = teamingRoomName, ["isTeamMatching"] = isTeamMatching, ["matchAllPlayerInfo"] = matchAllPlayerInfo, ["modeType"] = modeType
        });

    /// <summary>Seconds until he may search again.</summary>
    public long SuspensionLeft => suspensionForm.Mine is { } row ? Math.Max(Suspension.Left(row, DateTimeUtil.GetBeiJingTime()), 0) : 0;

    /// <summary>Anew: the server writes it when he wasn't ready.</summary>
    public Task<Row?> GetSuspensionForm() => If(() => suspensionForm.Read(isFresh: true));
}
