using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Rules;

/// <summary>Everything that cats can find, from <c>data/pethome/collections.json</c>.</summary>
public sealed class CollectionConfig
{
    static readonly Lazy<CollectionConfig> ofGame = new(static () =>
        Read(File.ReadAllText(Path.Combine(DataFolder.Find(), "pethome/collections.json"))));

    public static CollectionConfig OfGame => ofGame.Value;

    /// <summary>All things. New ones go to the end.</summary>
    public List<CollectionDefine> collectionDefines = [];

    public static CollectionConfig Read(string json) =>
        JsonSerializer.Deserialize<CollectionConfig>(json, PetConfigInfo.JsonOptions) ?? new();

    public CollectionDefine? Find(string code) => collectionDefines.Find(define => define.code == code);
}

/// <summary>
/// A thing that cats can find, with a story. A cat that finds it gets a random value for it.
/// </summary>
public sealed class CollectionDefine
{
    /// <summary>The thing's ID in players' data, and the name of its picture.</summary>
    public string code = "";

    /// <summary>Keys in the texts. name: what the thing is called. describe: its story.</summary>
    public string name = "", describe = "";

    /// <summary>How rare the thing is, from 1 to 5. Determines the colour behind it.</summary>
    public int rarity;

    /// <summary>The range of the thing's value: from minValue to just below maxValue.</summary>
    public int minValue, maxValue;
}
