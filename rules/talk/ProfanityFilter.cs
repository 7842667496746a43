using System.Globalization;
using System.Text;

namespace Velmora.Rules;

/// <summary>
/// Finds banned words. Only whole words count, in upper or lower case, with or without accents. They are also found if
/// they are spelled out letter by letter, or have symbols and emoji inside. Chinese has no spaces between words, so
/// Chinese phrases are found even with other characters in between. A second list has harmless phrases that contain
/// banned ones. Players can send any text, so the time that it takes to check one must stay proportional to its length.
/// </summary>
public sealed class ProfanityFilter
{
    /// <summary>Symbols that are only written inside a word to hide it.</summary>
    const string HidingSymbols = "_*~|";

    /// <summary>Punctuation that separates clauses.</summary>
    const string ClauseMarks = ",!?;:、。…\n";

    /// <summary>
    /// The letters with accents that are replaced by <see cref="Plain"/>. Programs without language data can't remove
    /// accents by themselves.
    /// </summary>
    internal const string Accented = "áàâãäåéèêëíìîïóòôõöúùûüñç", Plain = "aaaaaaeeeeiiiiooooouuuunc";

    /// <summary>
    /// Stands for a number with at least <see cref="MinLongNumber"/> digits in a phrase, such as an account in another
    /// chat.
    /// </summary>
    const char LongNumber = '#';
    const int MinLongNumber = 5;

    internal const char FirstWide = '\uFF01', LastWide = '\uFF5E', WideOffset = (char)0xFEE0;

    /// <param name="At">position in the original text</param>
    readonly record struct Letter(char Char, int At);

    /// <summary>The banned words, and whether each one is an insult.</summary>
    readonly Dictionary<string, bool> isInsultByWord = [];
    readonly List<(string Word, bool IsInsult)> phrases = [];
    readonly List<string> harmlessPhrases = [];

    /// <summary>Traditional Chinese characters, with the simplified characters that the list uses.</summary>
    readonly Dictionary<char, char> simplified = [];

    /// <summary>The largest number of words in a phrase, and of letters in a word.</summary>
    int maxWords, maxLetters;

    /// <summary>
    /// Reads lists of words, separated by commas. A line starts with "insults:", "others:" or "fine:", which means
    /// harmless. Lines without a prefix count as "others:". A line that starts with "alike:" must come first. It
    /// contains pairs of characters that count as the same. The word lists use the second character of each pair.
    /// </summary>
    public ProfanityFilter(string list)
    {
        foreach (string line in list.Split('\n'))
        {
            string kind = line.Contains(':') ? line[..line.IndexOf(':')] : "";
            string entries = kind == "" ? line : line[(kind.Length + 1)..];
            foreach (string entry in entries.Split(',',
                StringSplitOptions.TrimEntries | StringSplitOptions.RemoveEmptyEntries))
            {
                if (kind == "alike")
                {
                    simplified[entry[0]] = entry[1];
                    continue;
                }
                string word = new([.. Simplify(entry).Select(static letter => letter.Char)]);
                if (kind == "fine") harmlessPhrases.Add(word);
                else if (IsIdeograph(word[0])) phrases.Add((word, kind == "insults"));
                else isInsultByWord[word] = kind == "insults";
                maxWords = Math.Max(maxWords, word.Count(static letter => letter == ' ') + 1);
                maxLetters = Math.Max(maxLetters, word.Length);
            }
        }
    }

    public static ProfanityFilter ReadList(string data) =>
        new(File.ReadAllText(Path.Combine(data, "texts", "banned.txt")));

    public bool HasBannedWord(string text) => Find(text).Count > 0;

    /// <summary>Returns whether the text contains an insult, and not only other banned words.</summary>
    public bool IsInsult(string text) => Find(text).Exists(static found => found.IsInsult);

