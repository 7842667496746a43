namespace Velmora.Running;

/// <summary>The folder for the files of this device's user.</summary>
public static class UserFolder
{
    public static string Combine(params ReadOnlySpan<string> parts)
    {
        string applicationData = Environment.GetFolderPath(
            Environment.SpecialFolder.ApplicationData, Environment.SpecialFolderOption.DoNotVerify);
        return Path.Combine([applicationData, "velmora", .. parts]);
    }

    /// <summary>
    /// Returns the path of a settings file: the file of this user, otherwise the one for all users of the device, or
    /// null if neither exists. The files aren't in the program's folder, because updates replace that folder.
    /// </summary>
    /// <param name="name">The file's name.</param>
    public static string? FindSettings(string name) =>
        new[] { Combine(name), Path.Combine(machineFolder, name) }.FirstOrDefault(File.Exists);

    static readonly string machineFolder = !OperatingSystem.IsWindows() ? "/etc/velmora"
        : Path.Combine(Environment.GetFolderPath(Environment.SpecialFolder.CommonApplicationData), "velmora");
}
