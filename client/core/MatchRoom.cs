namespace Velmora.Client.Core;

/// <summary>The room that the player is in: what all in it know of the match. It lives on this machine.</summary>
public sealed class MatchRoom
{
    /// <summary>Null outside a room.</summary>
    public static MatchRoom? Current { get; set; }

    /// <summary>The player has come into the match with friends.</summary>
    public bool IsTeamMatching { get; init; }

    public Dictionary<string, int> Properties { get; } = [];
}
