namespace Velmora.Engine;

/// <summary>
/// Reads prototypes written as { "base": "shared/area", "ItemData": { … } }. A prototype's own values override those of
/// its base. All prototypes are declared before the first is filled, so they can refer to each other in any order.
/// </summary>
/// <param name="notes">names of the texts that a prototype may have besides its components</param>
public sealed class PrototypeReader(Assets assets, IEnumerable<ComponentKind> components, IDataReader reader,
    params string[] notes)
{
    const string Base = "base";

    readonly Dictionary<string, ComponentKind> kinds = EngineComponents.All.Concat(components)
        .ToDictionary(kind => kind.Name);
    readonly Dictionary<EntityPrototype, DataNode> unfilledPrototypes = [], sources = [];

    public EntityPrototype Declare(string name, DataNode data)
    {
        if (assets.Find<EntityPrototype>(name) is { } existingPrototype)
        {
            reader.ReportError(data, $"there is a {name} already; give this one another name");
            return existingPrototype;
        }
        var prototype = assets.Add(name, new EntityPrototype(assets));
        unfilledPrototypes.Add(prototype, data);
        sources.Add(prototype, data);
        return prototype;
    }

    // The base of each prototype, without those that would close a circle.
    readonly Dictionary<EntityPrototype, EntityPrototype> bases = [];

    /// <summary>
    /// Finds where a value of a prototype is written, in the prototype or in its bases. If it is written nowhere, finds
    /// the object that would contain it. The path consists of field names and list indexes.
    /// </summary>
    public DataNode FindSource(EntityPrototype prototype, params ReadOnlySpan<string> path)
    {
        for (; path.Length > 0; path = path[..^1])
            for (EntityPrototype? ancestor = prototype; ancestor != null; ancestor = bases.GetValueOrDefault(ancestor))
                if (sources[ancestor].Find(path) is { } source) return source;
        return sources[prototype];
    }

    public void FillAll()
    {
        foreach (var prototype in unfilledPrototypes.Keys.ToArray()) Fill(prototype);
    }

    void Fill(EntityPrototype prototype)
    {
        if (!unfilledPrototypes.Remove(prototype, out var data)) return;
        if (data[Base] is { } baseName && FindBase(baseName) is { } parent)
        {
            bool isParentBeingFilled = !unfilledPrototypes.ContainsKey(parent) && !parent.IsFilled;
            if (isParentBeingFilled)
                reader.ReportError(baseName,
                    $"{parent} is based on {prototype}, too; remove \"base\" from one of them");
            else
            {
                bases[prototype] = parent;
                Fill(parent);
                prototype.CopyFrom(parent);
            }
        }
        foreach (var (name, value) in data.Fields)
            if (kinds.TryGetValue(name, out var kind)) prototype.Fill(reader, kind, value);
            else if (notes.Contains(name) && value.IsText) prototype.SetNote(name, value.Text);
            else if (name != Base)
                reader.ReportError(value, $"a prototype has no \"{name}\"; "
                    + $"it can have {string.Join(", ", kinds.Keys.Concat(notes).Order())}");
        prototype.IsFilled = true;
    }

    EntityPrototype? FindBase(DataNode baseName) =>
        assets.Find(new AssetRef<EntityPrototype>(reader.Resolve(baseName.Text, typeof(EntityPrototype), baseName)));
}
