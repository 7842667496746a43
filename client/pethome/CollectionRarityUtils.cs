namespace Velmora.Client.PetHome;

public static class CollectionRarityUtils
{
    public static string TransferRarityText(int rarity) =>
        rarity switch { 2 => "精品", 3 => "稀有", 4 => "罕见", 5 => "至宝", _ => "普通" };

    /// <summary>Unknown rarities count as common.</summary>
    public static int ConvertCollectionRarity(int rarity) => rarity is >= 2 and <= 5 ? rarity : 1;
}
