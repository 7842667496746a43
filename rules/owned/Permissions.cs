namespace Velmora.Rules;

/// <summary>What a player lets others see.</summary>
public sealed class Permissions : IRow
{
    public static string Class => "UserCustomPermissions";

    /// <summary>Nobody else looks at his matches.</summary>
    public bool hideRecord;
}
