using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>Everything that a player types passes here before others see it, and what others say before he does: their games may have let it pass.</summary>
public sealed class SensitiveWordsManager : Component
{
    static readonly PerGame<BadWords?> words = new();

    static readonly Living<SensitiveWordsManager> own = new();
    public static SensitiveWordsManager? Instance { get => own.Value; private set => own.Value = value; }

    static BadWords Words => words.Value ??= BadWords.Read(DataPath.Root);

    /// <summary>Banned words with commas between them; without it the game's own list holds.</summary>
    public string? sensitiveWords { get; set; }
    public MessagesUI? messagesUI { get; set; }

    protected override void OnCreate() => Instance = this;

    protected override void OnStart()
    {
        if (sensitiveWords != null) InitFilter(sensitiveWords.Split(','));
    }

    /// <summary>From now on these words are banned, everywhere.</summary>
    public void InitFilter(string[] wordList) => words.Value = new(string.Join(',', wordList));

    /// <summary>How long the longest banned word is that begins there; 0 when none does.</summary>
    [ForPartners] public static int SensitiveWordsLength(string targetStr, int beginIndex) =>
        Words.Find(targetStr).Where(found => found.Start == beginIndex).Select(static found => found.Length).DefaultIfEmpty(0).Max();

    /// <summary>The text with stars in place of banned words.</summary>
    public static string StringDoubleCheckAndReplace(string targetStr, out bool isExistSensitiveWords)
    {
        var (found, masked) = (Words.Find(targetStr), targetStr.ToCharArray());
        foreach (var (start, length, _) in found) masked.AsSpan(start, length).Fill('*');
        isExistSensitiveWords = found.Count > 0;
        return isExistSensitiveWords ? new(masked) : targetStr;
    }

    /// <summary>What somebody else has said, as one can read it.</summary>
    public static string Mask(string said) => StringDoubleCheckAndReplace(said, out _);

    /// <summary>The text as it is, or nothing when it has a banned word: then he has been told.</summary>
    public string StringCheckAndReplace(string targetStr)
    {
        if (!Words.AreIn(targetStr)) return targetStr;
        messagesUI?.AddMessage("包含敏感词汇，请重新输入", "", MessageLevel.None);
        return "";
    }
}
