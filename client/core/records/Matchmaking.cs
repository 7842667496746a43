using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>How the player last searched for a match, and whether he has to wait before the next search.</summary>
public partial class TapDataStorage
{
    public Task InitMatchingForm(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) =>
        Init(matchingForm, new(Party(teamingRoomName, isTeamMatching, matchAllPlayerInfo, modeType)) { ["userId"] = Player.ObjectId });

    public Task<Row?> GetMatchingForm() => Get(matchingForm);

    public Task SetMatchingForm(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) =>
        Tell(matchingForm, Party(teamingRoomName, isTeamMatching, matchAllPlayerInfo, modeType), new() { ["userId"] = Player.ObjectId });

    static Fields Party(string teamingRoomName, bool isTeamMatching, string matchAllPlayerInfo, int modeType) => new()
    {
        ["teamingRoomName"] = teamingRoomName, ["isTeamMatching"] = isTeamMatching, ["matchAllPlayerInfo"] = matchAllPlayerInfo, ["modeType"] = modeType
    };

    public Task InitSuspensionForm(long endSuspensionTime, int suspensionCount) =>
        Init(suspensionForm, new(Suspension(endSuspensionTime, suspensionCount)) { ["userName"] = Player.UserName, ["userId"] = Player.ObjectId });

    public Task<Row?> GetSuspensionForm() => Get(suspensionForm);

    /// <param name="endSuspensionTime">seconds since 1970 on Beijing's clock; 0: none</param>
    public Task SetSuspensionForm(long endSuspensionTime, int suspensionCount) =>
        Set(suspensionForm, Suspension(endSuspensionTime, suspensionCount), new() { ["userName"] = Player.UserName, ["userId"] = Player.ObjectId });

    static Fields Suspension(long end, int count) => new() { ["endSuspensionTime"] = end.ToString(CultureInfo.InvariantCulture), ["suspensionCount"] = count };
}
