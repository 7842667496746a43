namespace Velmora.Client.PetHome;

/// <summary>Converts the rarities of items that cats find.</summary>
public static class CollectionRarityUtils
{
    /// <summary>Returns the name of a rarity from 1 to 5, as a key of the text table.</summary>
    public static string TransferRarityText(int rarity) =>
        rarity switch { 2 => "精品", 3 => "稀有", 4 => "罕见", 5 => "至宝", _ => "普通" };

    /// <summary>Returns a rarity from 1 to 5. Unknown rarities count as 1, which is common.</summary>
    public static int ConvertCollectionRarity(int rarity) => rarity is >= 2 and <= 5 ? rarity : 1;
}
