namespace Velmora.Rules;

/// <summary>The data that a player allows others to see.</summary>
public sealed class PrivacySettings : IRow
{
    public static string Class => "UserCustomPermissions";

    /// <summary>Whether the match history is hidden from other players.</summary>
    public bool hideRecord;
}
