namespace Velmora.Rules;

/// <summary>A reward from an operator. It becomes mail when the player next signs in.</summary>
public abstract class OperatorReward
{
    /// <summary>The title and the text of the mail.</summary>
    public string title = "", describe = "";

    /// <summary>See <see cref="ClaimMailReward.GetReward"/>.</summary>
    public int rewardType;
    public string rewardContent = "";

    public PlayerMail ToMail() =>
        new() { title = title, content = describe, rewardType = rewardType, rewardContent = rewardContent };
}

/// <summary>A reward that every player receives once.</summary>
public sealed class RewardForAllPlayers : OperatorReward, IRow
{
    public static string Class => "RewardsEveryoneForm";
}

/// <summary>A reward for a single player, who owns the row.</summary>
public sealed class RewardForPlayer : OperatorReward, IRow
{
    public static string Class => "RewardsPersonalForm";

    /// <summary>Whether the player has received the mail.</summary>
    public bool isReceive;
}
