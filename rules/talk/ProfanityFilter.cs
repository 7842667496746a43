using System.Globalization;
using System.Text;

namespace Velmora.Rules;

/// <summary>
/// Finds banned words. They count as whole words, in any case, with or without accents, also if they are spelled out letter by letter or have symbols
/// and emoji inside. Chinese has no spaces between words, so banned phrases are found with anything in between, and a second list has harmless
/// phrases that contain them. Other players send these texts, so the time for a text must stay proportional to its length.
/// </summary>
public sealed class ProfanityFilter
{
    /// <summary>Symbols that are only written inside a word to hide it.</summary>
    const string HidingSymbols = "_*~|";

    /// <summary>Punctuation that separates clauses.</summary>
    const string ClauseMarks = ",!?;:、。…\n";

    /// <summary>
    /// The letters with accents that are replaced by <see cref="Plain"/>. Programs without language data can't remove accents by themselves.
    /// </summary>
    internal const string Accented = "áàâãäåéèêëíìîïóòôõöúùûüñç", Plain = "aaaaaaeeeeiiiiooooouuuunc";

    internal const char FirstWide = '\uFF01', LastWide = '\uFF5E', Wider = (char)0xFEE0;

    /// <param name="At">position in the original text</param>
    readonly record struct Letter(char Char, int At);

    readonly Dictionary<string, bool> words = [];
    readonly List<(string Word, bool IsInsult)> phrases = [];
    readonly List<string> harmless = [];

    /// <summary>Traditional Chinese characters, with the simplified ones that the list uses.</summary>
    readonly Dictionary<char, char> simplified = [];

    /// <summary>The largest number of words in a phrase, and of letters in a word.</summary>
    int longest, longestWord;

    /// <summary>
    /// Reads lists of words, separated by commas. A line starts with "insults:", "others:" or "fine:"; without that, its words are others. A line
    /// "alike:" before them lists pairs of characters that count as the same, the one of the word list second.
    /// </summary>
    public ProfanityFilter(string list)
    {
        foreach (string line in list.Split('\n'))
        {
            string kind = line.Contains(':') ? line[..line.IndexOf(':')] : "";
            foreach (string entry in (kind == "" ? line : line[(kind.Length + 1)..]).Split(',',
                StringSplitOptions.TrimEntries | StringSplitOptions.RemoveEmptyEntries))
            {
                if (kind == "alike")
                {
                    simplified[entry[0]] = entry[1];
                    continue;
                }
                string word = new([.. Fold(entry).Select(static letter => letter.Char)]);
                if (kind == "fine") harmless.Add(word);
                else if (IsIdeograph(word[0])) phrases.Add((word, kind == "insults"));
                else words[word] = kind == "insults";
                (longest, longestWord) = (Math.Max(longest, word.Count(static letter => letter == ' ') + 1), Math.Max(longestWord, word.Length));
            }
        }
    }

    public static ProfanityFilter Read(string data) => new(File.ReadAllText(Path.Combine(data, "texts", "banned.txt")));

    public bool HasBannedWord(string text) => Find(text).Count > 0;

    /// <summary>Returns whether the text contains an insult, and not only other banned words.</summary>
    public bool IsInsult(string text) => Find(text).Exists(static found => found.IsInsult);

