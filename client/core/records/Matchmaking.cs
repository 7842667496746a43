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

    /// <summary>Anew: the server writes it when he wasn't ready.</summary>
    public Task<Row?> GetSuspensionForm() => If(() => suspensionForm.Read(isFresh: true));
}
