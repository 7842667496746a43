using System.Runtime.InteropServices;
using Velmora.Running;

namespace Velmora.Screen.Window;

/// <summary>
/// The language of the player's system. .NET doesn't know it, because the game uses the same culture on every machine.
/// </summary>
public static unsafe class SystemLanguage
{
    /// <summary>Returns pairs of language and country. An empty pair marks the end.</summary>
    [DllImport("SDL2")] static extern nint* SDL_GetPreferredLocales();
    [DllImport("SDL2")] static extern void SDL_free(void* memory);

    /// <summary>Returns the first of the player's preferred languages that the game supports, or English.</summary>
    public static string Find()
    {
        // SDL only reads LANG. These two variables override it.
        var overrides = new[] { "LC_ALL", "LC_MESSAGES" }.Select(Environment.GetEnvironmentVariable);
        if (overrides.FirstOrDefault(static locale => locale is { Length: > 0 }) is { } setting)
            return ChooseLanguage([setting]);
        SdlInput.FindLibrary();
        var locales = SDL_GetPreferredLocales();
        var names = new List<string>();
        for (var pair = locales; pair != null && pair[0] != 0; pair += 2)
            names.Add(Marshal.PtrToStringUTF8(pair[0]) + "_" + Marshal.PtrToStringUTF8(pair[1]));
        SDL_free(locales);
        return ChooseLanguage(names);
    }

    /// <param name="locales">as systems write them, such as "pt_BR", "zh-Hant_TW" or "es_"</param>
    public static string ChooseLanguage(IEnumerable<string> locales) =>
        locales.Select(ChooseLanguage).FirstOrDefault(static language => language != null) ?? "en";

    static string? ChooseLanguage(string locale)
    {
        var parts = locale.Split('_', '-', '.');
        if (parts[0] == "zh") return parts.Any(static p => p is "Hant" or "TW" or "HK" or "MO") ? "zh-TW" : "zh-CN";
        return TextTable.Languages.Contains(parts[0]) ? parts[0] : null;
    }
}
