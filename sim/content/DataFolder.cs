using System.Collections.Concurrent;
using System.Text;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The game's data on disk. Names in a file mean what stands in the same folder: "claw" in heroes/huamulan is
/// "heroes/huamulan/claw"; with a slash a name counts from the top.
/// </summary>
/// <param name="pack">their texts by path in place of a folder: see <see cref="Content.Pack"/></param>
public sealed class DataFolder(string root, IReadOnlyDictionary<string, string>? pack = null) : IDataReader
{
    readonly ConcurrentDictionary<string, DataNode> files = [];
    readonly ConcurrentDictionary<string, bool> used = [];

    public string Root { get; } = root;

    public Assets Assets { get; } = new();

    /// <summary>The files that were asked for and are there.</summary>
    public IEnumerable<string> Used => used.Keys.Order(StringComparer.Ordinal);

    /// <summary>What is wrong, each with file, line and mend.</summary>
    public List<string> Complaints { get; } = [];

    /// <summary>The folder that VELMORA_DATA names, else the one beside the program, the work folder, or above them.</summary>
    public static string Find()
    {
        if (Environment.GetEnvironmentVariable("VELMORA_DATA") is { Length: > 0 } named) return named;
        foreach (string start in (string[])[AppContext.BaseDirectory, Environment.CurrentDirectory])
            for (var folder = new DirectoryInfo(start); folder != null; folder = folder.Parent)
                if (File.Exists(Path.Combine(folder.FullName, "data", "heroes", "order.json"))) return Path.Combine(folder.FullName, "data");
        throw new DataException($"there is no data folder beside {AppContext.BaseDirectory} or above it; copy the game's data there");
    }

    /// <param name="path">such as "heroes/order.json"</param>
    public DataNode Read(string path)
    {
        used[path] = true;
        return Parse(path);
    }

    DataNode Parse(string path)
    {
        if (files.TryGetValue(path, out var read)) return read;
        if (!IsThere(path)) throw new DataException($"data/{path}:1: the file is missing");
        return files[path] = DataNode.Parse("data/" + path, pack != null ? Encoding.UTF8.GetBytes(pack[path]) : File.ReadAllBytes(Path.Combine(Root, path)));
    }

    bool IsThere(string path) => pack?.ContainsKey(path) ?? File.Exists(Path.Combine(Root, path));

    /// <summary>Reads every file, and complains about each that can't be read. False: there are such.</summary>
    public bool ReadAll()
    {
        var all = pack?.Keys ?? Directory.EnumerateFiles(Root, "*.json", SearchOption.AllDirectories)
            .Select(file => Path.GetRelativePath(Root, file).Replace('\\', '/'));
        Parallel.ForEach(all.Where(static path => path.EndsWith(".json")), path =>
        {
            try { Parse(path); }
            catch (DataException fault) { lock (Complaints) Complaints.Add(fault.Message); }
        });
        Complaints.Sort(StringComparer.Ordinal);
        return Complaints.Count == 0;
    }

    public bool Has(string path)
    {
        return IsThere(path) && (used[path] = true);
    }

    /// <summary>Whether a file is there; complains where it is asked for when it isn't.</summary>
    public bool Need(DataNode at, string path)
    {
        if (!Has(path)) Complain(at, $"data/{path} is missing; make it");
        return Has(path);
    }

    public void Complain(DataNode at, string mend)
    {
        lock (Complaints) Complaints.Add($"{at}: {mend}");
    }

    /// <summary>A name as it counts from the top.</summary>
    public static string FullName(string name, DataNode at) =>
        name.Contains('/') ? name : at.File["data/".Length..at.File.LastIndexOf('/')] + "/" + name;

    public long Resolve(string name, Type assetClass, DataNode at)
    {
        string full = FullName(name, at);
        if (Assets.Find<Asset>(full) is { } asset && assetClass.IsInstanceOfType(asset)) return asset.Id;
        if (assetClass == typeof(AudioPlaybackData) && Has(full + ".ogg"))
        {
            if (Assets.Find<Asset>(full) == null) return Assets.Add(full, new AudioPlaybackData()).Id;
            Complain(at, $"{full} is the name of a prototype, too; give the sound another one");
            return 0;
        }
        Complain(at, $"there is no {Word(assetClass)} {full}{Suggest(full, assetClass)}");
        return 0;
    }

    static string Word(Type assetClass) =>
        assetClass == typeof(EntityPrototype) ? "prototype" : assetClass == typeof(AudioPlaybackData) ? "sound" : assetClass.Name;

    string Suggest(string name, Type assetClass)
    {
        string folder = name[..(name.LastIndexOf('/') + 1)];
        var near = Assets.All<Asset>().Where(a => assetClass.IsInstanceOfType(a) && a.Name.StartsWith(folder)).Select(a => a.Name[folder.Length..]).Order()
            .ToArray();
        return near.Length == 0 ? "" : $"; {folder} has {string.Join(", ", near)}";
    }
}
