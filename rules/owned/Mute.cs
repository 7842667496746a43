namespace Velmora.Rules;

/// <summary>The time until which a player can't write in the chat. Moderators set it.</summary>
public sealed class Mute : IRow
{
    public static string Class => "ChatBannedForm";

    /// <summary>
    /// How long a mute lasts. If a moderator mutes the player again, this time begins again.
    /// </summary>
    public static readonly TimeSpan Duration = TimeSpan.FromHours(2);

    /// <summary>Allowed difference between two clocks.</summary>
    static readonly TimeSpan tolerance = TimeSpan.FromMinutes(1);

    /// <summary>When the mute ends, in Beijing time; null if the player was never muted.</summary>
    public DateTime? endTime;

    /// <summary>
    /// Returns the end of the mute in a row. If more time remains than a mute lasts, a clock was wrong, and the mute
    /// doesn't count.
    /// </summary>
    /// <param name="utcNow">the server's time, in UTC</param>
    public static DateTime GetEnd(Row? row, DateTime utcNow)
    {
        var end = row?.As<Mute>().endTime ?? default;
        return end <= Beijing.FromUtc(utcNow) + Duration + tolerance ? end : default;
    }
}
