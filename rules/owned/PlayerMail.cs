namespace Velmora.Rules;

/// <summary>One of a player's letters. What is null isn't said in it.</summary>
public sealed class PlayerMail : IRow
{
    public static string Class => "MailForm";

    public string title = "", content = "";

    /// <summary>0: he hasn't read it, 1: he has, -2: he has thrown it away.</summary>
    public int type;

    /// <summary>What lies in it: see <see cref="TakeLetter.GiftIn"/>.</summary>
    public int rewardType;
    public string rewardContent = "";

    /// <summary>He has taken that.</summary>
    public bool isReceive;

    /// <summary>In the answer to a report: which one it is, and what has come of it.</summary>
    public string? key, gameMode, accusationType, targetName;
    public int? deductScore, deductTotalScore;
}
