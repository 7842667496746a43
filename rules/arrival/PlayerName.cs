using System.Globalization;
using System.Text;
using System.Text.RegularExpressions;

namespace Velmora.Rules;

/// <summary>The rules for player names.</summary>
public static partial class PlayerName
{
    const int MaxWidth = 18, MaxMarks = 2, Joiner = 0x200D, EmojiSelector = 0xFE0F, FirstNumeral = 0x2160;

    /// <summary>Characters that look empty, although Unicode counts them as letters or symbols.</summary>
    static readonly int[] blankCharacters = [0x115F, 0x1160, 0x2800, 0x3164, 0xFFA0, 0xFFFC];

    /// <summary>Categories of characters that can't be seen.</summary>
    static readonly UnicodeCategory[] invisibleCategories =
    [
        UnicodeCategory.Control, UnicodeCategory.Format, UnicodeCategory.LineSeparator,
        UnicodeCategory.ParagraphSeparator, UnicodeCategory.PrivateUse, UnicodeCategory.OtherNotAssigned,
        UnicodeCategory.Surrogate
    ];

    /// <summary>Returns whether a mark is invisible itself and only changes the character before it.</summary>
    static bool IsInvisibleMark(int mark) =>
        mark is 0x34F or 0x17B4 or 0x17B5 or >= 0x180B and <= 0x180F or >= 0xFE00 and <= EmojiSelector
            or >= 0xE0100 and <= 0xE01EF;

    /// <summary>The combining accent of each letter in <see cref="ProfanityFilter.Accented"/>.</summary>
    const string Accents = "\u0301\u0300\u0302\u0303\u0308\u030A\u0301\u0300\u0302\u0308\u0301\u0300\u0302\u0308"
        + "\u0301\u0300\u0302\u0303\u0308\u0301\u0300\u0302\u0308\u0303\u0327";

    /// <summary>
    /// Roman numerals, which Unicode also has as single characters: first 16 capitals, then 16 small ones, both in this
    /// order.
    /// </summary>
    static readonly string[] numerals = "i ii iii iv v vi vii viii ix x xi xii l c d m".Split(' ');

    public static string Truncate(string? name) => TruncateWhileTyping(name).Trim();

    /// <summary>
    /// Returns as much of a name as fits. Spaces at the end stay, so this can be called while the player types. Chinese
    /// characters are two units wide, capitals one and a half, and others one for each UTF-16 code unit.
    /// </summary>
    public static string TruncateWhileTyping(string? name)
    {
        var truncated = new StringBuilder();
        float width = 0;
        foreach (var rune in (name ?? "").EnumerateRunes())
        {
            if (width >= MaxWidth) break;
            truncated.Append(rune);
            width += rune.Value switch
            {
                >= 0x4E00 and <= 0x9FBB => 2,
                >= 'A' and <= 'Z' => 1.5f,
                _ => rune.Utf16SequenceLength
            };
        }
        return truncated.ToString();
    }

    /// <summary>
    /// Returns whether the name contains a Chinese character, a Latin letter or a digit, which all players can read.
    /// </summary>
    public static bool IsReadable(string name) => Letter().IsMatch(name);

    /// <summary>
    /// Checks that players see exactly what a name contains. It must have no invisible characters, none that reverse
    /// the text, no piles of accents, and no letters that only look like Latin ones.
    /// </summary>
    /// <returns>the message for the player, or null if the name is valid</returns>
    public static string? FindProblem(string name)
    {
        Rune[] runes = [.. name.EnumerateRunes()];
        int markCount = 0;
        for (int i = 0; i < runes.Length; i++)
        {
            var category = Rune.GetUnicodeCategory(runes[i]);
            bool isMark = category is UnicodeCategory.NonSpacingMark or UnicodeCategory.EnclosingMark;
            markCount = isMark ? markCount + 1 : 0;
            if (category is UnicodeCategory.SpaceSeparator && runes[i].Value != ' ') return "昵称里的空格太宽或看不见，请换成普通空格";
            bool isVisible;
            // Joined emoji are allowed, such as the black cat, which consists of a cat and a black square.
            if (runes[i].Value == Joiner) isVisible = i > 0 && i + 1 < runes.Length && IsSymbol(runes[i + 1]);
            else if (runes[i].Value == EmojiSelector) isVisible = i > 0 && IsSymbol(runes[i - 1]);
            else if (isMark) isVisible = i > 0 && markCount <= MaxMarks && !IsInvisibleMark(runes[i].Value);
            else isVisible = !invisibleCategories.Contains(category) && !blankCharacters.Contains(runes[i].Value);
            if (!isVisible) return "昵称里有看不见的字符，请去掉";
        }
        return Word().Matches(name).Any(static word => ImitatesLatin(word.Value)) ? "昵称里有容易看错的字母，请换一个" : null;

        static bool IsSymbol(Rune rune) => Rune.GetUnicodeCategory(rune) == UnicodeCategory.OtherSymbol;
    }

