using Velmora.Running;

namespace Velmora.Server;

/// <summary>What an operator sets for good, in a file that no update replaces. systemd reads it, too: it may belong to root alone.</summary>
static class ServerSettings
{
    const string File = "server.conf", Prefix = "VELMORA_";

    static readonly string[] names = ["database", "host", "port"];

    public const string Usage = """
        The first three can also stand in /etc/velmora/server.conf, as VELMORA_HOST=cats.example, or in the environment.
        """;

    /// <summary>The environment first: there stands what systemd has read.</summary>
    public static Func<string, string?> Read()
    {
        var set = names.ToDictionary(static name => name, static name => Environment.GetEnvironmentVariable(Prefix + name.ToUpperInvariant()));
        if (set["port"]?.Contains("://") == true) set["port"] = null;            // so clusters of containers tell each other of a service called "velmora"
        if (HomePath.OfSettings(File) is { } file)
            try { Read(file, set); }
            catch (UnauthorizedAccessException) when (set.Values.Any(static value => value != null)) { }
        return name => set.GetValueOrDefault(name) is { Length: > 0 } value ? value : null;
    }

    static void Read(string file, Dictionary<string, string?> set)
    {
        string[] lines = System.IO.File.ReadAllLines(file);
        for (int i = 0; i < lines.Length; i++)
        {
            string line = lines[i].Trim();
            if (line.Length == 0 || line[0] is '#' or ';') continue;
            string name = line.Split('=')[0].Trim().ToLowerInvariant().Replace(Prefix.ToLowerInvariant(), "");
            if (!line.Contains('=') || !names.Contains(name))
                throw new UsageException($"{file}:{i + 1}: nobody knows what {line.Split('=')[0]} is; there are {string.Join(", ",
                    names.Select(static name => $"{Prefix}{name.ToUpperInvariant()}=…"))}");
            string value = line[(line.IndexOf('=') + 1)..].Trim();
            set[name] ??= value is ['"', .., '"'] ? value[1..^1] : value;              // a password may end with one of its own
        }
    }

    /// <summary>
    /// Where a file lies of which nobody has said it: where the server was started, but not in the program's own folder, as an update replaces that.
    /// What has always been there stays.
    /// </summary>
    public static string Place(string name)
    {
        bool isProgram = Path.TrimEndingDirectorySeparator(AppContext.BaseDirectory) == Path.TrimEndingDirectorySeparator(Environment.CurrentDirectory);
        return isProgram && !Path.Exists(name) ? HomePath.Of("server", name) : name;
    }
}
