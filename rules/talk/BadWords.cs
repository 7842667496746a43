using System.Globalization;
using System.Text;

namespace Velmora.Rules;

/// <summary>
/// Words that nobody has to read. They count as whole words, in any case and with or without accents, spelled out letter by letter,
/// or with signs and pictures strewn into them. Chinese has no gaps between words: there anything may be strewn in, and phrases are listed
/// that are meant well.
/// Others send what is read here: a text takes time in proportion to its length, whatever it says.
/// </summary>
public sealed class BadWords
{
    /// <summary>Nobody writes them inside a word, but to hide it.</summary>
    const string Strewn = "_*~|";

    /// <summary>They part clauses.</summary>
    const string Borders = ",!?;:、。…\n";

    /// <summary>Programs without tables of languages can't take accents off by themselves.</summary>
    internal const string Accented = "áàâãäåéèêëíìîïóòôõöúùûüñç", Plain = "aaaaaaeeeeiiiiooooouuuunc";

    internal const char FirstWide = '\uFF01', LastWide = '\uFF5E', Wider = (char)0xFEE0;

    /// <param name="At">where it stands in the text</param>
    readonly record struct Letter(char Char, int At);

    readonly Dictionary<string, bool> words = [];
    readonly List<(string Word, bool IsInsult)> phrases = [];
    readonly List<string> fine = [];

    /// <summary>Chinese letters that are written otherwise in Taiwan, with those of the list.</summary>
    readonly Dictionary<char, char> alike = [];

    /// <summary>How many words a phrase has at most, and letters a word.</summary>
    int longest, longestWord;

    /// <summary>
    /// Words with commas between them, in lines that begin with "insults:", "others:" or "fine:". Without such a beginning they are others.
    /// A line "alike:" before them has letters that count as the same, the list's behind the other one.
    /// </summary>
    public BadWords(string list)
    {
        foreach (string line in list.Split('\n'))
        {
            string kind = line.Contains(':') ? line[..line.IndexOf(':')] : "";
            foreach (string entry in (kind == "" ? line : line[(kind.Length + 1)..]).Split(',',
                StringSplitOptions.TrimEntries | StringSplitOptions.RemoveEmptyEntries))
            {
                if (kind == "alike")
                {
                    alike[entry[0]] = entry[1];
                    continue;
                }
                string word = new([.. Fold(entry).Select(static letter => letter.Char)]);
                if (kind == "fine") fine.Add(word);
                else if (IsIdeograph(word[0])) phrases.Add((word, kind == "insults"));
                else words[word] = kind == "insults";
                (longest, longestWord) = (Math.Max(longest, word.Count(static letter => letter == ' ') + 1), Math.Max(longestWord, word.Length));
            }
        }
    }

    public static BadWords Read(string data) => new(File.ReadAllText(Path.Combine(data, "texts", "banned.txt")));

    public bool AreIn(string text) => Find(text).Count > 0;

    /// <summary>He means to hurt.</summary>
    public bool IsInsult(string text) => Find(text).Exists(static found => found.IsInsult);

    /// <summary>Where they stand, the first first.</summary>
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
                if (!IsMeantWell(said, at, phrase.Length) && !IsMeantWell(folded, own[0], own[^1] + 1 - own[0]) && !IsParted(folded, own, isInsult))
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

    /// <summary>A harmless phrase lies over its edge, or around it.</summary>
    bool IsMeantWell(string text, int start, int length) => fine.Exists(phrase =>
    {
        int from = Math.Max(start - phrase.Length + 1, 0), to = Math.Min(start + length + phrase.Length - 1, text.Length);
        return text.AsSpan(from..to).Contains(phrase, StringComparison.Ordinal);
    });

    /// <summary>
    /// One clause ends in it, and another begins: "他在外，挂了". Both have more than that. Blanks and words may stand there for a comma, but who
    /// insults hides it so.
    /// </summary>
    /// <param name="places">of its letters</param>
    static bool IsParted(string text, int[] places, bool isInsult)
    {
        if (places[0] == 0 || !IsIdeograph(text[places[0] - 1]) || places[^1] + 1 == text.Length || !IsIdeograph(text[places[^1] + 1])) return false;
        for (int i = 1; i < places.Length; i++)
            if (text.AsSpan((places[i - 1] + 1)..places[i]) is var gap && (gap.IndexOfAny(Borders) >= 0 || !isInsult && (gap.Length > 1 || gap.Contains(' '))))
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

    static readonly UnicodeCategory[] leftOut =
    [
        UnicodeCategory.NonSpacingMark, UnicodeCategory.EnclosingMark, UnicodeCategory.Format, UnicodeCategory.PrivateUse,
        UnicodeCategory.OtherNotAssigned, UnicodeCategory.OtherSymbol, UnicodeCategory.OtherNumber
    ];

    /// <summary>Small letters without accents; what shows nothing, or is strewn in, is left out.</summary>
    List<Letter> Fold(string text)
    {
        var letters = new List<Letter>(text.Length);
        for (int at = 0; at < text.Length; at++)
        {
            if (char.IsSurrogate(text[at]) || Strewn.Contains(text[at]) || leftOut.Contains(char.GetUnicodeCategory(text[at]))) continue;
            char letter = char.ToLowerInvariant(text[at] is >= FirstWide and <= LastWide ? (char)(text[at] - Wider) : text[at]);
            letters.Add(new(Accented.IndexOf(letter) is >= 0 and var accent ? Plain[accent] : alike.GetValueOrDefault(letter, letter), at));
        }
        return letters;
    }
}
