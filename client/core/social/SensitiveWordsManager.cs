using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// Filters banned words from everything that the player writes. Texts from other players are filtered, too, because
/// their clients may be modified.
/// </summary>
public sealed class SensitiveWordsManager : Component
{
    static readonly PerGame<ProfanityFilter?> words = new();

    static readonly SingletonComponent<SensitiveWordsManager> instance = new();
    public static SensitiveWordsManager? Instance { get => instance.Value; private set => instance.Value = value; }

    static ProfanityFilter Words => words.Value ??= ProfanityFilter.ReadList(DataPath.Root);

    /// <summary>Banned words, separated by commas; null for the built-in list.</summary>
    public string? sensitiveWords { get; set; }
    public MessagesUI? messagesUI { get; set; }

    protected override void OnCreate() => Instance = this;

    protected override void OnStart()
    {
        if (sensitiveWords != null) InitFilter(sensitiveWords.Split(','));
    }

    /// <summary>Replaces the list of banned words everywhere.</summary>
    public void InitFilter(string[] wordList) => words.Value = new(string.Join(',', wordList));

    /// <summary>Returns the length of the longest banned word that begins at this index, or 0.</summary>
    [PartnerApi] public static int SensitiveWordsLength(string targetStr, int beginIndex) =>
        Words.Find(targetStr).Where(match => match.Start == beginIndex).Select(static match => match.Length)
            .DefaultIfEmpty(0).Max();

    /// <summary>Replaces banned words by asterisks.</summary>
    public static string StringDoubleCheckAndReplace(string targetStr, out bool isExistSensitiveWords)
    {
        var matches = Words.Find(targetStr);
        char[] masked = targetStr.ToCharArray();
        foreach (var (start, length, _) in matches) masked.AsSpan(start, length).Fill('*');
        isExistSensitiveWords = matches.Count > 0;
        return isExistSensitiveWords ? new(masked) : targetStr;
    }

    /// <summary>Masks banned words in a text from another player.</summary>
    public static string Mask(string text) => StringDoubleCheckAndReplace(text, out _);

    /// <summary>
    /// Returns the text unchanged, or "" if it contains a banned word. In that case the player sees a message.
    /// </summary>
    public string StringCheckAndReplace(string targetStr)
    {
        if (!Words.HasBannedWord(targetStr)) return targetStr;
        messagesUI?.AddMessage("包含敏感词汇，请重新输入", "", MessageLevel.None);
        return "";
    }
}
