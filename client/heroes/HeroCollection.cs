using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// The heroes that the player owns, and the skins that they wear. Look 0 is the original hero, look n the nth skin.
/// </summary>
public static class HeroCollection
{
    static UserManager Player => UserManager.Instance;

    /// <summary>Returns whether the player owns the hero. Heroes that aren't for sale belong to everybody.</summary>
    public static bool Owns(HeroInfo hero) => Owns(hero, Player.unlockHero);

    /// <param name="unlockedHeroes">the unlocked heroes of this or another player</param>
    public static bool Owns(HeroInfo hero, Dictionary<string, bool> unlockedHeroes) =>
        unlockedHeroes.GetValueOrDefault(hero.HeroName, !Player.herosPrice.ContainsKey(hero.HeroName));

    public static bool Owns(HeroInfo hero, int look) =>
        look == 0 ? Owns(hero) : Player.unlockSkin.GetValueOrDefault($"{hero.HeroName}_{look}");

    /// <summary>Returns whether all players can temporarily play the hero.</summary>
    public static bool IsFree(HeroInfo hero) => Player.Prices.limitedHeroExemption.ContainsKey(hero.HeroName);

    /// <summary>
    /// Returns the look that the hero wears; 0 if the stored look doesn't exist or doesn't belong to the player.
    /// </summary>
    public static int GetSelectedSkin(HeroInfo hero) =>
        Player.skinSelectedIndex.GetValueOrDefault(hero.HeroName) is > 0 and var look && look <= hero.Skins.Length
            && Owns(hero, look) ? look : 0;

    /// <summary>Changes the look of a hero for the next matches.</summary>
    public static void SelectSkin(HeroInfo hero, int look)
    {
        Player.skinSelectedIndex[hero.HeroName] = look;
        _ = TapDataStorage.Instance.UpdateSkinsIndex(new() { [hero.HeroName] = look });
    }

    /// <summary>Returns the name of the hero's images, for example for "cat/" + GetArtName(hero, 1).</summary>
    public static string GetArtName(HeroInfo hero, int look) => look == 0 ? hero.Folder : $"{hero.Folder}_{look}";
}
