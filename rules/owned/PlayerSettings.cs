namespace Velmora.Rules;

/// <summary>A player's own settings. They are the same on all of the player's devices.</summary>
public sealed class PlayerSettings : IRow
{
    public static string Class => "CustomForm";

    /// <summary>Equipment builds, by the hero's name.</summary>
    public Dictionary<string, string> preparation = [];

    /// <summary>Positions of the buttons in a match, by the button's name.</summary>
    public Dictionary<string, string> customLayout = [];

    /// <summary>
    /// Numeric settings that other versions have saved. This version doesn't change them, and stores its own on the
    /// device.
    /// </summary>
    public Dictionary<string, float> internalSetting = [];
}
