using Velmora.Running;

namespace Velmora.Server;

/// <summary>
/// The operator's settings file, which no update replaces. The file may be readable only for root, because systemd
/// reads it for the server.
/// </summary>
static class ServerSettings
{
    const string FileName = "server.conf", Prefix = "VELMORA_";

    static readonly string[] names = ["database", "host", "port"];

    public const string Usage = "--host, --port and --database can also be set in /etc/velmora/server.conf "
        + "or in the environment, for example VELMORA_HOST=cats.example.";

    /// <summary>
    /// Returns a function that finds settings by name. Environment variables override the file, because systemd puts
    /// the file's settings there.
    /// </summary>
    public static Func<string, string?> Read()
    {
        var values = names.ToDictionary(static name => name,
            static name => Environment.GetEnvironmentVariable(Prefix + name.ToUpperInvariant()));
        if (values["port"]?.Contains("://") == true) values["port"] = null;        // a URL that container platforms set
        if (UserFolder.FindSettings(FileName) is { } file)
            try { Read(file, values); }
            catch (UnauthorizedAccessException) when (values.Values.Any(static value => value != null)) { }
        return name => values.GetValueOrDefault(name) is { Length: > 0 } value ? value : null;
    }

    static void Read(string file, Dictionary<string, string?> values)
    {
        string[] lines = System.IO.File.ReadAllLines(file);
        for (int i = 0; i < lines.Length; i++)
        {
            string line = lines[i].Trim();
            if (line.Length == 0 || line[0] is '#' or ';') continue;
            string name = line.Split('=')[0].Trim().ToLowerInvariant().Replace(Prefix.ToLowerInvariant(), "");
            if (!line.Contains('=') || !names.Contains(name))
            {
                string knownSettings = string.Join(", ",
                    names.Select(static name => $"{Prefix}{name.ToUpperInvariant()}=…"));
                throw new UsageException(
                    $"{file}:{i + 1}: unknown setting {line.Split('=')[0]}. Known settings: {knownSettings}");
            }
            string value = line[(line.IndexOf('=') + 1)..].Trim();
            // Only remove a pair of quotes, because a password may end with a quote.
            values[name] ??= value is ['"', .., '"'] ? value[1..^1] : value;
        }
    }

    /// <summary>
    /// Returns the path of a file whose place isn't set: the folder in which the server was started. If that is the
    /// program's own folder, which updates replace, new files go to the settings folder instead.
    /// </summary>
    public static string GetDefaultPath(string name)
    {
        string program = Path.TrimEndingDirectorySeparator(AppContext.BaseDirectory);
        bool isProgram = program == Path.TrimEndingDirectorySeparator(Environment.CurrentDirectory);
        return isProgram && !Path.Exists(name) ? UserFolder.Combine("server", name) : name;
    }
}
