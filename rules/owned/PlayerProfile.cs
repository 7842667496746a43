namespace Velmora.Rules;

/// <summary>A player's public profile, and their results on the ladder.</summary>
public sealed class PlayerProfile : IRow
{
    public static string Class => "_User";

    public string nickname = "", avatar = "", shortId = "", username = "";

    /// <summary>Whether the player can only sign in with this device, and not with an account of a platform.</summary>
    public bool isAnonymous;

    /// <summary>
    /// Points above the starting score, wins and defeats on the ladder. Null if the player has never played there.
    /// </summary>
    public int? score, win, fail;
}
