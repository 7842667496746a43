using System.Globalization;

namespace Velmora.Client.Social;

/// <summary>One line of a talk: others speak from the left, the player from the right.</summary>
static class ChatItem
{
    /// <summary>A bubble has room for 100 Latin letters or 40 Chinese ones.</summary>
    const int Room = 200, Narrow = 2, Wide = 5;

    const float Least = 130;

    /// <summary>How much of a text fits into a bubble.</summary>
    public static int Fitting(string text)
    {
        int at = 0;
        for (int room = Room; at < text.Length && (room -= text[at] < '\u1100' ? Narrow : Wide) >= 0;) at++;
        return at;
    }

    public static void Show(Node row, in ChatLine line)
    {
        var (others, own) = (row.Find("others"), row.Find("own"));
        (others.Visible, own.Visible) = (!line.IsOwn, line.IsOwn);
        var side = line.IsOwn ? own : others;
        var name = side.Find<Widget>("nameTxt");
        name.Text = Typed.Line(line.Sender.User.Nickname);
        side.Find<Widget>("avatarImg").ShowFace(line.Sender.User.Avatar);
        side.Find<Widget>("rankIcon").ShowRankOf(line.Sender.User.Id, name);
        side.Find<Widget>("timeTxt").Text =
            line.IsLost ? MenuManager.Localization("未送达") : line.Sending != null ? MenuManager.Localization("正在发送") : Time(line.Time);
        var bubble = side.Find<Widget>("bubble");
        bubble.Text = Typed.Line(line.Text, Fitting(line.Text));
        float most = row.Size.X - 2 * 98;
        bubble.Size.X = Math.Clamp(bubble.SizeFor(bubble.Size with { X = most }).X + 2, Least, most);
    }

    /// <summary>By the clock of who reads it; of an earlier day with its date.</summary>
    static string Time(long timestamp)
    {
        var time = TimeZoneInfo.ConvertTime(DateTimeOffset.FromUnixTimeMilliseconds(timestamp), DateTimeUtil.Clock.LocalTimeZone);
        return time.ToString(time.Date == DateTimeUtil.GetLocalTime().Date ? "HH:mm" : "MM-dd HH:mm", CultureInfo.InvariantCulture);
    }
}
