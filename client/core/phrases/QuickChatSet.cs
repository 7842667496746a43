using System.Globalization;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// The phrases or emoticons that a player can send in a match with one tap, in the player's order. Stored on this
/// device.
/// </summary>
/// <param name="key">the preference that stores the IDs, each followed by "&amp;"</param>
/// <param name="places">maximum number of entries</param>
/// <param name="defaultIds">IDs for players who haven't chosen any yet</param>
/// <param name="isKnown">returns whether this version of the client has the phrase or emoticon with this ID</param>
public sealed class QuickChatSet(string key, int places, int[] defaultIds, Predicate<int> isKnown)
{
    /// <summary>The phrases. The ID of a phrase is its index in this list.</summary>
    public static readonly string[] quickMessageString =
    [
        "666", "冷静别上头", "我的失误了", "没事不急", "等我复活再团", "打团请保护我", "别团等人齐", "小心草丛",
        "清理兵线", "状态不好撤退", "猥琐发育", "进攻敌方防御塔", "集合埋伏", "优先推塔", "精彩的比赛",
    ];

    public static readonly QuickChatSet
        Messages = new("local_quick_message_ids", 15, [.. Enumerable.Range(0, quickMessageString.Length)],
            id => id < quickMessageString.Length),
        Emoticons = new("local_emoticon_ids", 10, [], id => EmoticonList.GetEmoticonInfo(id) != null);

    public int Places => places;
    public IReadOnlyList<int> Defaults => defaultIds;

    /// <summary>Returns the stored IDs. Invalid and unknown ones are left out.</summary>
    public List<int> Read(Preferences preferences)
    {
        if (!preferences.Has(key)) return [.. defaultIds];
        var ids = new List<int>();
        foreach (string part in preferences.GetText(key).Split('&'))
            if (int.TryParse(part, NumberStyles.None, CultureInfo.InvariantCulture, out int id) && isKnown(id))
                ids.Add(id);
        return ids;
    }

    /// <param name="ids">negative IDs stand for empty places</param>
    public void Store(Preferences preferences, IEnumerable<int> ids)
    {
        var texts = ids.Where(id => id >= 0).Select(id => id.ToString(CultureInfo.InvariantCulture) + "&");
        preferences.SetText(key, string.Concat(texts));
    }
}
