namespace Velmora.Client.Core;

/// <summary>The player's last search for a match, and the suspension that delays the next one.</summary>
public partial class TapDataStorage
{
    public Task<LastMatchSearch?> GetMatchingForm() => Get<LastMatchSearch>();

    public Task SetMatchingForm(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) =>
        SaveFields<LastMatchSearch>(new()
        {
            [nameof(LastMatchSearch.teamingRoomName)] = teamingRoomName,
            [nameof(LastMatchSearch.isTeamMatching)] = isTeamMatching,
            [nameof(LastMatchSearch.matchAllPlayerInfo)] = matchAllPlayerInfo,
            [nameof(LastMatchSearch.modeType)] = modeType
        });

    public Task<Suspension?> GetSuspensionForm() => Get<Suspension>();
}
