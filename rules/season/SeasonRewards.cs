namespace Velmora.Rules;

/// <summary>The season pass's rewards by level, from <c>data/online/season.json</c>.</summary>
public sealed class BattlePassRewardConfig : IRow
{
    public static string Class => "SeasonRewards";

    /// <summary>
    /// The first season with a skin of its own. Players may also claim rewards of earlier seasons, which shared one
    /// skin.
    /// </summary>
    const int FirstSeasonWithOwnSkin = 10;

    /// <summary>Skins, such as "HERO_1". Each season has the next skin of the list, and the list repeats.</summary>
    public string[] skins = [];

    /// <summary>
    /// The skin of all seasons before the list began, and of every season on a server of an older version.
    /// </summary>
    public string skin = "";

    /// <summary>The rewards by level. ordinary: for all players. elite: for those who have the elite pass.</summary>
    public BattlePassRewardInfo[] ordinary = [], elite = [];

    public BattlePassRewardInfo GetLevelReward(int level, bool isElite) => (isElite ? elite : ordinary)[level - 1];

    /// <summary>Returns what a level gives. For a hero chest, the player chooses instead.</summary>
    /// <param name="season">from 1; not always the current one, because rewards can be claimed after a season</param>
    public Reward GetReward(BattlePassRewardInfo reward, int season) => reward.rewardType switch
    {
        "experience" => new(RewardKind.Xp, reward.rewardCount),
        "voucher" => new(RewardKind.Vouchers, reward.rewardCount),
        "skin" => Reward.HeroOrSkin(skins.Length == 0 || season < FirstSeasonWithOwnSkin
            ? skin : skins[season % skins.Length]),
        _ => new(RewardKind.Coins, reward.rewardCount)
    };
}

/// <summary>A reward of a season pass level.</summary>
/// <param name="level">from 1, in the order of the list</param>
/// <param name="rewardType">"goldCoins", "experience", "voucher", "heroChest" or "skin"</param>
/// <param name="rewardCount">how many of them</param>
/// <param name="isElite">whether it needs the elite pass</param>
public sealed record BattlePassRewardInfo(int level, string rewardType, int rewardCount, bool isElite)
{
    public const string Chest = "heroChest";
}
