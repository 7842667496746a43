using System.Globalization;
using System.Text;

namespace Velmora.Running;

/// <summary>Something that the person at the keyboard can mend: one line, exit code 2.</summary>
public class UsageException(string message) : Exception(message);

/// <summary>Somebody has asked for --help: the options, for the screen.</summary>
public sealed class HelpException(string text) : UsageException(text);

/// <summary>
/// What a program was started with: words, and options of the form --name value. Asking for one declares it, with a sentence for
/// the help. What nobody has asked for is a mistake, see <see cref="End"/>.
/// </summary>
public sealed class Options
{
    readonly Dictionary<string, string> given = [];
    readonly Queue<string> words = new();
    readonly List<(string Option, string Does)> known = [];

    readonly Func<string, string?> usual;

    /// <param name="usual">what an option says that isn't given; without it, nothing</param>
    public Options(IEnumerable<string> args, Func<string, string?>? usual = null)
    {
        this.usual = usual ?? (static _ => null);
        var rest = new Queue<string>(args);
        while (rest.TryDequeue(out var word))
            if (!word.StartsWith("--")) words.Enqueue(word);
            else if (!given.TryAdd(word[2..], rest.TryPeek(out var next) && !next.StartsWith("--") ? rest.Dequeue() : ""))
                throw new UsageException($"{word} stands there twice");
    }

    /// <param name="does">for the help, which is silent of options without it: programs of ours start each other with them</param>
    public string? Text(string name, string does = "")
    {
        known.Add(($"--{name} {name.ToUpperInvariant()}", does));
        return !given.Remove(name, out var value) ? usual(name) : value.Length > 0 ? value : throw new UsageException($"--{name} needs a value");
    }

    /// <summary>A file that is written at the end; that it can't be shall be known before the work.</summary>
    public string? NewFile(string name, string does = "")
    {
        if (Text(name, does) is not { } path) return null;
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

    public bool Flag(string name, string does = "")
    {
        known.Add(("--" + name, does));
        return given.Remove(name, out var value) && (value.Length == 0 ? true : throw new UsageException($"--{name} takes no value"));
    }

    public int Number(string name, int otherwise, int least = 0, int most = int.MaxValue, string does = "")
    {
        string? text = Text(name);
        known[^1] = ($"--{name} N", does.Length == 0 ? "" : $"{does} ({otherwise})");
        if (text == null) return otherwise;
        if (!int.TryParse(text, NumberStyles.AllowLeadingSign, CultureInfo.InvariantCulture, out int value))
            throw new UsageException($"--{name} needs a whole number, not {text}");
        if (value < least || value > most) throw new UsageException($"--{name} goes from {least} to {most}, not {value}");
        return value;
    }

    public string? Word() => words.TryDequeue(out var word) ? word : null;

    /// <summary>All words that are left.</summary>
    public string[] Words()
    {
        string[] all = [.. words];
        words.Clear();
        return all;
    }

    /// <summary>Call it when all options have been asked for.</summary>
    public void End()
    {
        if (given.ContainsKey("help")) throw new HelpException(Help);
        if (words.TryPeek(out var word)) throw new UsageException($"nobody knows what to do with {word}");
        if (given.Count > 0) throw new UsageException($"there is no option --{given.Keys.First()}; there are\n{Help}");
    }

    string Help
    {
        get
        {
            var text = new StringBuilder();
            var told = known.Where(static one => one.Does.Length > 0).ToArray();
            foreach (var (option, does) in told)
                text.Append("  ").Append(option.PadRight(told.Max(static one => one.Option.Length))).Append("  ").AppendLine(does);
            return text.ToString().TrimEnd();
        }
    }
}
