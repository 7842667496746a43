using Velmora.Client.Heroes;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Finds the pictures of heroes.</summary>
public static class HeroLooks
{
    static readonly Lazy<Dictionary<long, string>> folders = new(static () =>
    {
        var folders = new Dictionary<long, string>();
        foreach (var hero in GameData.Heroes)
        {
            folders[hero.Prototype.Id] = hero.Folder;
            for (int i = 0; i < hero.Skins.Length; i++) folders[hero.Skins[i].Prototype.Id] = Wardrobe.Picture(hero, i + 1);
        }
        return folders;
    });

    /// <summary>The name of a prototype's look: a hero's folder, with a number behind it for a skin; null for no hero.</summary>
    public static string? Of(long prototype) => folders.Value.GetValueOrDefault(prototype);

    public static string FolderOf(EntityRef hero) =>
        MatchSimulation.Predicted is { } frame && frame.Has<View>(hero) ? Of(frame.Get<View>(hero).Prototype.Id) ?? "cat" : "cat";

    /// <param name="skill">0 to 2, or 3: the passive one</param>
    public static string OfSkill(HeroInfo hero, int skill) => $"skill/{hero.Folder}_{(skill < 3 ? skill + 1 : "p")}";

    /// <summary>Voice and skills are the same in every skin.</summary>
    public static string WithoutSkin(string folder) => folder.Split('_')[0];

    /// <summary>What ends the names of effects that look different in the skin of whose they are.</summary>
    public static string SkinOf(string folder) => folder.IndexOf('_') is > 0 and var at ? folder[at..] : "";

    /// <summary>What the game tells of this hero and his skills, whatever he wears.</summary>
    public static HeroInfo? InfoOf(EntityRef hero)
    {
        string folder = WithoutSkin(FolderOf(hero));
        return Array.Find(GameData.Heroes, info => info.Folder == folder);
    }
}
