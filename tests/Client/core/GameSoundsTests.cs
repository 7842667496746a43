/*
 * Gathers sound names by reflection from the classes of constants, adds the signal names, and asks
 * a silent App for each, so a constant without a sound fails with its name.
 */
namespace Velmora.Client.Tests.Core;

public class GameSoundsTests
{
    [Fact]
    public void Every_sound_that_the_client_plays_by_name_has_a_file()
    {
        using var app = new App(silent: true);
        // {0} stays open here and is filled with "zh" and "en" below, so a voice line needs a
        // sound in both languages.
        string[] announcements = [.. typeof(EventAnnounceParam).GetFields()
            .Select(f => "announcer/{0}/" + f.GetRawConstantValue())];
        string[] signals = ["attack", "defend", "gather", .. Enumerable.Range(0, 15).Select(i => "quick_" + i)];
        string[] voiceLines = [.. announcements, .. signals.Select(name => "signals/{0}/" + name)];
        string[] names =
        [
            .. typeof(GUISoundManager).GetFields().Select(f => "ui/" + f.Name),
            .. voiceLines.Select(s => string.Format(s, "zh")),
            .. voiceLines.Select(s => string.Format(s, "en"))
        ];
        Assert.All(names, name => Assert.True(app.Sound.Has(name), name));
    }
}
