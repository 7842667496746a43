namespace Velmora.Client.Core;

/// <summary>How the player last searched for a match, and whether he has to wait before the next search.</summary>
public partial class TapDataStorage
{
    public Task<LastSearch?> GetMatchingForm() => Get<LastSearch>();

    public Task SetMatchingForm(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) =>
        Tell<LastSearch>(new()
        {
            [nameof(LastSearch.teamingRoomName)] = teamingRoomName, [nameof(LastSearch.isTeamMatching)] = isTeamMatching,
            [nameof(LastSearch.matchAllPlayerInfo)] = matchAllPlayerInfo, [nameof(LastSearch.modeType)] = modeType
        });

    /// <summary>Anew: the server writes it when he wasn't ready.</summary>
    public Task<Suspension?> GetSuspensionForm() => Get<Suspension>(isFresh: true);
}
