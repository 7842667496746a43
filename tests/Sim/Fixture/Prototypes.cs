/*
 * Turns JSON into an entity prototype by declaring it and then filling it in, using the components
 * of the real match rules.
 */
using System.Text;
using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>Prototypes that a test defines in the format of the data files.</summary>
public sealed class Prototypes(Assets assets) : IDataReader
{
    static readonly IReadOnlyList<ComponentKind> Components = new MatchRules().Components;

    public AssetRef<EntityPrototype> Add(string name, string json)
    {
        var reader = new PrototypeReader(assets, Components, this);
        var prototype = reader.Declare(name, DataNode.Parse(name, Encoding.UTF8.GetBytes(json)));
        reader.FillAll();
        return new(prototype.Id);
    }

    /// <summary>
    /// Computes the id from the name alone, so the asset needn't exist yet.
    /// </summary>
    long IDataReader.Resolve(string name, Type assetClass, DataNode node) => AssetId.Of(name);

    /// <summary>
    /// Throwing makes a faulty definition fail its test at once.
    /// </summary>
    void IDataReader.ReportError(DataNode node, string fix) => throw new DataException($"{node}: {fix}");
}
