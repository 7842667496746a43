using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>The current activity of a friend, as all friend lists show it.</summary>
public static class FriendStatus
{
    const string Waiting = "房间中", Grey = "#C4C4C4", Green = "#0AC600", Yellow = "#FFFF00";

    public static string Of(FriendRecord friend)
    {
        if (!friend.Online || GetStatus(friend) is not { } status) return Presence(friend.Online);
        if (!status.Contains('&')) return In(Yellow, status);
        if (status.Split('&') is not ["匹配" or "排位", var start]
            || !long.TryParse(start, NumberStyles.None, CultureInfo.InvariantCulture, out long since))
            return PlayerText.ToSingleLine(status);
        var minutes = Math.Max(0, DateTimeUtil.GetSecondsTimestamp() - since) / 60 + 1;
        return $"<color={Yellow}>{minutes}{MenuManager.Localization("分钟")}</color>";
    }

    /// <summary>Returns a short form for narrow places, without the duration of a match.</summary>
    public static string InShort(FriendRecord friend) =>
        friend.Online && GetStatus(friend)?.Split('&') is ["匹配" or "排位", _, ..] ? In(Yellow, "游戏中") : Of(friend);

    public static string Presence(bool isOnline) => isOnline ? In(Green, "在线") : In(Grey, "离线");

    /// <summary>Whether the friend is idle or waits in a team room.</summary>
    public static bool CanBeInvited(FriendRecord friend) => friend.Online && GetStatus(friend) is (null or Waiting);

    /// <summary>Returns the name as lists show it, greyed out if the friend is offline.</summary>
    public static string Name(FriendRecord friend)
    {
        string name = PlayerText.ToSingleLine(friend.User.Nickname);
        return friend.Online ? name : $"<color=#8E8A96>{name}</color>";
    }

    static string? GetStatus(FriendRecord friend) => friend.RichPresence?.GetValueOrDefault("status");

    static string In(string colour, string word) =>
        $"<color={colour}>{PlayerText.ToSingleLine(MenuManager.Localization(word))}</color>";
}
