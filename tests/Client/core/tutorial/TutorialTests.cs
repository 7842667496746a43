/*
 * Plays the NoviceGuidance script in a test scene and follows the controller through its steps,
 * pauses and end. The constructor puts the play button into the scene and attaches the loader
 * before the controller; Load then starts the script and lets it run until the first step is
 * shown. The tests move on by taps or by calling the controller, and read the static tutorialState
 * together with the counters, which are raised by the button and by TutorialEvents.
 */
namespace Velmora.Client.Tests.Core;

/// <summary>Tests the tutorial of the menu on a page that contains only a play button.</summary>
public sealed class TutorialTests : IDisposable
{
    readonly TestScene test = new();
    readonly Widget playButton;
    readonly TutorialController tutorial;
    int pressCount, stepCount, completionCount;

    public TutorialTests()
    {
        playButton = AddButton("playBtn");
        playButton.Clicked += () => pressCount++;
        TutorialEvents.OnTutorialNext += () => stepCount++;
        TutorialEvents.OnTutorialComplete += () => completionCount++;
        var screen = test.Root.Add(test.App.Screens.Build("tutorial"));
        screen.Find("softMask").Visible = false;
        screen.Attach(new TutorialLoader());
        tutorial = screen.Attach(new TutorialController());
    }

    public void Dispose() => test.Dispose();

    /// <summary>
    /// Inserts the button as the first child, so that the tutorial's screen keeps its place after
    /// it, even for a button that is added in the middle of a test.
    /// </summary>
    Widget AddButton(string id) => test.Root.Insert(0,
        new Widget { Ids = [id], Position = new(500, 300), Size = new(200, 80), TakesTouches = true });

    bool IsShown(string id) => test.Root.Find(id).IsShown;

    void Load()
    {
        TutorialLoader.instance!.Load("NoviceGuidance", sendLoadedEvent: true);
        test.Run(.5f);
    }

    [Fact]
    public void Tutorial_tap_on_the_target_presses_it_and_continues()
    {
        Load();
        // The first step offers nextBtn. A step whose target has been found offers hiddenBtn
        // instead, so these two values tell which kind is shown.
        Assert.Equal((0, true, false), (tutorial.currentStep, IsShown("nextBtn"), IsShown("hiddenBtn")));
        test.App.Stage.Tap("nextBtn");
        test.Run(1);
        Assert.Equal((1, TutorialController.State.Inactive), (stepCount, TutorialController.tutorialState));
        Assert.False(IsShown("bg"));

        // The argument is the step before the one that appears: ShowStep(0) leads to currentStep
        // 1.
        tutorial.ShowStep(0);
        test.Run(.8f);
        // After .8 seconds the step is current but can't be continued yet. The tap on hiddenBtn
        // comes after another .7 seconds.
        Assert.Equal((1, false, false), (tutorial.currentStep, IsShown("nextBtn"), IsShown("hiddenBtn")));
        test.Run(.7f);
        var popup = test.Root.Find("TutorialPopup").Bounds;
        // The popup must not cover the target, and it must lie within the page: its intersection
        // with the root is then the popup itself.
        Assert.True(popup.Intersect(playButton.Bounds).IsEmpty && popup.Intersect(test.Root.Bounds) == popup,
            $"{popup} lies over {playButton.Bounds}");
        test.App.Stage.Tap("hiddenBtn");
        // The tap reaches the real button as well as the tutorial. It is the first press but the
        // second step, as nextBtn was tapped before.
        Assert.Equal((1, 2), (pressCount, stepCount));
        Assert.Equal(TutorialController.State.FadingOut, TutorialController.tutorialState);
        Assert.False(IsShown("hiddenBtn"));
    }

    [Fact]
    public void Tutorial_searches_once_more_for_a_missing_target()
    {
        Load();
        tutorial.ShowStep(1);                                               // startMatchingBnt doesn't exist yet
        test.Run(.1f);
        // Appears .1 seconds after the step was requested, so it can be found only if the
        // controller searches again.
        var start = AddButton("startMatchingBnt");
        start.Clicked += () => pressCount++;
        test.Run(1.5f);
        Assert.Equal((2, false, true), (tutorial.currentStep, IsShown("nextBtn"), IsShown("hiddenBtn")));

        start.Destroy();
        tutorial.ShowStep(1);
        test.Run(.1f);
        // Without the target the step falls back to nextBtn, which keeps the tutorial from getting
        // stuck.
        Assert.Equal((2, true, false), (tutorial.currentStep, IsShown("nextBtn"), IsShown("hiddenBtn")));

        tutorial.ShowStep(2);                                               // beyond the last step
        test.Run(1);
        Assert.Equal((1, TutorialController.State.Completed), (completionCount, TutorialController.tutorialState));
    }

    [Fact]
    public void Tutorial_step_that_is_not_forced_appears_after_a_pause()
    {
        Load();
        TutorialController.delay = .5f;
        // Without force the controller waits for the delay first: currentStep stays 0 until the .5
        // seconds are over, which the run of .6 covers.
        tutorial.InternalNext(force: false);
        Assert.Equal((0, TutorialController.State.Delaying), (tutorial.currentStep, TutorialController.tutorialState));
        test.Run(.6f);
        // The delay is static and would otherwise slow down the tests that run later.
        TutorialController.delay = 0;
        Assert.Equal((1, TutorialController.State.Playing), (tutorial.currentStep, TutorialController.tutorialState));
    }

    [Fact]
    public void Tutorial_allows_one_controller_and_ignores_a_missing_script()
    {
        TutorialLoader.instance!.Load("no such script", sendLoadedEvent: true);
        test.Run(.5f);
        Assert.False(IsShown("TutorialPopup"));
        // The constructor has already attached a controller, so a second one is refused.
        Assert.Throws<InvalidOperationException>(() => test.Root.Attach(new TutorialController()));
        tutorial.Node.Destroy();
        // Destroying the node must clear the static reference, or no new controller could take its
        // place.
        Assert.Null(TutorialController.instance);
    }

    [Fact]
    public void Every_tutorial_text_is_in_the_text_table()
    {
        // Takes the scripts from the data folder, so a new tutorial is checked without a change
        // here. Read expects the name without its extension.
        foreach (string file in Directory.GetFiles(Screen.Storage.DataPath.Combine("tutorials")))
            foreach (var step in Tutorial.Read(Path.GetFileNameWithoutExtension(file))!.tutorial_steps)
                Assert.Contains(step.text, test.App.Texts.Keys);
    }
}
