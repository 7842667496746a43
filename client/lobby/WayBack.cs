using Velmora.Client.Core;
using Velmora.Screen.Text;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>From a match back to those with whom the player came.</summary>
/// <param name="LineUp">all who searched together</param>
/// <param name="Late">those of them who didn't confirm the match: they may not stay in the room</param>
/// <param name="SearchesAgain">as soon as all are back</param>
public sealed record WayBack(MatchModeType Mode, string TeamRoom, string[] LineUp, string[] Late, bool SearchesAgain)
{
    /// <summary>The match was played to its end: each comes when he has seen enough of the result, and the others see his seat wait.</summary>
    public bool IsPlayed => Late.Length == 0 && !SearchesAgain;
}

public partial class MenuManager
{
    /// <summary>Seconds in which a team that was called off through no fault of its own meets again.</summary>
    const int RematchTime = 5;

    static readonly Own<WayBack?> ownBack = new();

    /// <summary>Where the next menu goes first. Whoever ends a match says it before the menu is loaded.</summary>
    public static WayBack? Back { get => ownBack.Value; set => ownBack.Value = value; }

    /// <summary>Where the player goes from the match that he is in, should it be over now.</summary>
    public WayBack WayFromHere(string[] late, bool searchesAgain)
    {
        string[] all = Ids(Memory.LineUp);
        return new(modeType, Memory.TeamRoom is { Length: > 0 } kept ? kept : Team.roomName, all, late, searchesAgain);
    }

    static readonly Own<bool> wasLate = new();

    /// <summary>The last match that was found had to do without this player: the next menu tells him what follows from that.</summary>
    public static bool WasLate { get => wasLate.Value; set => wasLate.Value = value; }

    void GoBack()
    {
        var back = Back;
        Back = null;
        if (WasLate) IsSuspended();
        WasLate = false;
        if (back == null) return;
        foreach (string late in back.Late)
            if (TapFriendsAPI.Instance.GetFriendInfo(late) is { } friend) MessagesUI?.AddMessageRaw(string.Format(Localization("{0}没有及时准备"), RichText.Plain(friend.User.Nickname)), "", MessageLevel.None);
        if (back.Mode == MatchModeType.LadderMatching) LadderMatching();
        else if (!IsTeamMode(back.Mode) || back.TeamRoom.Length == 0) Toast(back.IsPlayed ? "返回房间失败" : "匹配失败");
        else
        {
            if (back.IsPlayed) Team.previousMatchAllPlayerInfos.AddRange(back.LineUp.Where(id => id != Player.ObjectId));
            (connectType, modeType, returnTeamRoomName, kickPlayers) = (ConnectType.ReturnTeamRoom, back.Mode, back.TeamRoom, [.. back.Late]);
            (isRematch, rematchPlayerCount, rematchTime) = (back.SearchesAgain, back.LineUp.Length, DateTimeUtil.GetSecondsTimestamp());
            Connect(reconnect: false);
        }
    }
}
