namespace Velmora.Rules;

/// <summary>Until when a player is silent in the chat. Who keeps order there writes it.</summary>
public sealed class Mute : IRow
{
    public static string Class => "ChatBannedForm";

    /// <summary>For clocks that differ a little.</summary>
    static readonly TimeSpan tolerance = TimeSpan.FromMinutes(1);

    /// <summary>In Beijing; null: he never was.</summary>
    public DateTime? endTime;

    /// <summary>The same of a row. One that was written in the future comes from a wrong clock: nobody is silent until then.</summary>
    /// <param name="now">world time</param>
    public static DateTime EndOf(Row? row, DateTime now) => row != null && row.UpdatedAt <= now + tolerance ? row.As<Mute>().endTime ?? default : default;
}
