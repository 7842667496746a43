/*
 * Runs texts through a SensitiveWordsManager with a small word list. The constructor attaches it
 * to a scene, and each test runs some frames before using it.
 */
namespace Velmora.Client.Tests.Core;

public sealed class BannedWordTests : IDisposable
{
    readonly TestScene test = new();
    readonly SensitiveWordsManager filter;

    /// <summary>
    /// Holds words that begin with other words, a space before "blue" and an empty entry, which
    /// must not ban everything.
    /// </summary>
    public BannedWordTests() =>
        filter = test.Root.Attach(new SensitiveWordsManager { sensitiveWords = "foul,foulest,坏人, blue,,taxi,坏人王" });

    public void Dispose() => test.Dispose();

    /// <summary>
    /// "taxidermy" passes because a Latin word must end where the banned one does, yet "坏1a人" fails
    /// although letters and digits part its characters.
    /// </summary>
    [Theory]
    [InlineData("", true)]
    [InlineData("A fine text, with signs! 猫", true)]
    [InlineData("foul", false)]
    [InlineData("so foul a day", false)]
    [InlineData("f_o_ul", false)]
    [InlineData("fo😀ul", false)]
    [InlineData("f❶o\u200Bul", false)]
    [InlineData("坏🐱人", false)]
    [InlineData("坏1a人", false)]
    [InlineData("x坏-人-猫猫", false)]
    [InlineData("a cat 🐱", true)]
    [InlineData("taxi", false)]
    [InlineData("taxidermy", true)]
    [InlineData("FOUL", false)]
    [InlineData("blue", false)]
    [InlineData("a blue sky", false)]
    public void Texts_with_banned_words_are_rejected_despite_case_and_separators(string text, bool isAllowed)
    {
        test.Run(.1f);
        Assert.Equal(isAllowed ? text : "", filter.StringCheckAndReplace(text));
    }

    [Fact]
    public void Longest_banned_word_is_masked()
    {
        test.Run(.1f);
        // The second argument is the start index: 0 means no word starts there, even past the end.
        Assert.Equal(4, SensitiveWordsManager.SensitiveWordsLength("a foul", 2));
        Assert.Equal(7, SensitiveWordsManager.SensitiveWordsLength("foulest!", 0));
        Assert.Equal(0, SensitiveWordsManager.SensitiveWordsLength("foul", 1));
        Assert.Equal(0, SensitiveWordsManager.SensitiveWordsLength("foul", 9));
        string masked = SensitiveWordsManager.StringDoubleCheckAndReplace("a foulest 坏人王 x", out bool isFound);
        // One asterisk replaces each character.
        Assert.Equal("a ******* *** x", masked);
        Assert.True(isFound);
    }
}
