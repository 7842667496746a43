namespace Velmora.Rules;

/// <summary>What a player has set up for himself. It comes along to each of his devices.</summary>
public sealed class Custom : IRow
{
    public static string Class => "CustomForm";

    /// <summary>His item builds, by the hero's name.</summary>
    public Dictionary<string, string> preparation = [];

    /// <summary>Where the buttons of a match lie, by the button's name.</summary>
    public Dictionary<string, string> customLayout = [];

    /// <summary>Settings that are numbers. This version leaves them to the device and keeps what others have written here.</summary>
    public Dictionary<string, float> internalSetting = [];
}
