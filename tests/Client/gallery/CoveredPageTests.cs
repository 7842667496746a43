/*
 * Covers a page with a question, or a match with its result, then presses the keys one by one and
 * expects nothing underneath to change. PressAll drives both tests: pages are compared by their
 * texts, the match by its trace.
 */
using Velmora.Client.Gallery;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Gallery;

/// <summary>Only the topmost panel may react to keys.</summary>
public sealed class CoveredPageTests
{
    /// <summary>
    /// Escape is left out because it leaves the topmost panel and would uncover what lies below.
    /// Enum names that share a value would repeat a key without Distinct.
    /// </summary>
    static readonly Key[] keys = [.. Enum.GetValues<Key>().Where(static key => key != Key.Escape).Distinct()];

    static void PressAll(App app, Action<float> run, Action<Key>? onPressed = null)
    {
        foreach (var key in keys)
        {
            app.Keys.PressKey(key);
            run(.1f);
            // Called while the key is still down, so that effects of holding it are seen too.
            onPressed?.Invoke(key);
            app.Keys.ReleaseKey(key);
            run(.1f);
        }
    }

    [Fact]
    public void Page_below_a_question_ignores_keys() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var changes = new List<string>();
        // With a fixed clock, texts that depend on the time can't change between two readings.
        DateTimeUtil.Clock = new DateTimeTests.FixedClock("2026-12-30T12:00:00Z");
        foreach (string table in PageNumbers.Pages)
        {
            var page = await PageNumbers.Open(test.App, table);
            PopUpUI.GetOrCreate(page.Scene).ShowPopUp("", "?", "yes", "no");
            var oldTexts = PageNumbers.ReadTexts(page, withWords: true);
            PressAll(test.App, time => test.Run(time, .05f), key =>
            {
                foreach (var (place, text) in PageNumbers.ReadTexts(page, withWords: true))
                {
                    bool isRandom = place.Contains("chatbox");          // the cat speaks at random times
                    // A new place has no old text and counts as a change. The old texts are never
                    // refreshed, so a lasting change is listed again for each later key.
                    if (!isRandom && oldTexts.GetValueOrDefault(place) != text)
                        changes.Add($"{key} {place}: {oldTexts.GetValueOrDefault(place)} -> {text}");
                }
            });
        }
        Assert.Equal([], changes);
    });

    [Fact]
    public void Match_below_its_result_ignores_keys()
    {
        using var match = new TestMatch();
        match.Run(1);
        MatchSimulation.Send(new SurrenderCommand { IsSurrender = true });
        match.RunUntil(() => match.Frame.Global.Status == GamePlayStatus.Finished);
        match.Run(8);
        // Discards what was traced up to here, so that the last line sees only effects of the
        // keys.
        match.TakeTrace("");
        PressAll(match.App, match.Run);
        Assert.Equal([], match.TakeTrace(""));
    }
}
