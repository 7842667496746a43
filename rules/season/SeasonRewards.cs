namespace Velmora.Rules;

/// <summary>What a season gives on each level; data/online/season.json.</summary>
public sealed class BattlePassRewardConfig : IRow
{
    public static string Class => "SeasonRewards";

    /// <summary>As "HERO_1": each season has the next one, and behind the last it begins anew.</summary>
    public string[] skins = [];

    /// <summary>What each season has on a server of an older version.</summary>
    public string skin = "";

    /// <summary>By level: what everybody gets, and what is for those who have the elite pass.</summary>
    public BattlePassRewardInfo[] ordinary = [], elite = [];

    public BattlePassRewardInfo Of(int level, bool isElite) => (isElite ? elite : ordinary)[level - 1];

    /// <summary>What a level gives by itself. A hero chest gives what he chooses.</summary>
    /// <param name="season">from 1 on: he may take it when the next one has begun</param>
    public Gift GiftOf(BattlePassRewardInfo reward, int season) => reward.rewardType switch
    {
        "experience" => new(GiftKind.Xp, reward.rewardCount),
        "voucher" => new(GiftKind.Vouchers, reward.rewardCount),
        "skin" => Gift.Look(skins.Length == 0 ? skin : skins[season % skins.Length]),
        _ => new(GiftKind.Coins, reward.rewardCount)
    };
}

/// <summary>What a level of the season pass gives.</summary>
/// <param name="level">from 1 on, in the order of the list</param>
/// <param name="rewardType">"goldCoins", "experience", "voucher", "heroChest" or "skin"</param>
/// <param name="rewardCount">how much of it</param>
/// <param name="isElite">it is for those who have the elite pass</param>
public sealed record BattlePassRewardInfo(int level, string rewardType, int rewardCount, bool isElite)
{
    public const string Chest = "heroChest";
}
