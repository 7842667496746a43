using Velmora.Client.Heroes;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Finds the drawings of heroes.</summary>
public static class HeroLooks
{
    /// <summary>The names of the drawings of heroes and their skins, by the ID of the prototype.</summary>
    static readonly Lazy<Dictionary<long, string>> drawingNames = new(static () =>
    {
        var names = new Dictionary<long, string>();
        foreach (var hero in GameData.Heroes)
        {
            names[hero.Prototype.Id] = hero.Folder;
            for (int i = 0; i < hero.Skins.Length; i++)
                names[hero.Skins[i].Prototype.Id] = HeroCollection.GetArtName(hero, i + 1);
        }
        return names;
    });

    /// <summary>
    /// Returns the name of a hero's drawing: the hero's folder, with a suffix for a skin. Null if the prototype isn't a
    /// hero.
    /// </summary>
    public static string? FindDrawing(long prototypeId) => drawingNames.Value.GetValueOrDefault(prototypeId);

    /// <summary>Returns the name of a hero's drawing; "cat" if the hero is unknown.</summary>
    public static string GetDrawing(EntityRef hero)
    {
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<View>(hero)) return "cat";
        return FindDrawing(frame.Get<View>(hero).Prototype.Id) ?? "cat";
    }

    /// <summary>Returns the name of a skill's icon.</summary>
    /// <param name="skill">0 to 2, or 3 for the passive skill</param>
    public static string GetSkillIcon(HeroInfo hero, int skill) =>
        $"skill/{hero.Folder}_{(skill < 3 ? skill + 1 : "p")}";

    /// <summary>Removes the skin from a drawing's name. Voices and skills are the same in every skin.</summary>
    public static string RemoveSkinSuffix(string drawing) => drawing.Split('_')[0];

    /// <summary>Returns the suffix for the skin, or "". Effects that differ in a skin have the same suffix.</summary>
    public static string GetSkinSuffix(string drawing) =>
        drawing.IndexOf('_') is > 0 and var suffixStart ? drawing[suffixStart..] : "";

    /// <summary>Returns the data of a hero, which is the same for all its skins.</summary>
    public static HeroInfo? FindInfo(EntityRef hero)
    {
        string folder = RemoveSkinSuffix(GetDrawing(hero));
        return Array.Find(GameData.Heroes, info => info.Folder == folder);
    }
}
