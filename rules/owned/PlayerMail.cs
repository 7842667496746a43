namespace Velmora.Rules;

/// <summary>One of a player's mails. Fields that don't apply to the mail are null.</summary>
public sealed class PlayerMail : IRow
{
    public static string Class => "MailForm";

    public string title = "", content = "";

    /// <summary>The values of <see cref="type"/>.</summary>
    public const int New = 0, Opened = 1, Deleted = -2;

    /// <summary>Whether the mail is new, opened or deleted.</summary>
    public int type;

    /// <summary>The attached reward; see <see cref="ClaimMailReward.GetReward"/>.</summary>
    public int rewardType;
    public string rewardContent = "";

    /// <summary>Whether the player has claimed the reward.</summary>
    public bool isReceive;

    /// <summary>
    /// Only in mails about a player's report: the key of the text, and the values that the text contains.
    /// </summary>
    public string? key, gameMode, accusationType, targetName;
    public int? deductScore, deductTotalScore;
}
