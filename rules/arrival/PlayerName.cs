using System.Globalization;
using System.Text;
using System.Text.RegularExpressions;

namespace Velmora.Rules;

/// <summary>What a player can be called.</summary>
public static partial class PlayerName
{
    const int Widest = 18, MostMarks = 2, Joiner = 0x200D, InColour = 0xFE0F;

    /// <summary>Letters that show nothing, though they count as some.</summary>
    static readonly int[] empty = [0x115F, 0x1160, 0x2800, 0x3164, 0xFFA0, 0xFFFC];

    /// <summary>Marks that only say how the letter before is meant.</summary>
    static bool IsHidden(int mark) =>
        mark is 0x34F or 0x17B4 or 0x17B5 or >= 0x180B and <= 0x180F or >= 0xFE00 and <= InColour or >= 0xE0100 and <= 0xE01EF;

    /// <summary>The accents of <see cref="BadWords.Accented"/>.</summary>
    const string Accents = "\u0301\u0300\u0302\u0303\u0308\u030A\u0301\u0300\u0302\u0308\u0301\u0300\u0302\u0308"
        + "\u0301\u0300\u0302\u0303\u0308\u0301\u0300\u0302\u0308\u0303\u0327";

    /// <summary>Each is one letter where others write several.</summary>
    static readonly string[] numerals = "i ii iii iv v vi vii viii ix x xi xii l c d m".Split(' ');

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
                : all[i].Value == InColour ? i > 0 && Rune.GetUnicodeCategory(all[i - 1]) == UnicodeCategory.OtherSymbol
                : isMark ? i > 0 && marks <= MostMarks && !IsHidden(all[i].Value)
                : kind is not (UnicodeCategory.Control or UnicodeCategory.Format or UnicodeCategory.LineSeparator or UnicodeCategory.ParagraphSeparator
                    or UnicodeCategory.PrivateUse or UnicodeCategory.OtherNotAssigned or UnicodeCategory.Surrogate)
                    && !empty.Contains(all[i].Value);
            if (!isSeen) return "昵称里有看不见的字符，请去掉";
        }
        return Word().Matches(name).Any(static word => Pretends(word.Value)) ? "昵称里有容易看错的字母，请换一个" : null;
    }

    /// <summary>What others see of a name: all that are drawn alike have the same look, and it is one name.</summary>
    public static string Look(string name)
    {
        var look = new StringBuilder();
        foreach (var rune in LikeSmallL().Replace(name, "l").EnumerateRunes())
        {
            int letter = Rune.ToLowerInvariant(rune).Value;
            if (letter is >= BadWords.FirstWide and <= BadWords.LastWide) letter = char.ToLowerInvariant((char)(letter - BadWords.Wider));
            if (letter >= 0x2160 && letter < 0x2160 + 2 * numerals.Length) look.Append(numerals[(letter - 0x2160) % numerals.Length]);
            else if (WithAccent(look, letter) is { } one) look[^1] = one;
            else if (!IsHidden(letter) && letter != Joiner && !(letter == ' ' && look.Length > 0 && look[^1] == ' ')) look.Append(new Rune(letter));
        }
        return look.ToString();
    }

    /// <summary>Some write a letter with its accent as two; null: these are two.</summary>
    static char? WithAccent(StringBuilder before, int mark)
    {
        for (int i = 0; before.Length > 0 && i < Accents.Length; i++)
            if (Accents[i] == mark && BadWords.Plain[i] == before[^1]) return BadWords.Accented[i];
        return null;
    }

    /// <summary>It looks like one of Latin letters: those of other alphabets stand among these, or nothing shows whose they are.</summary>
    static bool Pretends(string word) => Alike().IsMatch(word) && (Latin().IsMatch(word) || !Unlike().IsMatch(word));

    [GeneratedRegex("[\u4E00-\u9FA5\u3400-\u4DffA-Za-z0-9]")] private static partial Regex Letter();
    [GeneratedRegex("[A-Za-z]")] private static partial Regex Latin();

    /// <summary>Letters, also those of two characters.</summary>
    [GeneratedRegex(@"[\p{L}\p{M}\p{Cs}]+")] private static partial Regex Word();

    /// <summary>Cyrillic, Greek and Armenian ones, and two of those that tell how a word is spoken.</summary>
    const string LikeLatin = "аеорсухіјѕһԁԛԝАВЕКМНОРСТУХІЈЅҺԀԚԜαγικνορτυχΑΒΕΖΗΙΚΜΝΟΡΤΥΧհոսցօՍՕɑɡ";

    /// <summary>With whole alphabets that look so, small capitals, joined and wide letters, and those of formulas.</summary>
    [GeneratedRegex("[" + LikeLatin + @"\u13A0-\u13FF\u1D00-\u1D7F\u2100-\u214F\u2C80-\u2CFF\uA4D0-\uA4FF\uAB70-\uABBF"
        + @"\uFB00-\uFB06\uFF21-\uFF3A\uFF41-\uFF5A\uD835]")]
    private static partial Regex Alike();

    /// <summary>A capital I among small letters, and a line.</summary>
    [GeneratedRegex(@"(?<=\p{L})I(?=\p{Ll})|(?<=\p{Ll})I|\|")] private static partial Regex LikeSmallL();

    /// <summary>The others of the first two alphabets.</summary>
    [GeneratedRegex("[\u0370-\u052F-[" + LikeLatin + "]]")] private static partial Regex Unlike();
}
