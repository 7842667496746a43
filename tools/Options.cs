using System.Globalization;

namespace Velmora.Tools;

/// <summary>Something that the person at the keyboard can mend: one line, exit code 2.</summary>
sealed class UsageException(string message) : Exception(message);

/// <summary>Options of the form --name value. What nobody has asked for is a mistake, see <see cref="End"/>.</summary>
sealed class Options
{
    readonly Dictionary<string, string> given = [];
    readonly Queue<string> words = new();

    public Options(IEnumerable<string> args)
    {
        var rest = new Queue<string>(args);
        while (rest.TryDequeue(out var word))
            if (!word.StartsWith("--")) words.Enqueue(word);
            else if (!given.TryAdd(word[2..], rest.TryPeek(out var next) && !next.StartsWith("--") ? rest.Dequeue() : ""))
                throw new UsageException($"{word} stands there twice");
    }

    public string? Text(string name) => given.Remove(name, out var value)
        ? value.Length > 0 ? value : throw new UsageException($"--{name} needs a value")
        : null;

    /// <summary>A file that is written at the end; that it can't be shall be known before the work.</summary>
    public string? NewFile(string name)
    {
        if (Text(name) is not { } path) return null;
        try
        {
            bool isNew = !File.Exists(path);
            File.Open(path, FileMode.OpenOrCreate, FileAccess.Write).Dispose();
            if (isNew) File.Delete(path);
            return path;
        }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException)
        {
            throw new UsageException($"--{name} {path} can't be written: {fault.Message}");
        }
    }

    public bool Flag(string name) => given.Remove(name, out var value)
        && (value.Length == 0 ? true : throw new UsageException($"--{name} takes no value"));

    public int Number(string name, int otherwise, int least = 0, int most = int.MaxValue)
    {
        if (Text(name) is not { } text) return otherwise;
        if (!int.TryParse(text, NumberStyles.AllowLeadingSign, CultureInfo.InvariantCulture, out int value))
            throw new UsageException($"--{name} needs a whole number, not {text}");
        if (value < least || value > most) throw new UsageException($"--{name} goes from {least} to {most}, not {value}");
        return value;
    }

    public string? Word() => words.TryDequeue(out var word) ? word : null;

    /// <summary>Call it when all options have been asked for.</summary>
    public void End()
    {
        if (words.TryPeek(out var word)) throw new UsageException($"nobody knows what to do with {word}");
        if (given.Count > 0) throw new UsageException($"there is no option --{given.Keys.First()}");
    }
}
