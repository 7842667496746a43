/*
 * Checks that the settings report their changes as events, keep them over a restart and show the
 * right texts. The constructor listens to the events of the settings and writes each as a line of
 * name and value into events, which the tests compare. Open stands for a restart: it clears the
 * scene, builds a new SettingView and opens it by a tap. It also empties events, so a test sees
 * only what happens afterwards.
 */
using Velmora.Client.Settings;

namespace Velmora.Client.Tests.Settings;

public sealed class SettingTests : IDisposable
{
    readonly TestScene test = new();
    readonly List<string> events = [];

    public SettingTests()
    {
        // The invariant culture keeps the decimal point the same on every machine. The cast
        // requires that these events carry a FloatData.
        foreach (string name in eventNames)
            ObjectEventDispatcher.dispatcher.AddEventListener(name,
                e => events.Add(FormattableString.Invariant($"{e.eventType} {((FloatData)e.eventParams!).value}")));
    }

    /// <summary>Every event that begins with "change_" belongs to a setting, except the change of the player.</summary>
    static readonly string[] eventNames =
    [
        .. typeof(EventTypeName).GetFields().Select(static field => (string)field.GetValue(null)!)
            .Where(static name => name is EventTypeName.MUSIC_VALUE_SLIDER
                || name.StartsWith("change_") && name != EventTypeName.CHANGE_PLAYER).Order()
    ];

    public void Dispose() => test.Dispose();

    /// <summary>Opens the settings of a new scene, as after a restart.</summary>
    SettingView Open()
    {
        // Copied to an array first, because destroying a node changes the list of children.
        foreach (var node in test.Root.Children.ToArray()) node.Destroy();
        var opener = test.Root.Add(new Widget { Ids = ["opener"], Size = new(90), TakesTouches = true });
        var view = Panel.AddTo(test.Scene, new SettingView());
        opener.Clicked += view.SetActive;
        view.Init();
        // Init reports the stored settings. Clearing after it leaves only what opening the view or
        // a later tap reports.
        events.Clear();
        test.App.Stage.Tap("opener");
        test.Run(.3f);
        return view;
    }

    [Theory]
    [InlineData("stickHalf", "change_analog_mode 1")]
    [InlineData("stickFixed", "change_analog_mode 2")]
    [InlineData("attackPercent", "change_auto_attack_mode 1")]
    [InlineData("attackFixed", "change_attack_fixed 2")]
    [InlineData("attackIndicator", "change_attack_indicator 0")]
    [InlineData("portraitLock", "change_portrait_lock 1")]
    public void Setting_is_reported_once_and_again_after_a_restart(string button, string expected)
    {
        Open();
        test.App.Stage.Tap(button);
        Assert.Equal([expected], events);
        var view = Open();
        Assert.Empty(events);
        view.Init();
        // Init must report each setting exactly once. Both sides are sorted, so the order of the
        // reports doesn't matter, but a missing or doubled name fails.
        Assert.Equal(eventNames, events.Select(line => line.Split(' ')[0]).Order());
        Assert.Contains(expected, events);
    }

    [Fact]
    public void Settings_show_the_player_id_even_if_the_sign_in_is_late()
    {
        var view = Open();
        view.Close();
        UserManager.Instance.ShortId = "4711";
        // The text has to be set at each opening. If only Init set it, an id that arrives later
        // would never be shown.
        view.Open();
        Assert.EndsWith("ID 4711", test.Root.Find<Widget>("version").Text);
    }

    [Fact]
    public void Music_that_is_switched_off_shows_zero_and_keeps_its_volume()
    {
        Open();
        var bar = test.Root.Find("music").Find<Widget>("slideBar");
        var knob = bar.Find("knob");
        float distance = bar.Bounds.Width - knob.Bounds.Width;
        // The middle of the knob can only travel the width of the bar less that of the knob. With
        // a bar of 200 and a knob of 40, .555 of the way is 20 + 160 * .555 = 108.8 from the left
        // edge.
        var position = new Vector2(bar.Bounds.X + knob.Bounds.Width / 2 + distance * .555f, bar.Bounds.Middle.Y);
        test.App.Stage.HandlePointer(1, TouchPhase.Down, position * test.App.Stage.PixelsPerUnit);
        test.App.Stage.HandlePointer(1, TouchPhase.Up, position * test.App.Stage.PixelsPerUnit);
        Assert.Equal("55%", Value());
        // The label shows whole percents, but the stored volume is finer. It is this stored value
        // that must come back when the music is switched on again.
        float volume = test.App.Preferences.GetFloat(SettingView.MusicValue);
        Assert.Equal(.555f, volume, .001f);

        Switch();
        Assert.Equal(("0%", "music_value_slider 0"), (Value(), events[^1]));
        test.App.Stage.HandlePointer(1, TouchPhase.Down,
            position * test.App.Stage.PixelsPerUnit);  // the slider is locked
        Assert.Equal("0%", Value());
        // The switch must survive the restart as well: the new view first reports 0, not the
        // stored volume.
        Open().Init();
        Assert.Equal("music_value_slider 0", events[0]);
        Switch();
        Assert.Equal(FormattableString.Invariant($"music_value_slider {volume}"), events[^1]);
        Assert.Equal("55%", Value());

        // Both helpers search the scene at each call, because Open destroys the widgets that were
        // found before.
        string Value() => test.Root.Find("music").Find<Widget>("value").Text;
        void Switch() => test.App.Stage.Tap(test.Root.Find("music").Find("toggle"));
    }
}
