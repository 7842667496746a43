
namespace Velmora.Online;

// What clients say about players after a match, by the names that the functions know.

/// <summary>How somebody played, as the system sees it.</summary>
public sealed class ReduceCreditScoreInfo
{
    public string nickname = "", userId = "";
    public bool isHangUp, isMultipleDeaths, isSwearing;
    public string mode = "";
    public bool isWin, lowRating;
}

public sealed class AccusationPlayerInfo
{
    public string nickname = "", userId = "";
}

/// <summary>A reason for a report, and what it costs when one or several players give it.</summary>
public sealed class AccusationInfo
{
    public int index;
    public string content = "";
    public bool isDeductsCreditScore;
    public int singleAccusationScore, multipleAccusationScores, systemScore;
}

public sealed record PlayerReport(AccusationPlayerInfo owner, string roomName, string mode, AccusationPlayerInfo target, List<AccusationInfo> accusationInfos);
