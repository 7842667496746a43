using System.Text.RegularExpressions;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>Everything that a player types passes here before others see it.</summary>
public sealed partial class SensitiveWordsManager : Component
{
    sealed class Letter : Dictionary<char, Letter> { public bool IsEnd; }

    static readonly Own<Letter?> hashtable = new();

    static readonly Living<SensitiveWordsManager> own = new();
    public static SensitiveWordsManager? Instance { get => own.Value; private set => own.Value = value; }

    static Letter Words => hashtable.Value ??= Read(File.ReadAllText(DataPath.Of("texts", "banned.txt")).Split(','));

    /// <summary>Banned words with commas between them; without it the game's own list holds.</summary>
    public string? sensitiveWords { get; set; }
    public MessagesUI? messagesUI { get; set; }

    protected override void OnCreate() => Instance = this;

    protected override void OnStart()
    {
        if (sensitiveWords != null) InitFilter(sensitiveWords.Split(','));
    }

    /// <summary>From now on these words are banned, everywhere.</summary>
    public void InitFilter(string[] wordList) => hashtable.Value = Read(wordList);

    static Letter Read(string[] words)
    {
        var root = new Letter();
        foreach (var word in words)
        {
            var at = root;
            foreach (char letter in word) at = at.TryGetValue(letter, out var next) ? next : at[letter] = new();
            at.IsEnd = at != root;
        }
        return root;
    }

    /// <summary>How long the longest banned word is that begins there; 0 when none does.</summary>
    public static int SensitiveWordsLength(string targetStr, int beginIndex)
    {
        int longest = 0;
        var at = Words;
        for (int i = beginIndex; i < targetStr.Length && at.TryGetValue(targetStr[i], out var next); i++)
        {
            at = next;
            if (at.IsEnd) longest = i - beginIndex + 1;
        }
        return longest;
    }

    /// <summary>The text with stars in place of banned words.</summary>
    public static string StringDoubleCheckAndReplace(string targetStr, out bool isExistSensitiveWords)
    {
        char[]? masked = null;
        for (int at = 0; at < targetStr.Length;)
        {
            int length = SensitiveWordsLength(targetStr, at);
            if (length > 0) (masked ??= targetStr.ToCharArray()).AsSpan(at, length).Fill('*');
            at += Math.Max(length, 1);
        }
        isExistSensitiveWords = masked != null;
        return masked == null ? targetStr : new(masked);
    }

    /// <summary>The text as it is, or nothing when it has a banned word, also one with pictures or other letters strewn into it.</summary>
    public string StringCheckAndReplace(string targetStr)
    {
        string letters = Pictures().Replace(targetStr, ""), first = Strewn().IsMatch(letters) ? Others().Replace(letters, "") : letters;
        if (!Has(first) && !Has(Fillers().Replace(letters, "")) && !Has(Others().Replace(letters, ""))) return targetStr;
        messagesUI?.AddMessage("包含敏感词汇，请重新输入", "", MessageLevel.None);
        return "";
    }

    static bool Has(string text)
    {
        StringDoubleCheckAndReplace(text, out bool has);
        return has;
    }

    [GeneratedRegex("[\u4e00-\u9fa5]{1}[^\u4e00-\u9fa5][\u4e00-\u9fa5]{1}[^\u4e00-\u9fa5][\u4e00-\u9fa5]+$")] private static partial Regex Strewn();
    [GeneratedRegex("[^\u4e00-\u9fa5]")] private static partial Regex Others();
    /// <summary>With all that is drawn as nothing, and all that the chat leaves out.</summary>
    [GeneratedRegex(@"[\p{Cs}\p{Co}\p{Cn}\p{Cf}\p{So}\u2702-\u27B0\uFE00-\uFE0F]")] private static partial Regex Pictures();
    [GeneratedRegex("[_xa ]")] private static partial Regex Fillers();
}
