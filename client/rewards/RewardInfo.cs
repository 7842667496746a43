using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Rewards;

/// <summary>A reward as the player sees it. Rewards with the same name are shown as one.</summary>
/// <param name="icon">the look of its image</param>
/// <param name="name">a term of the text table</param>
/// <param name="type">
/// one of "goldCoins", "experience", "voucher", "heroChest", "hero", "skin", "cash", "inherit"
/// </param>
public record RewardInfo(string icon, int count, string name, string type)
{
    public static RewardInfo Of(Reward reward) => reward.Kind switch
    {
        RewardKind.Hero or RewardKind.Skin => RewardHeroInfo.Of(reward.Key)!,
        RewardKind.Vouchers => Vouchers(reward.Count),
        RewardKind.Tickets => Tickets(reward.Count),
        RewardKind.Xp => Experience(reward.Count),
        _ => Coins(reward.Count)
    };

    public static RewardInfo Coins(int count) => new("coin", count, "金币", "goldCoins");
    public static RewardInfo Experience(int count) => new("xp", count, "经验", "experience");
    public static RewardInfo Vouchers(int count) => new("voucher", count, "点券", "voucher");
    public static RewardInfo Tickets(int count) => new("ticket", count, "竞技券", "cash");
}

/// <summary>A reward that consists of parts of an heirloom.</summary>
public sealed record RewardInheritInfo(int id, InheritQuality quality, int count, string name)
    : RewardInfo($"item/h_{id}", count, name, "inherit")
{
    public static RewardInheritInfo Of(InheritInfoAsset heirloom, int count) =>
        new(heirloom.PieceId, heirloom.Quality, count, heirloom.Title);

    /// <summary>The heirloom as the player has it now.</summary>
    public InheritInfo Owned =>
        UserManager.Instance.Heirlooms.infos.Find(heirloom => heirloom.id == id) ?? new() { id = id, level = 1 };
}

/// <summary>A hero or a skin as a reward.</summary>
/// <param name="skin">0 for the hero, otherwise the number of the skin, from 1</param>
public sealed record RewardHeroInfo(HeroInfo hero, int skin)
    : RewardInfo("bust/" + HeroCollection.GetArtName(hero, skin), 1,
        skin == 0 ? hero.HeroName : hero.Skins[skin - 1].Name, skin == 0 ? "hero" : "skin")
{
    public string Look => HeroCollection.GetArtName(hero, skin);

    /// <summary>The image of the whole cat, for places where <see cref="RewardInfo.icon"/> shows too little.</summary>
    public string Figure => $"cat/{Look}:show";

    /// <summary>Returns the reward with a key such as "圣女" or "圣女_1"; null if this version doesn't have it.</summary>
    public static RewardHeroInfo? Of(string key)
    {
        string[] parts = key.Split('_');
        if (GameData.Heroes.FirstOrDefault(hero => hero.HeroName == parts[0]) is not { } hero) return null;
        if (parts.Length == 1) return new(hero, 0);
        return int.TryParse(parts[1], out int skin) && skin >= 1 && skin <= hero.Skins.Length ? new(hero, skin) : null;
    }
}
