using System.Globalization;
using System.Text;

namespace Velmora.Running;

/// <summary>A mistake that the user can correct. The program prints one line and exits with code 2.</summary>
public class UsageException(string message) : Exception(message);

/// <summary>Thrown for --help, with the text to print.</summary>
public sealed class HelpException(string text) : UsageException(text);

/// <summary>
/// The command line of a program: arguments, and options of the form --name value. When the program reads an option, it
/// also gives the description for the help. Options that the program never reads are errors, see
/// <see cref="RejectUnknown"/>. With --help, everything else is ignored, so the help is printed despite other mistakes.
/// </summary>
public sealed class CommandLineOptions
{
    readonly Dictionary<string, string> values = [];
    readonly Queue<string> words = new();
    readonly List<(string Option, string Description)> options = [];

    readonly Func<string, string?> getDefault;
    readonly bool isHelpWanted;

    /// <param name="getDefault">Returns the default of an option, or null if it has none.</param>
    public CommandLineOptions(IEnumerable<string> args, Func<string, string?>? getDefault = null)
    {
        string[] arguments = [.. args];
        isHelpWanted = arguments.Contains("--help");
        this.getDefault = getDefault == null || isHelpWanted ? static _ => null : getDefault;
        var remaining = new Queue<string>(isHelpWanted ? [] : arguments);
        while (remaining.TryDequeue(out var word))
        {
            if (!word.StartsWith("--"))
            {
                words.Enqueue(word);
                continue;
            }
            bool hasValue = remaining.TryPeek(out var next) && !next.StartsWith("--");
            string value = hasValue ? remaining.Dequeue() : "";
            if (!values.TryAdd(word[2..], value)) throw new UsageException($"{word} is given twice");
        }
    }

    /// <param name="description">
    /// The description for the help. Options without a description are hidden, because only our own programs use them.
    /// </param>
    public string? GetText(string name, string description = "")
    {
        options.Add(($"--{name} {name.ToUpperInvariant()}", description));
        if (!values.Remove(name, out var value)) return getDefault(name);
        if (value.Length == 0) throw new UsageException($"--{name} needs a value");
        return value;
    }

    /// <summary>Reads the path of an output file, and fails at once if the file can't be written.</summary>
    public string? GetOutputFile(string name, string description = "")
    {
        if (GetText(name, description) is not { } path) return null;
        try
        {
            bool isNew = !File.Exists(path);
            File.Open(path, FileMode.OpenOrCreate, FileAccess.Write).Dispose();
            if (isNew) File.Delete(path);
            return path;
        }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException)
        {
            throw new UsageException($"--{name} {path} can't be written: {exception.Message}");
        }
    }

    public bool HasFlag(string name, string description = "")
    {
        options.Add(("--" + name, description));
        if (!values.Remove(name, out var value)) return false;
        if (value.Length > 0) throw new UsageException($"--{name} takes no value");
        return true;
    }

    public int GetNumber(string name, int defaultValue, int min = 0, int max = int.MaxValue, string description = "")
    {
        string? text = GetText(name);
        // Replaces the description that GetText has added.
        options[^1] = ($"--{name} N", description.Length == 0 ? "" : $"{description} (default: {defaultValue})");
        if (text == null) return defaultValue;
        if (!int.TryParse(text, NumberStyles.AllowLeadingSign, CultureInfo.InvariantCulture, out int value))
            throw new UsageException($"--{name} needs a whole number, not {text}");
        if (value < min || value > max) throw new UsageException($"--{name} must be from {min} to {max}, not {value}");
        return value;
    }

    /// <summary>Returns the next argument that isn't an option, or null.</summary>
    /// <param name="name">the argument's name in the help, such as WORD</param>
    public string? NextArgument(string name = "", string description = "")
    {
        options.Add(($"[{name}]", description));
        return words.TryDequeue(out var word) ? word : null;
    }

    /// <summary>Reads a number that must be given.</summary>
    public int GetRequiredNumber(string name, int min, int max, string description)
    {
        string? word = NextArgument();
        options[^1] = (name, $"{description}, from {min} to {max}");    // replaces what NextArgument has added
        if (isHelpWanted) return min;
        if (int.TryParse(word, CultureInfo.InvariantCulture, out int value) && value >= min && value <= max)
            return value;
        throw new UsageException($"the {description} must come first, from {min} to {max}. --help lists the options");
    }

    /// <summary>Returns all remaining arguments that aren't options.</summary>
    public string[] RemainingArguments()
    {
        string[] remaining = [.. words];
        words.Clear();
        return remaining;
    }

    /// <summary>Reports unknown arguments, or prints the help. Call it after reading all options.</summary>
    public void RejectUnknown()
    {
        if (isHelpWanted) throw new HelpException(Help);
        if (words.TryPeek(out var word)) throw new UsageException($"unexpected argument: {word}");
        if (values.Count > 0) throw new UsageException($"unknown option --{values.Keys.First()}. Options:\n{Help}");
    }

    string Help
    {
        get
        {
            var text = new StringBuilder();
            var described = options.Where(static option => option.Description.Length > 0).ToArray();
            int width = described.Select(static option => option.Option.Length).DefaultIfEmpty().Max();
            foreach (var (option, description) in described)
                text.Append("  ").Append(option.PadRight(width)).Append("  ").AppendLine(description);
            return text.ToString().TrimEnd();
        }
    }
}
