namespace Velmora.Running;

/// <summary>Where the game keeps what belongs to this device's user.</summary>
public static class HomePath
{
    public static string Of(params ReadOnlySpan<string> parts) => Path.Combine(
        [Environment.GetFolderPath(Environment.SpecialFolder.ApplicationData, Environment.SpecialFolderOption.DoNotVerify), "velmora", .. parts]);

    /// <summary>
    /// What somebody has set on this machine, for himself or for all who use it, services among them. An update replaces the program's folder, so
    /// it doesn't lie there. Null: he has set nothing.
    /// </summary>
    /// <param name="name">of the file</param>
    public static string? OfSettings(string name) => new[] { Of(name), Path.Combine(ofMachine, name) }.FirstOrDefault(File.Exists);

    static readonly string ofMachine = !OperatingSystem.IsWindows() ? "/etc/velmora"
        : Path.Combine(Environment.GetFolderPath(Environment.SpecialFolder.CommonApplicationData), "velmora");
}
