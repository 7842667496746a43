using System.Runtime.InteropServices;
using System.Text;

namespace Velmora.Engine;

/// <summary>Something that comes from data and that a match only reads.</summary>
public abstract class Asset
{
    /// <summary>Its name in the data, such as "heroes/huamulan/claw".</summary>
    public string Name { get; internal set; } = "";

    public long Id { get; internal set; }

    public override string ToString() => Name;
}

public static class AssetId
{
    /// <summary>The id of a name: the same in every process, 0 for no name.</summary>
    public static long Of(string name)
    {
        if (name.Length == 0) return 0;
        ulong hash = 14695981039346656037;
        foreach (byte b in Encoding.UTF8.GetBytes(name)) hash = (hash ^ b) * 1099511628211;
        return (long)hash;
    }
}

/// <summary>Everything that the data describe, by id. Filled before the match and only read in it, by all its frames.</summary>
public sealed unsafe class Assets
{
    const int HeapSize = 16 << 20;   // pages that nobody touches cost nothing

    readonly Dictionary<long, Asset> byId = [];
    void* memory;

    /// <summary>Holds the components of all prototypes with their lists.</summary>
    internal Heap Heap
    {
        get
        {
            if (memory == null) Heap.Format((byte*)(memory = NativeMemory.AllocZeroed(HeapSize)), HeapSize);
            return Heap.At((byte*)memory);
        }
    }

    public T Add<T>(string name, T asset) where T : Asset
    {
        asset.Name = name;
        asset.Id = AssetId.Of(name);
        if (!byId.TryAdd(asset.Id, asset)) throw new ArgumentException($"{name} has the same id as {byId[asset.Id].Name}");
        return asset;
    }

    /// <summary>Null when there is none, or one of another kind.</summary>
    public T? Find<T>(AssetRef<T> id) where T : class => byId.GetValueOrDefault(id.Id) as T;

    public T? Find<T>(string name) where T : class => byId.GetValueOrDefault(AssetId.Of(name)) as T;

    public IEnumerable<T> All<T>() where T : Asset => byId.Values.OfType<T>();

    ~Assets() => NativeMemory.Free(memory);
}
