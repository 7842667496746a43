namespace Velmora.Client.Core;

/// <summary>The player's last search for a match, and the suspension that delays the next one.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the player's last search for a match.</summary>
    public Task<LastMatchSearch?> GetMatchingForm() => Get<LastMatchSearch>();

    /// <summary>Saves the player's current search for a match.</summary>
    /// <param name="matchAllPlayerInfo">
    /// the account IDs of all players who search together, separated by "&amp;"
    /// </param>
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
