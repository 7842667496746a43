namespace Velmora.Rules;

/// <summary>One of a player's mails. Null fields don't apply to it.</summary>
public sealed class PlayerMail : IRow
{
    public static string Class => "MailForm";

    public string title = "", content = "";

    /// <summary>Values of <see cref="type"/>.</summary>
    public const int New = 0, Opened = 1, Deleted = -2;

    public int type;

    /// <summary>The attached reward; see <see cref="ClaimMailReward.GetReward"/>.</summary>
    public int rewardType;
    public string rewardContent = "";

    /// <summary>Whether the player has claimed the reward.</summary>
    public bool isReceive;

    /// <summary>In a response to a player's report: which report it was, and its result.</summary>
    public string? key, gameMode, accusationType, targetName;
    public int? deductScore, deductTotalScore;
}
