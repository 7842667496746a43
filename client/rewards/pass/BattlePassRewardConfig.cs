using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Rewards;

/// <summary>What a season gives on each level: data/online/season.json.</summary>
/// <param name="skin">the season's, as "HERO_1"</param>
/// <param name="elite">for those who have the elite pass</param>
public sealed record BattlePassRewardConfig(string skin, BattlePassRewardInfo[] ordinary, BattlePassRewardInfo[] elite)
{
    static readonly Lazy<BattlePassRewardConfig> shipped = new(static () => JsonSerializer.Deserialize<BattlePassRewardConfig>(File.ReadAllText(DataPath.Of("online", "season.json")), Edition.Comments)!);

    public static BattlePassRewardConfig Shipped => shipped.Value;

    public BattlePassRewardInfo Of(int level, bool isElite) => (isElite ? elite : ordinary)[level - 1];

    public RewardInfo Shown(BattlePassRewardInfo reward) => reward.rewardType switch
    {
        "experience" => RewardInfo.Experience(reward.rewardCount),
        "heroChest" => new("chest_4", reward.rewardCount, "英雄自选宝箱", "heroChest"),
        "skin" => RewardHeroInfo.Of(skin)!,
        _ => RewardInfo.Coins(reward.rewardCount)
    };
}

/// <param name="rewardType">"goldCoins", "experience", "heroChest" or "skin"</param>
public sealed record BattlePassRewardInfo(int level, string rewardType, int rewardCount, bool isElite);
