using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>All that cats may find, from <c>data/pethome/collections.json</c>.</summary>
public sealed class CollectionConfig
{
    static readonly Lazy<CollectionConfig> ofGame = new(static () => Read(File.ReadAllText(Path.Combine(DataFolder.Find(), "pethome/collections.json"))));

    public static CollectionConfig OfGame => ofGame.Value;

    /// <summary>New ones stand at the end.</summary>
    public List<CollectionDefine> collectionDefines = [];

    public static CollectionConfig Read(string json) => JsonSerializer.Deserialize<CollectionConfig>(json, PetConfigInfo.Json) ?? new();

    public CollectionDefine? Find(string code) => collectionDefines.Find(define => define.code == code);
}

/// <summary>A thing with a story. Each one found has a value of its own, from the least up to below the most.</summary>
public sealed class CollectionDefine
{
    /// <summary>By which players keep it, and its picture is called.</summary>
    public string code = "";

    /// <summary>A term of the texts.</summary>
    public string name = "", describe = "";

    /// <summary>How rare it is: the colour behind it.</summary>
    public int rarity;

    /// <summary>What one of them is worth.</summary>
    public int minValue, maxValue;
}
