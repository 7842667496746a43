namespace Velmora.Rules;

/// <summary>Until when a player is silent in the chat. Who keeps order there writes it.</summary>
public sealed class Mute : IRow
{
    public static string Class => "ChatBannedForm";

    /// <summary>In Beijing; null: he never was.</summary>
    public DateTime? endTime;
}
