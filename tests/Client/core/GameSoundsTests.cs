namespace Velmora.Client.Tests.Core;

public class GameSoundsTests
{
    [Fact]
    public void Every_sound_that_the_client_asks_for_by_name_is_there()
    {
        using var app = new App(silent: true);
        string[] heralds = [.. typeof(EventAnnounceParam).GetFields().Select(f => "announcer/{0}/" + f.GetRawConstantValue())];
        string[] calls = [.. new[] { "attack", "defend", "gather" }.Concat(Enumerable.Range(0, 15).Select(i => "quick_" + i))
            .Select(name => "signals/{0}/" + name)];
        string[] spoken = [.. heralds, .. calls];
        var names = typeof(GUISoundManager).GetFields().Select(f => "ui/" + f.Name)
            .Concat(spoken.Select(s => string.Format(s, "zh"))).Concat(spoken.Select(s => string.Format(s, "en")));
        Assert.All(names, name => Assert.True(app.Sound.Has(name), name));
    }
}
