using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.PetHome;

/// <summary>All that cats may find, from <c>data/pethome/collections.json</c>.</summary>
public sealed class CollectionConfig
{
    static readonly Lazy<CollectionConfig> ofGame = new(static () => Read(File.ReadAllText(DataPath.Of("pethome/collections.json"))));

    public static CollectionConfig OfGame => ofGame.Value;

    public List<CollectionDefine> collectionDefines = [];

    public static CollectionConfig Read(string json) => JsonSerializer.Deserialize<CollectionConfig>(json, PetConfigInfo.Json) ?? new();

    public CollectionDefine? Find(string code) => collectionDefines.Find(define => define.code == code);
}

/// <summary>A thing with a story. Each one found has a value of its own, from the least up to below the most.</summary>
public sealed class CollectionDefine
{
    public string code = "", name = "", describe = "";
    public int rarity, minValue, maxValue;
}

public static class CollectionRarityUtils
{
    public static string TransferRarityText(int rarity) => rarity switch { 2 => "精品", 3 => "稀有", 4 => "罕见", 5 => "至宝", _ => "普通" };

    /// <summary>What isn't known counts as common.</summary>
    public static int ConvertCollectionRarity(int rarity) => rarity is >= 2 and <= 5 ? rarity : 1;
}
