using System.Globalization;
using System.Text;
using System.Text.RegularExpressions;

namespace Velmora.Rules;

/// <summary>What a player can be called.</summary>
public static partial class PlayerName
{
    const int Widest = 18, MostMarks = 2, Joiner = 0x200D;

    /// <summary>Letters that show nothing, though they count as some.</summary>
    static readonly int[] empty = [0x115F, 0x1160, 0x17B4, 0x17B5, 0x2800, 0x3164, 0xFFA0];

    public static string Cut(string? name) => Fit(name).Trim();

    /// <summary>
    /// As much of a name as there is room for, also while it is typed: a space at its end may be followed by a word. Characters are two wide,
    /// capitals one and a half, all others one.
    /// </summary>
    public static string Fit(string? name)
    {
        var kept = new StringBuilder();
        float width = 0;
        foreach (var rune in (name ?? "").EnumerateRunes())
        {
            if (width >= Widest) break;
            kept.Append(rune);
            width += rune.Value switch { >= 0x4E00 and <= 0x9FBB => 2, >= 'A' and <= 'Z' => 1.5f, _ => rune.Utf16SequenceLength };
        }
        return kept.ToString();
    }

    /// <summary>One letter that all can read is enough.</summary>
    public static bool IsReadable(string name) => Letter().IsMatch(name);

    /// <summary>
    /// Names are seen as they are written: no letter in them is invisible, turns others around or buries them, and none makes a name that
    /// looks like somebody else's.
    /// </summary>
    /// <returns>what the player reads; null: nothing is wrong with it</returns>
    public static string? Fault(string name)
    {
        Rune[] all = [.. name.EnumerateRunes()];
        int marks = 0;
        for (int i = 0; i < all.Length; i++)
        {
            var kind = Rune.GetUnicodeCategory(all[i]);
            bool isMark = kind is UnicodeCategory.NonSpacingMark or UnicodeCategory.EnclosingMark;
            marks = isMark ? marks + 1 : 0;
            if (kind is UnicodeCategory.SpaceSeparator && all[i].Value != ' ') return "昵称里的空格太宽或看不见，请换成普通空格";
            // a black cat is a cat joined to black
            bool isSeen = all[i].Value == Joiner ? i > 0 && i + 1 < all.Length && Rune.GetUnicodeCategory(all[i + 1]) == UnicodeCategory.OtherSymbol
                : isMark ? i > 0 && marks <= MostMarks
                : kind is not (UnicodeCategory.Control or UnicodeCategory.Format
                    or UnicodeCategory.PrivateUse or UnicodeCategory.OtherNotAssigned or UnicodeCategory.Surrogate)
                    && !empty.Contains(all[i].Value);
            if (!isSeen) return "昵称里有看不见的字符，请去掉";
        }
        return Word().Matches(name).Any(static word => Pretends(word.Value)) ? "昵称里有容易看错的字母，请换一个" : null;
    }

    /// <summary>It looks like one of Latin letters: those of other alphabets stand among these, or nothing shows whose they are.</summary>
    static bool Pretends(string word) => Alike().IsMatch(word) && (Latin().IsMatch(word) || !Unlike().IsMatch(word));

    [GeneratedRegex("[\u4E00-\u9FA5\u3400-\u4DffA-Za-z0-9]")] private static partial Regex Letter();
    [GeneratedRegex("[A-Za-z]")] private static partial Regex Latin();

    /// <summary>Letters, also those of two characters.</summary>
    [GeneratedRegex(@"[\p{L}\p{M}\p{Cs}]+")] private static partial Regex Word();

    /// <summary>Cyrillic and Greek ones.</summary>
    const string LikeLatin = "аеорсухіјѕһԁԛԝАВЕКМНОРСТУХІЈЅҺԀԚԜαγικνορτυχΑΒΕΖΗΙΚΜΝΟΡΤΥΧ";

    /// <summary>With whole alphabets that look so, wide letters, and those of formulas.</summary>
    [GeneratedRegex("[" + LikeLatin + @"\u13A0-\u13FF\u2C80-\u2CFF\uA4D0-\uA4FF\uAB70-\uABBF\uFF21-\uFF3A\uFF41-\uFF5A\uD835]")]
    private static partial Regex Alike();

    /// <summary>The others of those two alphabets.</summary>
    [GeneratedRegex("[\u0370-\u052F-[" + LikeLatin + "]]")] private static partial Regex Unlike();
}
