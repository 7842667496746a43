using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>The current activity of a friend, as all friend lists show it.</summary>
public static class FriendStatus
{
    const string InTeamRoom = "房间中", Grey = "#C4C4C4", Green = "#0AC600", Yellow = "#FFFF00";

    public static string Format(FriendRecord friend)
    {
        if (!friend.Online || GetStatus(friend) is not { } status) return FormatPresence(friend.Online);
        if (!status.Contains('&')) return FormatColoured(Yellow, status);
        if (status.Split('&') is not ["匹配" or "排位", var start]
            || !long.TryParse(start, NumberStyles.None, CultureInfo.InvariantCulture, out long startSeconds))
            return PlayerText.ToSingleLine(status);
        var minutes = Math.Max(0, DateTimeUtil.GetSecondsTimestamp() - startSeconds) / 60 + 1;
        return $"<color={Yellow}>{minutes}{MenuManager.Localization("分钟")}</color>";
    }

    /// <summary>Returns a short form for narrow places, without the duration of a match.</summary>
    public static string FormatShort(FriendRecord friend) =>
        friend.Online && GetStatus(friend)?.Split('&') is ["匹配" or "排位", _, ..]
            ? FormatColoured(Yellow, "游戏中") : Format(friend);

    public static string FormatPresence(bool isOnline) =>
        isOnline ? FormatColoured(Green, "在线") : FormatColoured(Grey, "离线");

    /// <summary>Whether the friend is idle or waits in a team room.</summary>
    public static bool CanBeInvited(FriendRecord friend) => friend.Online && GetStatus(friend) is (null or InTeamRoom);

    /// <summary>Returns the name as lists show it, greyed out if the friend is offline.</summary>
    public static string FormatName(FriendRecord friend)
    {
        string name = PlayerText.ToSingleLine(friend.User.Nickname);
        return friend.Online ? name : $"<color={Grey}>{name}</color>";
    }

    static string? GetStatus(FriendRecord friend) => friend.RichPresence?.GetValueOrDefault("status");

    static string FormatColoured(string colour, string word) =>
        $"<color={colour}>{PlayerText.ToSingleLine(MenuManager.Localization(word))}</color>";
}
