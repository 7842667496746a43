namespace Velmora.Rules;

/// <summary>What operators give. It becomes a letter when the player next comes in.</summary>
public abstract class Handout
{
    public string title = "", describe = "";

    /// <summary>See <see cref="TakeLetter.GiftIn"/>.</summary>
    public int rewardType;
    public string rewardContent = "";

    public PlayerMail ToMail() => new() { title = title, content = describe, rewardType = rewardType, rewardContent = rewardContent };
}

public sealed class HandoutForEverybody : Handout, IRow
{
    public static string Class => "RewardsEveryoneForm";
}

public sealed class HandoutForPlayer : Handout, IRow
{
    public static string Class => "RewardsPersonalForm";

    /// <summary>He has got the letter.</summary>
    public bool isReceive;
}
