namespace Velmora.Sim.Tests;

/// <summary>A copy of the game's data to break. Only the files that are read are copied; pictures and sounds are linked.</summary>
sealed class DataCopy : IDisposable
{
    public DataCopy(string data)
    {
        foreach (string file in Directory.EnumerateFiles(data, "*", SearchOption.AllDirectories))
        {
            string copy = Path.Combine(Root, Path.GetRelativePath(data, file));
            Directory.CreateDirectory(Path.GetDirectoryName(copy)!);
            if (file.EndsWith(".json") || file.EndsWith(".tsv")) File.Copy(file, copy);
            else File.CreateSymbolicLink(copy, file);
        }
    }

    public string Root { get; } = Directory.CreateTempSubdirectory("velmora").FullName;

    /// <summary>Changes the first place where a text stands, and tells its line.</summary>
    public int Replace(string file, string old, string text)
    {
        string path = Path.Combine(Root, file), all = File.ReadAllText(path);
        int at = all.IndexOf(old, StringComparison.Ordinal);
        Assert.True(at >= 0, $"{file} has no {old}");
        File.WriteAllText(path, all[..at] + text + all[(at + old.Length)..]);
        return all[..at].Count(c => c == '\n') + 1;
    }

    public void Dispose() => Directory.Delete(Root, recursive: true);
}