    /// <summary>Returns where the banned words are, in the order of the text.</summary>
    public List<(int Start, int Length, bool IsInsult)> Find(string text)
    {
        var letters = Simplify(text);
        var matches = new List<(int, int, bool)>();
        string simplifiedText = new([.. letters.Select(static letter => letter.Char)]);
        var ideographs = Filter(place => IsIdeograph(simplifiedText[place]));
        var allLetters = Filter(place => char.IsLetter(simplifiedText[place]));
        var differentLetters = Filter(IsLetter);
        var lettersAndNumbers = Filter(place => IsLetter(place) || IsLongNumber(place));
        foreach (var (phrase, isInsult) in phrases)             // phrases, mostly Chinese
        {
            var (searched, positions) = ChooseText(phrase);
            int match = searched.IndexOf(phrase, StringComparison.Ordinal);
            while (match >= 0)
            {
                int[] matchPositions = positions[match..(match + phrase.Length)];
                int start = matchPositions[0], end = matchPositions[^1] + 1;
                if (phrase[^1] == LongNumber) while (IsDigit(end)) end++;
                if (!IsHarmless(searched, match, phrase.Length)
                    && !IsHarmless(simplifiedText, start, end - start)
                    && !IsInTwoClauses(simplifiedText, matchPositions, isInsult))
                    Add(start, end, isInsult);
                match = searched.IndexOf(phrase, match + 1, StringComparison.Ordinal);
            }
        }
        var tokens = SplitWords(simplifiedText);
        for (int first = 0; first < tokens.Count; first++)
        {
            // words, and several words that belong together
            for (int last = Math.Min(first + maxWords, tokens.Count) - 1; last >= first; last--)
            {
                string joined = string.Join(' ', tokens[first..(last + 1)].Select(token => simplifiedText[token]));
                if (isInsultByWord.TryGetValue(joined, out bool isInsult))
                    Add(tokens[first].Start.Value, tokens[last].End.Value, isInsult);
            }
            // words spelled out letter by letter
            var spelledWord = new StringBuilder();
            int spelledEnd = Math.Min(first + maxLetters, tokens.Count);
            for (int last = first; last < spelledEnd && tokens[last].End.Value - tokens[last].Start.Value == 1; last++)
            {
                spelledWord.Append(simplifiedText[tokens[last].Start.Value]);
                if (spelledWord.Length > 1 && isInsultByWord.TryGetValue(spelledWord.ToString(), out bool isInsult))
                    Add(tokens[first].Start.Value, tokens[last].End.Value, isInsult);
            }
        }
        matches.Sort();
        return matches;

        (string, int[]) ChooseText(string phrase)
        {
            if (phrase.Contains(LongNumber)) return lettersAndNumbers;
            if (phrase.All(IsIdeograph)) return ideographs;
            bool hasRepeatedLetter = phrase.Distinct().Count() < phrase.Length;
            return hasRepeatedLetter ? allLetters : differentLetters;
        }

        bool IsLetter(int place) => char.IsLetter(simplifiedText[place]) && !IsRepeated(place);

        // Phrases with Latin letters are also found if the player has doubled such a letter.
        bool IsRepeated(int place) =>
            place > 0 && simplifiedText[place] == simplifiedText[place - 1] && !IsIdeograph(simplifiedText[place]);

        bool IsDigit(int place) => place < simplifiedText.Length && char.IsAsciiDigit(simplifiedText[place]);

        // Returns whether a long number begins here.
        bool IsLongNumber(int place) =>
            IsDigit(place) && (place == 0 || !IsDigit(place - 1))
                && Enumerable.Range(place, MinLongNumber).All(IsDigit);

        (string, int[]) Filter(Func<int, bool> isKept)
        {
            int[] positions = [.. Enumerable.Range(0, simplifiedText.Length).Where(isKept)];
            var characters = positions.Select(place => IsDigit(place) ? LongNumber : simplifiedText[place]);
            return (new([.. characters]), positions);
        }

        void Add(int start, int end, bool isInsult) =>
            matches.Add((letters[start].At, letters[end - 1].At + 1 - letters[start].At, isInsult));
    }

    /// <summary>Returns whether a harmless phrase overlaps or contains the match.</summary>
    bool IsHarmless(string text, int start, int length) => harmlessPhrases.Exists(phrase =>
    {
        int rangeStart = Math.Max(start - phrase.Length + 1, 0);
        int rangeEnd = Math.Min(start + length + phrase.Length - 1, text.Length);
        return text.AsSpan(rangeStart..rangeEnd).Contains(phrase, StringComparison.Ordinal);
    });

    /// <summary>
    /// Returns whether the characters that were found belong to two clauses, as in "他在外，挂了". Both clauses must have
    /// further Chinese characters next to those that were found. Spaces or words between the characters count like a
    /// comma. That isn't so for insults, because players insert spaces and words to hide insults.
    /// </summary>
    /// <param name="positions">positions of the characters that were found</param>
    static bool IsInTwoClauses(string text, int[] positions, bool isInsult)
    {
        int start = positions[0], end = positions[^1] + 1;
        if (start == 0 || !IsIdeograph(text[start - 1])) return false;
        if (end == text.Length || !IsIdeograph(text[end])) return false;
        for (int i = 1; i < positions.Length; i++)
        {
            var gap = text.AsSpan((positions[i - 1] + 1)..positions[i]);
            if (gap.IndexOfAny(ClauseMarks) >= 0) return true;
            if (!isInsult && (gap.Length > 1 || gap.Contains(' '))) return true;
        }
        return false;
    }

    static List<Range> SplitWords(string text)
    {
        var tokens = new List<Range>();
        for (int end = 0; end < text.Length; end++)
        {
            int start = end;
            while (end < text.Length && char.IsLetterOrDigit(text[end]) && !IsIdeograph(text[end])) end++;
            if (end > start) tokens.Add(start..end);
        }
        return tokens;
    }

    static bool IsIdeograph(char letter) => letter is >= '\u4e00' and <= '\u9fa5';

    static readonly UnicodeCategory[] ignoredCategories =
    [
        UnicodeCategory.NonSpacingMark, UnicodeCategory.EnclosingMark, UnicodeCategory.Format,
        UnicodeCategory.PrivateUse, UnicodeCategory.OtherNotAssigned, UnicodeCategory.OtherSymbol,
        UnicodeCategory.OtherNumber
    ];

    /// <summary>
    /// Returns the text in lower case and without accents. Invisible characters and the symbols of <see
    /// cref="HidingSymbols"/> are left out.
    /// </summary>
    List<Letter> Simplify(string text)
    {
        var letters = new List<Letter>(text.Length);
        for (int i = 0; i < text.Length; i++)
        {
            char original = text[i];
            if (char.IsSurrogate(original) || HidingSymbols.Contains(original)) continue;
            if (ignoredCategories.Contains(char.GetUnicodeCategory(original))) continue;
            bool isWide = original is >= FirstWide and <= LastWide;
            char letter = char.ToLowerInvariant(isWide ? (char)(original - WideOffset) : original);
            int accent = Accented.IndexOf(letter);
            letters.Add(new(accent >= 0 ? Plain[accent] : simplified.GetValueOrDefault(letter, letter), i));
        }
        return letters;
    }
}
