using System.Globalization;

namespace Velmora.Client.Social;

/// <summary>
/// Fills a row of a chat with a message. The player's own messages are on the right, all others on the left.
/// </summary>
static class ChatItem
{
    /// <summary>
    /// The room in a speech bubble, and how much of it a character takes. 100 Latin or 40 Chinese characters fit.
    /// </summary>
    const int Capacity = 200, LatinWidth = 2, ChineseWidth = 5;

    const float MinWidth = 130;

    /// <summary>Returns whether a bubble can show the whole text. Players can't write more in a message.</summary>
    public static bool Fits(string text) => CountFitting(text) == text.Length;

    /// <summary>Returns how many characters of a text fit into a bubble.</summary>
    public static int CountFitting(string text)
    {
        int count = 0, remaining = Capacity;
        while (count < text.Length)
        {
            remaining -= text[count] < '\u1100' ? LatinWidth : ChineseWidth;
            if (remaining < 0) break;
            count++;
        }
        return count;
    }

    public static void Show(Node row, in ChatLine line)
    {
        var (othersSide, ownSide) = (row.Find("others"), row.Find("own"));
        (othersSide.Visible, ownSide.Visible) = (!line.IsOwn, line.IsOwn);
        var side = line.IsOwn ? ownSide : othersSide;
        var name = side.Find<Widget>("nameTxt");
        name.Text = PlayerText.ToSingleLine(line.Sender.User.Nickname);
        side.Find<Widget>("avatarImg").ShowAvatar(line.Sender.User.Avatar);
        side.Find<Widget>("rankIcon").ShowRankOf(line.Sender.User.Id, name);
        side.Find<Widget>("timeTxt").Text = line switch
        {
            { IsLost: true } => MenuManager.Localization("未送达"),
            { PendingId: not null } => MenuManager.Localization("正在发送"),
            _ => FormatTime(line.Time)
        };
        var bubble = side.Find<Widget>("bubble");
        bubble.Text = PlayerText.ToSingleLine(line.Text, CountFitting(line.Text));
        const float avatarSpace = 98;                           // beside the bubble, on each side
        float maxWidth = row.Size.X - 2 * avatarSpace;
        bubble.Size.X = Math.Clamp(bubble.GetSizeForText(bubble.Size with { X = maxWidth }).X + 2, MinWidth, maxWidth);
    }

    /// <summary>Formats a time for the player's time zone, with the date if it isn't today.</summary>
    static string FormatTime(long timestamp)
    {
        var time = TimeZoneInfo.ConvertTime(DateTimeOffset.FromUnixTimeMilliseconds(timestamp),
            DateTimeUtil.Clock.LocalTimeZone);
        return time.ToString(time.Date == DateTimeUtil.GetLocalTime().Date ? "HH:mm" : "MM-dd HH:mm",
            CultureInfo.InvariantCulture);
    }
}
