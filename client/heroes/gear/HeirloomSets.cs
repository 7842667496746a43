using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>The heirlooms, the set that each hero wears, and what a set adds to the hero.</summary>
public static class HeirloomSets
{
    public const int SlotCount = Heirlooms.SlotCount;

    static readonly IReadOnlyDictionary<int, InheritInfoAsset> pieces = new SortedDictionary<int, InheritInfoAsset>(
        GameData.Content.Assets.All<InheritInfoAsset>().ToDictionary(piece => piece.PieceId));

    static UserManager Player => UserManager.Instance;

    public static InheritInfoAsset? FindHeirloom(int id) => pieces.GetValueOrDefault(id);

    /// <summary>Returns all heirlooms for a slot, the most common first.</summary>
    public static IEnumerable<InheritInfoAsset> GetHeirlooms(InheritType type) =>
        pieces.Values.Where(piece => piece.Type == type);

    public static IEnumerable<InheritInfoAsset> GetHeirlooms(InheritQuality quality) =>
        pieces.Values.Where(piece => piece.Quality == quality);

    /// <summary>Returns the level and the parts of an heirloom; null if the player doesn't own it.</summary>
    public static InheritInfo? FindOwned(int id) => Player.Heirlooms.infos.Find(heirloom => heirloom.id == id);

    // ---- the set that a hero wears

    /// <summary>
    /// Returns the index of the set that the hero wears, which this device stores; 0 if there is no such set.
    /// </summary>
    public static int GetSelectedSet(string hero, Preferences preferences) =>
        preferences.GetInt("inherit-" + hero) is > 0 and var page && page < Player.Heirlooms.inheritPageInfos.Count
            ? page : 0;

    public static void SelectSet(string hero, int page, Preferences preferences) =>
        preferences.SetInt("inherit-" + hero, page);

    /// <summary>
    /// Returns the name that the player has given to a set, or a default name such as "传承页2". Default names are
    /// translated, even if they were stored in another language.
    /// </summary>
    public static string GetName(InheritPage page)
    {
        const string term = "传承页";
        string name = page.name, localizedTerm = MenuManager.Localization(term);
        if (name == "") return localizedTerm + (Player.Heirlooms.inheritPageInfos.IndexOf(page) + 1);
        var defaultPrefix = LocalizationUtil.Table?.FindAll(term)
            .FirstOrDefault(word => name.StartsWith(word, StringComparison.Ordinal)
                && int.TryParse(name.AsSpan(word.Length), out _));
        return defaultPrefix != null ? localizedTerm + name[defaultPrefix.Length..]
            : Screen.Text.RichText.Escape(name).Replace(term, localizedTerm);
    }

    // ---- value

    /// <summary>Returns the level of a set.</summary>
    /// <param name="ids">the heirlooms of the set</param>
    /// <param name="totals">the sums of their attributes</param>
    public static int GetInheritPageInfo(IReadOnlyList<int> ids, out List<AttributeInfo> totals) =>
        Heirlooms.SumAttributes(ids, Player.Heirlooms.infos, pieces, out totals);
}
