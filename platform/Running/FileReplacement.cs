namespace Velmora.Running;

/// <summary>Replaces files that must not be lost.</summary>
public static class FileReplacement
{
    /// <summary>
    /// Puts a finished file in the place of another one. After a crash or a power cut, the place has the old file or
    /// the new one. Without the flush, it could have an empty one, because some file systems write names first.
    /// </summary>
    /// <param name="replacedFile">Where the old file goes; null to delete it.</param>
    public static void Commit(string newFile, string file, string? replacedFile = null)
    {
        Flush(newFile);
        if (replacedFile != null) File.Replace(newFile, file, replacedFile);
        else File.Move(newFile, file, overwrite: true);
    }

    /// <summary>
    /// Returns a name that no file has. An earlier damaged file must not be replaced, because it may contain more.
    /// </summary>
    public static string FindFreeName(string name)
    {
        string freeName = name;
        for (int i = 2; Path.Exists(freeName); i++) freeName = $"{name}-{i}";
        return freeName;
    }

    /// <summary>Waits until a file is on the disk.</summary>
    public static void Flush(string file)
    {
        using var stream = new FileStream(file, FileMode.Open, FileAccess.ReadWrite, FileShare.ReadWrite);
        stream.Flush(flushToDisk: true);
    }
}
