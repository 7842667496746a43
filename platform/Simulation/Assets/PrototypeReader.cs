namespace Velmora.Simulation;

/// <summary>
/// Reads prototypes written as { "base": "shared/area", "ItemData": { … } }: what a prototype says itself replaces what
/// its base says. All are declared before the first is filled, so they may name each other in any order.
/// </summary>
public sealed class PrototypeReader(Assets assets, IEnumerable<ComponentKind> components, IDataReader reader)
{
    const string Base = "base";

    readonly Dictionary<string, ComponentKind> kinds = EngineComponents.All.Concat(components).ToDictionary(kind => kind.Name);
    readonly Dictionary<EntityPrototype, DataNode> waiting = [];

    public EntityPrototype Declare(string name, DataNode data)
    {
        var prototype = assets.Add(name, new EntityPrototype(assets));
        waiting.Add(prototype, data);
        return prototype;
    }

    /// <param name="others">names of fields that somebody else reads</param>
    public void FillAll(params ReadOnlySpan<string> others)
    {
        foreach (var prototype in waiting.Keys.ToArray()) Fill(prototype, others);
    }

    void Fill(EntityPrototype prototype, ReadOnlySpan<string> others)
    {
        if (!waiting.Remove(prototype, out var data)) return;
        if (data[Base] is { } named && FindBase(named) is { } start)
        {
            if (!waiting.ContainsKey(start) && !start.IsFilled) reader.Complain(named, $"{start} builds on {prototype} in turn; one of them must do without");
            Fill(start, others);
            prototype.StartFrom(start);
        }
        foreach (var (name, value) in data.Fields)
            if (kinds.TryGetValue(name, out var kind)) prototype.Fill(reader, kind, value);
            else if (name != Base && !others.Contains(name))
                reader.Complain(value, $"there is no component \"{name}\"; there are {string.Join(", ", kinds.Keys.Order())}");
        prototype.IsFilled = true;
    }

    EntityPrototype? FindBase(DataNode named) =>
        assets.Find(new AssetRef<EntityPrototype>(reader.Resolve(named.Text, typeof(EntityPrototype), named)));
}