    /// <summary>Returns where the banned words are, in the order of the text.</summary>
    public List<(int Start, int Length, bool IsInsult)> Find(string text)
    {
        var (letters, found) = (Fold(text), new List<(int, int, bool)>());
        string folded = new([.. letters.Select(static letter => letter.Char)]);
        var (signs, spoken) = (Only(IsIdeograph), Only(char.IsLetter));
        foreach (var (phrase, isInsult) in phrases)
        {
            var (said, places) = phrase.All(IsIdeograph) ? signs : spoken;
            for (int at = said.IndexOf(phrase, StringComparison.Ordinal); at >= 0; at = said.IndexOf(phrase, at + 1, StringComparison.Ordinal))
            {
                int[] own = places[at..(at + phrase.Length)];
                if (!IsHarmless(said, at, phrase.Length) && !IsHarmless(folded, own[0], own[^1] + 1 - own[0]) && !IsInTwoClauses(folded, own, isInsult))
                    Add(own[0], own[^1] + 1, isInsult);
            }
        }
        var tokens = Tokens(folded);
        for (int first = 0; first < tokens.Count; first++)
        {
            for (int last = Math.Min(first + longest, tokens.Count) - 1; last >= first; last--)
                if (words.TryGetValue(string.Join(' ', tokens[first..(last + 1)].Select(token => folded[token])), out bool isInsult))
                    Add(tokens[first].Start.Value, tokens[last].End.Value, isInsult);
            var spelled = new StringBuilder();
            for (int last = first; last < Math.Min(first + longestWord, tokens.Count) && tokens[last].End.Value - tokens[last].Start.Value == 1; last++)
                if (spelled.Append(folded[tokens[last].Start.Value]).Length > 1 && words.TryGetValue(spelled.ToString(), out bool isInsult))
                    Add(tokens[first].Start.Value, tokens[last].End.Value, isInsult);
        }
        found.Sort();
        return found;

        (string, int[]) Only(Func<char, bool> isKept)
        {
            int[] places = [.. Enumerable.Range(0, folded.Length).Where(at => isKept(folded[at]))];
            return (new([.. places.Select(at => folded[at])]), places);
        }

        void Add(int start, int end, bool isInsult) => found.Add((letters[start].At, letters[end - 1].At + 1 - letters[start].At, isInsult));
    }

    /// <summary>Returns whether a harmless phrase overlaps or contains the match.</summary>
    bool IsHarmless(string text, int start, int length) => harmless.Exists(phrase =>
    {
        int from = Math.Max(start - phrase.Length + 1, 0), to = Math.Min(start + length + phrase.Length - 1, text.Length);
        return text.AsSpan(from..to).Contains(phrase, StringComparison.Ordinal);
    });

    /// <summary>
    /// Returns whether the characters belong to two clauses, as in "他在外，挂了", and both clauses have more characters than these. Spaces and words can
    /// take the place of a comma, but not in insults, because they are hidden that way.
    /// </summary>
    /// <param name="places">positions of the characters that were found</param>
    static bool IsInTwoClauses(string text, int[] places, bool isInsult)
    {
        if (places[0] == 0 || !IsIdeograph(text[places[0] - 1]) || places[^1] + 1 == text.Length || !IsIdeograph(text[places[^1] + 1])) return false;
        for (int i = 1; i < places.Length; i++)
            if (text.AsSpan((places[i - 1] + 1)..places[i]) is var gap
                && (gap.IndexOfAny(ClauseMarks) >= 0 || !isInsult && (gap.Length > 1 || gap.Contains(' '))))
                return true;
        return false;
    }

    static List<Range> Tokens(string text)
    {
        var tokens = new List<Range>();
        for (int at = 0, start; at < text.Length; at++)
        {
            for (start = at; at < text.Length && char.IsLetterOrDigit(text[at]) && !IsIdeograph(text[at]);) at++;
            if (at > start) tokens.Add(start..at);
        }
        return tokens;
    }

    static bool IsIdeograph(char letter) => letter is >= '\u4e00' and <= '\u9fa5';

    static readonly UnicodeCategory[] ignored =
    [
        UnicodeCategory.NonSpacingMark, UnicodeCategory.EnclosingMark, UnicodeCategory.Format, UnicodeCategory.PrivateUse,
        UnicodeCategory.OtherNotAssigned, UnicodeCategory.OtherSymbol, UnicodeCategory.OtherNumber
    ];

    /// <summary>
    /// Returns the text in lower case and without accents. Invisible characters and the symbols of <see cref="HidingSymbols"/> are left out.
    /// </summary>
    List<Letter> Fold(string text)
    {
        var letters = new List<Letter>(text.Length);
        for (int at = 0; at < text.Length; at++)
        {
            if (char.IsSurrogate(text[at]) || HidingSymbols.Contains(text[at]) || ignored.Contains(char.GetUnicodeCategory(text[at]))) continue;
            char letter = char.ToLowerInvariant(text[at] is >= FirstWide and <= LastWide ? (char)(text[at] - Wider) : text[at]);
            letters.Add(new(Accented.IndexOf(letter) is >= 0 and var accent ? Plain[accent] : simplified.GetValueOrDefault(letter, letter), at));
        }
        return letters;
    }
}
