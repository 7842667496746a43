namespace Velmora.Rules;

/// <summary>What a player has set up for himself. It comes along to each of his devices.</summary>
public sealed class Custom : IRow
{
    public static string Class => "CustomForm";

    /// <summary>His item builds, by the hero's name.</summary>
    public Dictionary<string, string> preparation = [];

    /// <summary>Where the buttons of a match lie, by the button's name.</summary>
    public Dictionary<string, string> customLayout = [];
    public Dictionary<string, float> internalSetting = [];
}
