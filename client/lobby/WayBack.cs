using Velmora.Client.Core;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>From a match back to those with whom the player came.</summary>
/// <param name="LineUp">all who searched together</param>
/// <param name="Late">those of them who didn't confirm the match: they may not stay in the room</param>
/// <param name="SearchesAgain">as soon as all are back</param>
public sealed record WayBack(MatchModeType Mode, string TeamRoom, string[] LineUp, string[] Late, bool SearchesAgain);

public partial class MenuManager
{
    /// <summary>Seconds in which a team that was called off through no fault of its own meets again.</summary>
    const int RematchTime = 5;

    /// <summary>Where the next menu goes first. Whoever ends a match says it before the menu is loaded.</summary>
    public static WayBack? Back { get; set; }

    /// <summary>Where the player goes from the match that he is in, should it be over now.</summary>
    public WayBack WayFromHere(string[] late, bool searchesAgain)
    {
        string[] all = Ids(Memory.LineUp);
        return new(modeType, Memory.TeamRoom is { Length: > 0 } kept ? kept : Team.roomName, all, late, searchesAgain);
    }

    void GoBack()
    {
        var back = Back;
        Back = null;
        if (back == null) return;
        if (back.Mode == MatchModeType.LadderMatching) LadderMatching();
        else if (!IsTeamMode(back.Mode) || back.TeamRoom.Length == 0) Toast("匹配失败");
        else
        {
            (connectType, modeType, returnTeamRoomName, kickPlayers) = (ConnectType.ReturnTeamRoom, back.Mode, back.TeamRoom, [.. back.Late]);
            (isRematch, rematchPlayerCount, rematchTime) = (back.SearchesAgain, back.LineUp.Length, DateTimeUtil.GetSecondsTimestamp());
            Connect(reconnect: false);
        }
    }
}
