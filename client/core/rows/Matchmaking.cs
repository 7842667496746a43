namespace Velmora.Client.Core;

/// <summary>The player's last search for a match, and the suspension that delays the next one.</summary>
public partial class TapDataStorage
{
    public Task<LastSearch?> GetMatchingForm() => Get<LastSearch>();

    public Task SetMatchingForm(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) =>
        Tell<LastSearch>(new()
        {
            [nameof(LastSearch.teamingRoomName)] = teamingRoomName, [nameof(LastSearch.isTeamMatching)] = isTeamMatching,
            [nameof(LastSearch.matchAllPlayerInfo)] = matchAllPlayerInfo, [nameof(LastSearch.modeType)] = modeType
        });

    public Task<Suspension?> GetSuspensionForm() => Get<Suspension>();
}
