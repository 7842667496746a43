namespace Velmora.Rules;

/// <summary>What a season gives on each level; data/online/season.json.</summary>
/// <param name="skin">the season's, as "HERO_1"</param>
/// <param name="elite">for those who have the elite pass</param>
public sealed record BattlePassRewardConfig(string skin, BattlePassRewardInfo[] ordinary, BattlePassRewardInfo[] elite)
{
    public const string Class = "SeasonRewards";

    public static BattlePassRewardConfig From(Row row) => new(row.Text("skin"), row.As<BattlePassRewardInfo[]>("ordinary")!, row.As<BattlePassRewardInfo[]>("elite")!);

    public BattlePassRewardInfo Of(int level, bool isElite) => (isElite ? elite : ordinary)[level - 1];

    /// <summary>What a level gives by itself. A hero chest gives what he chooses.</summary>
    public Gift GiftOf(BattlePassRewardInfo reward) => reward.rewardType switch
    {
        "experience" => new(GiftKind.Xp, reward.rewardCount),
        "skin" => Gift.Look(skin),
        _ => new(GiftKind.Coins, reward.rewardCount)
    };
}

/// <param name="rewardType">"goldCoins", "experience", "heroChest" or "skin"</param>
public sealed record BattlePassRewardInfo(int level, string rewardType, int rewardCount, bool isElite)
{
    public const string Chest = "heroChest";
}
