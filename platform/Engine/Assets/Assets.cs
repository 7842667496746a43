using System.Runtime.InteropServices;
using System.Text;

namespace Velmora.Engine;

/// <summary>An object loaded from data. Matches only read it.</summary>
public abstract class Asset
{
    /// <summary>The name in the data, such as "heroes/huamulan/claw".</summary>
    public string Name { get; internal set; } = "";

    public long Id { get; internal set; }

    public override string ToString() => Name;
}

public static class AssetId
{
    /// <summary>Returns the ID of a name: the same in every process, 0 for the empty name.</summary>
    public static long Of(string name)
    {
        if (name.Length == 0) return 0;
        ulong hash = 14695981039346656037;          // FNV-1a
        foreach (byte b in Encoding.UTF8.GetBytes(name)) hash = (hash ^ b) * 1099511628211;
        return (long)hash;
    }
}

/// <summary>
/// All assets by ID. They are loaded before the match and don't change during it, so all frames can share them.
/// </summary>
public sealed unsafe class Assets
{
    const int HeapSize = 16 << 20;   // reserved address space: untouched pages take no memory

    readonly Dictionary<long, Asset> byId = [];
    void* memory;

    /// <summary>Holds the components of all prototypes with their lists.</summary>
    internal Heap Heap
    {
        get
        {
            if (memory == null)
            {
                memory = NativeMemory.AllocZeroed(HeapSize);
                Heap.Format((byte*)memory, HeapSize);
            }
            return Heap.At((byte*)memory);
        }
    }

    public T Add<T>(string name, T asset) where T : Asset
    {
        asset.Name = name;
        asset.Id = AssetId.Of(name);
        if (!byId.TryAdd(asset.Id, asset))
            throw new ArgumentException($"{name} has the same id as {byId[asset.Id].Name}");
        return asset;
    }

    /// <summary>Returns null if there is no such asset or it has another type.</summary>
    public T? Find<T>(AssetRef<T> id) where T : class => byId.GetValueOrDefault(id.Id) as T;

    public T? Find<T>(string name) where T : class => byId.GetValueOrDefault(AssetId.Of(name)) as T;

    public IEnumerable<T> All<T>() where T : Asset => byId.Values.OfType<T>();

    ~Assets() => NativeMemory.Free(memory);
}
