namespace Velmora.Screen.Storage;

/// <summary>Where the game keeps what belongs to this device's user.</summary>
public static class HomePath
{
    public static string Of(params ReadOnlySpan<string> parts) => Path.Combine(
        [Environment.GetFolderPath(Environment.SpecialFolder.ApplicationData, Environment.SpecialFolderOption.DoNotVerify), "velmora", .. parts]);
}
