namespace Velmora.Client;

/// <summary>The signed-in player. Created on first use, it lives as long as the program.</summary>
public sealed partial class UserManager
{
    static UserManager? instance;

    public static UserManager Instance => instance ??= new();

    public string ObjectId = "local";

    /// <summary>Has hardly played yet.</summary>
    public bool isRookie;

    /// <summary>Own item builds, by the hero's name.</summary>
    public readonly Dictionary<string, string> preparation = [];

    /// <summary>The menu's tutorial is done.</summary>
    public bool isCompletedNoviceGuidance = true;
}
