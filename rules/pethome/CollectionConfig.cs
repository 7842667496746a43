using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>All that cats may find, from <c>data/pethome/collections.json</c>.</summary>
public sealed class CollectionConfig
{
    static readonly Lazy<CollectionConfig> ofGame = new(static () => Read(File.ReadAllText(Path.Combine(DataFolder.Find(), "pethome/collections.json"))));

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
