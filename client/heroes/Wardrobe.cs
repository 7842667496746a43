using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>Which heroes the player has, and what they wear. Look 0 is the hero as he came, look n his nth skin.</summary>
public static class Wardrobe
{
    static UserManager Player => UserManager.Instance;

    /// <summary>What is sold belongs to nobody before he has it.</summary>
    public static bool Has(HeroInfo hero) => Has(hero, Player.unlockHero);

    /// <param name="unlocked">what stands in the account of this or another player</param>
    public static bool Has(HeroInfo hero, Dictionary<string, bool> unlocked) =>
        unlocked.GetValueOrDefault(hero.HeroName, !Player.herosPrice.ContainsKey(hero.HeroName));

    public static bool Has(HeroInfo hero, int look) => look == 0 ? Has(hero) : Player.unlockSkin.GetValueOrDefault($"{hero.HeroName}_{look}");

    /// <summary>Everybody may play him for now.</summary>
    public static bool IsFree(HeroInfo hero) => Player.Prices.limitedHeroExemption.ContainsKey(hero.HeroName);

    /// <summary>What is written down may be a look that there isn't any more, or that he never had.</summary>
    public static int Worn(HeroInfo hero) =>
        Player.skinSelectedIndex.GetValueOrDefault(hero.HeroName) is > 0 and var look && look <= hero.Skins.Length && Has(hero, look) ? look : 0;

    /// <summary>From the next match on.</summary>
    public static void Wear(HeroInfo hero, int look)
    {
        Player.skinSelectedIndex[hero.HeroName] = look;
        _ = TapDataStorage.Instance.UpdateSkinsIndex(new() { [hero.HeroName] = look });
    }

    /// <summary>Names his pictures, as in "cat/" + Picture(hero, 1).</summary>
    public static string Picture(HeroInfo hero, int look) => look == 0 ? hero.Folder : $"{hero.Folder}_{look}";
}
