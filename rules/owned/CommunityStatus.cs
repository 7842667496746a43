namespace Velmora.Rules;

/// <summary>Whether a player has visited the community's pages.</summary>
public sealed class CommunityStatus : IRow
{
    public static string Class => "ShareForm";

    public string userName = "";
    public bool joinDiscord;
}