    /// <summary>
    /// Returns a form of the name that is the same for all names that look alike. Only one player can have a name of
    /// this form.
    /// </summary>
    public static string GetLookalikeKey(string name)
    {
        var key = new StringBuilder();
        foreach (var rune in LikeSmallL().Replace(name, "l").EnumerateRunes())
        {
            int letter = Rune.ToLowerInvariant(rune).Value;
            if (letter is >= ProfanityFilter.FirstWide and <= ProfanityFilter.LastWide)
                letter = char.ToLowerInvariant((char)(letter - ProfanityFilter.WideOffset));
            int numeral = letter - FirstNumeral;
            bool repeatsSpace = letter == ' ' && key.Length > 0 && key[^1] == ' ';
            if (numeral >= 0 && numeral < 2 * numerals.Length) key.Append(numerals[numeral % numerals.Length]);
            else if (CombineWithAccent(key, letter) is { } accented) key[^1] = accented;
            else if (!IsInvisibleMark(letter) && letter != Joiner && !repeatsSpace) key.Append(new Rune(letter));
        }
        return key.ToString();
    }

    /// <summary>
    /// Returns the single character for a letter and the combining accent after it, or null if there is none.
    /// </summary>
    static char? CombineWithAccent(StringBuilder text, int mark)
    {
        for (int i = 0; text.Length > 0 && i < Accents.Length; i++)
            if (Accents[i] == mark && ProfanityFilter.Plain[i] == text[^1]) return ProfanityFilter.Accented[i];
        return null;
    }

    /// <summary>
    /// Returns whether players could take letters of another alphabet for Latin ones. That is so if the word also has
    /// Latin letters, or if none of its letters reveals the other alphabet.
    /// </summary>
    static bool ImitatesLatin(string word) =>
        LatinLookalike().IsMatch(word) && (Latin().IsMatch(word) || !DistinctLetter().IsMatch(word));

    [GeneratedRegex("[\u4E00-\u9FA5\u3400-\u4DffA-Za-z0-9]")] private static partial Regex Letter();
    [GeneratedRegex("[A-Za-z]")] private static partial Regex Latin();

    /// <summary>A word: letters, including those that take two UTF-16 code units.</summary>
    [GeneratedRegex(@"[\p{L}\p{M}\p{Cs}]+")] private static partial Regex Word();

    /// <summary>Cyrillic, Greek, Armenian and two phonetic letters that look like Latin ones.</summary>
    const string LatinLookalikes = "аеорсухіјѕһԁԛԝАВЕКМНОРСТУХІЈЅҺԀԚԜαγικνορτυχΑΒΕΖΗΙΚΜΝΟΡΤΥΧհոսցօՍՕɑɡ";

    /// <summary>
    /// All letters that look like Latin ones: those in <see cref="LatinLookalikes"/>, whole alphabets, small capitals,
    /// ligatures, and full-width and mathematical letters.
    /// </summary>
    [GeneratedRegex("[" + LatinLookalikes
        + @"\u13A0-\u13FF\u1D00-\u1D7F\u2100-\u214F\u2C80-\u2CFF\uA4D0-\uA4FF\uAB70-\uABBF"
        + @"\uFB00-\uFB06\uFF21-\uFF3A\uFF41-\uFF5A\uD835]")]
    private static partial Regex LatinLookalike();

    /// <summary>A capital I next to a small letter, or a vertical bar: both look like a small L.</summary>
    [GeneratedRegex(@"(?<=\p{L})I(?=\p{Ll})|(?<=\p{Ll})I|\|")] private static partial Regex LikeSmallL();

    /// <summary>Greek and Cyrillic letters that don't look like Latin ones.</summary>
    [GeneratedRegex("[\u0370-\u052F-[" + LatinLookalikes + "]]")] private static partial Regex DistinctLetter();
}
