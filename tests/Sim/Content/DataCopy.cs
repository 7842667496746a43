namespace Velmora.Sim.Tests;

/// <summary>
/// A copy of the game's data that a test can break. It consists of symbolic links; only changed files are really
/// copied.
/// </summary>
sealed class DataCopy : IDisposable
{
    public DataCopy(string data)
    {
        Directory.Delete(Root);
        Directory.CreateSymbolicLink(Root, data);
    }

    public string Root { get; } = Directory.CreateTempSubdirectory("velmora").FullName;

    /// <summary>Replaces the first occurrence of a text, and returns its line.</summary>
    public int Replace(string file, string oldText, string newText)
    {
        string path = CopyFile(file);
        string content = File.ReadAllText(path);
        int start = content.IndexOf(oldText, StringComparison.Ordinal);
        Assert.True(start >= 0, $"{file} has no {oldText}");
        File.Delete(path);
        File.WriteAllText(path, content[..start] + newText + content[(start + oldText.Length)..]);
        return content[..start].Count(c => c == '\n') + 1;
    }

    /// <summary>Returns the path for a file that doesn't exist yet.</summary>
    public string GetNewPath(string file) => CopyFile(file);

    public void Delete(string file) => File.Delete(CopyFile(file));

    /// <summary>Replaces the linked folders on the way to a file with real ones that contain links.</summary>
    string CopyFile(string file)
    {
        string path = Root;
        foreach (string step in file.Split('/'))
        {
            if (new DirectoryInfo(path).LinkTarget is { } original)
            {
                Directory.Delete(path);
                Directory.CreateDirectory(path);
                foreach (string entry in Directory.EnumerateFileSystemEntries(original))
                {
                    string link = Path.Combine(path, Path.GetFileName(entry));
                    if (Directory.Exists(entry)) Directory.CreateSymbolicLink(link, entry);
                    else File.CreateSymbolicLink(link, entry);
                }
            }
            path = Path.Combine(path, step);
        }
        return path;
    }

    public void Dispose() => Directory.Delete(Root, recursive: true);
}
