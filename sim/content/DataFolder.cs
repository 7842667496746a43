using System.Collections.Concurrent;
using System.Text;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// The game's data files. A name in a file refers to the file's own folder: "claw" in heroes/huamulan means
/// "heroes/huamulan/claw". A name with a slash is relative to the data folder.
/// </summary>
/// <param name="textsByPath">
/// texts of the files by path, to use in place of a folder; see <see cref="Content.GetSharedFiles"/>
/// </param>
public sealed class DataFolder(string root, IReadOnlyDictionary<string, string>? textsByPath = null) : IDataReader
{
    readonly ConcurrentDictionary<string, DataNode> files = [];
    readonly ConcurrentDictionary<string, bool> requestedPaths = [];

    public string Root { get; } = root;

    public Assets Assets { get; } = new();

    /// <summary>Paths of the existing files that have been requested.</summary>
    public IEnumerable<string> RequestedFiles => requestedPaths.Keys.Order(StringComparer.Ordinal);

    /// <summary>Errors in the data, each with file, line and fix.</summary>
    public List<string> Errors { get; } = [];

    /// <summary>
    /// Returns the folder named by VELMORA_DATA. Without it, searches the program's folder, the working directory and
    /// the folders above them.
    /// </summary>
    public static string Find()
    {
        if (Environment.GetEnvironmentVariable("VELMORA_DATA") is { Length: > 0 } customFolder) return customFolder;
        foreach (string start in (string[])[AppContext.BaseDirectory, Environment.CurrentDirectory])
            for (var folder = new DirectoryInfo(start); folder != null; folder = folder.Parent)
                if (File.Exists(Path.Combine(folder.FullName, "data", "heroes", "order.json")))
                    return Path.Combine(folder.FullName, "data");
        throw new DataException($"no data folder in {AppContext.BaseDirectory} or above it; "
            + "copy the game's data there");
    }

    /// <param name="path">relative to the data folder, such as "heroes/order.json"</param>
    public DataNode Read(string path)
    {
        requestedPaths[path] = true;
        return Parse(path);
    }

    DataNode Parse(string path)
    {
        if (files.TryGetValue(path, out var parsedNode)) return parsedNode;
        if (!Exists(path)) throw new DataException($"data/{path}:1: the file is missing");
        byte[] bytes = textsByPath != null ? Encoding.UTF8.GetBytes(textsByPath[path])
            : File.ReadAllBytes(Path.Combine(Root, path));
        var node = DataNode.Parse("data/" + path, bytes);
        files[path] = node;
        return node;
    }

    bool Exists(string path) => textsByPath?.ContainsKey(path) ?? File.Exists(Path.Combine(Root, path));

    /// <summary>
    /// Reads all files, and reports those that can't be read. Returns false if any file can't be read.
    /// </summary>
    public bool ReadAll()
    {
        var paths = textsByPath?.Keys ?? Directory.EnumerateFiles(Root, "*.json", SearchOption.AllDirectories)
            .Select(file => Path.GetRelativePath(Root, file).Replace('\\', '/'));
        Parallel.ForEach(paths.Where(static path => path.EndsWith(".json")), path =>
        {
            try { Parse(path); }
            catch (DataException exception) { lock (Errors) Errors.Add(exception.Message); }
        });
        Errors.Sort(StringComparer.Ordinal);
        return Errors.Count == 0;
    }

    /// <summary>Returns whether a file exists. It then counts as requested.</summary>
    public bool Has(string path)
    {
        if (!Exists(path)) return false;
        requestedPaths[path] = true;
        return true;
    }

    /// <summary>
    /// Returns whether a file exists. If it doesn't, reports an error at the place that refers to it.
    /// </summary>
    public bool RequireFile(DataNode node, string path)
    {
        if (!Has(path)) ReportError(node, $"data/{path} is missing; copy a file of the same kind and change it");
        return Has(path);
    }

    public void ReportError(DataNode node, string fix)
    {
        lock (Errors) Errors.Add($"{node}: {fix}");
    }

    /// <summary>Returns a name relative to the data folder.</summary>
    public static string FullName(string name, DataNode node) =>
        name.Contains('/') ? name : node.File["data/".Length..node.File.LastIndexOf('/')] + "/" + name;

    public long Resolve(string name, Type assetClass, DataNode node)
    {
        string fullName = FullName(name, node);
        if (Assets.Find<Asset>(fullName) is { } asset && assetClass.IsInstanceOfType(asset)) return asset.Id;
        if (assetClass == typeof(AudioPlaybackData) && Has(fullName + ".ogg"))
        {
            if (Assets.Find<Asset>(fullName) == null) return Assets.Add(fullName, new AudioPlaybackData()).Id;
            ReportError(node, $"{fullName} is also the name of a prototype; rename the sound");
            return 0;
        }
        ReportError(node, $"there is no {Describe(assetClass)} {fullName}{Suggest(fullName, assetClass)}");
        return 0;
    }

    static string Describe(Type assetClass)
    {
        if (assetClass == typeof(EntityPrototype)) return "prototype";
        return assetClass == typeof(AudioPlaybackData) ? "sound" : assetClass.Name;
    }

    string Suggest(string name, Type assetClass)
    {
        string folder = name[..(name.LastIndexOf('/') + 1)];
        string[] names = [.. Assets.All<Asset>()
            .Where(a => assetClass.IsInstanceOfType(a) && a.Name.StartsWith(folder))
            .Select(a => a.Name[folder.Length..]).Order()];
        return names.Length == 0 ? "" : $"; {folder} has {string.Join(", ", names)}";
    }
}
