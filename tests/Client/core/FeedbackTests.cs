/*
 * Tests timed feedbacks, the manager that shows and hides the main buttons, and the interface
 * sounds. Each test attaches what it needs to its own scene and moves time forward with test.Run,
 * so delays and durations count in simulated seconds. Assertions right after a call, without a
 * Run, check effects that must be immediate.
 */
namespace Velmora.Client.Tests.Core;

public sealed class FeedbackTests : IDisposable
{
    readonly TestScene test = new();

    public void Dispose() => test.Dispose();

    FeedbackPlayer CreateMotion(float seconds, Action? step = null) =>
        new(test.App, new MotionFeedback(seconds, _ => step?.Invoke()));

    [Fact]
    public void Feedbacks_start_after_a_delay_may_be_skipped_by_chance_and_can_be_stopped()
    {
        int steps = 0;
        var delayedFeedback = new MotionFeedback(1, _ => steps++) { InitialDelay = .5f };
        // Adding 1000 would push the count out of the range checked below if this feedback or the
        // inactive one ran at all.
        var feedbackWithoutChance = new MotionFeedback(1, _ => steps += 1000) { Chance = 0 };
        var inactiveFeedback = new MotionFeedback(1, _ => steps += 1000) { Active = false };
        var player = new FeedbackPlayer(test.App, delayedFeedback, feedbackWithoutChance, inactiveFeedback);
        player.Play();
        test.Run(.4f);
        // The delay of .5 seconds isn't over after .4, but the player already counts as playing.
        Assert.Equal((0, true), (steps, player.IsPlaying));
        Assert.Equal((true, false), (feedbackWithoutChance.WasSkipped, delayedFeedback.WasSkipped));
        test.Run(.2f);
        // After .6 seconds in all, the motion has run for about .1, which is a few frames.
        Assert.InRange(steps, 1, 30);
        player.Stop();
        int before = steps;
        test.Run(1);
        Assert.Equal((before, false), (steps, player.IsPlaying));
    }

    [Fact]
    public void Main_button_animation_is_not_restarted_while_it_runs()
    {
        int stepCount = 0;
        var animation = CreateMotion(1, () =>
        {
            if (test.App.FrameTime > 0) stepCount++;
        });
        var manager = test.Root.Attach(new GUIFeedbacksManager { ShowMainButtonFeedbacks = animation });
        test.Run(.5f);
        int before = stepCount;
        manager.PlayShowMainButtonFeedbacks();
        // The animation of 1 second is only half done, so the call must not take a step of its
        // own.
        Assert.Equal(before, stepCount);
        test.Scene.Root.Destroy();
        // Destroying the scene must clear the static instance, or later scenes would find a dead
        // manager.
        Assert.Null(GUIFeedbacksManager.Instance);
    }

    [Fact]
    public void Main_buttons_are_visible_only_while_no_panel_is_open()
    {
        var shop = test.Root.Add(new Node { Visible = false });
        var mail = test.Root.Add(new Node { Visible = false });
        var manager = test.Root.Attach(new GUIFeedbacksManager
        {
            views = [shop, mail],
            ShowMainButtonFeedbacks = CreateMotion(.1f),
            HideMainButtonFeedbacks = CreateMotion(.1f)
        });
        // Longer than the motions of .1 seconds, so none is still running when the calls below
        // begin.
        test.Run(.2f);
        Assert.True(manager.isMainButtonShown);
        manager.PlayHideMainButtonFeedbacks();
        // Hiding has no effect while all views are invisible.
        Assert.True(manager.isMainButtonShown);
        shop.Visible = mail.Visible = true;
        manager.PlayHideMainButtonFeedbacks();
        Assert.False(manager.isMainButtonShown);
        shop.Visible = false;
        manager.PlayShowMainButtonFeedbacks();
        // The mail is still open, and one visible view is enough to keep the buttons hidden.
        Assert.False(manager.isMainButtonShown);
        mail.Visible = false;
        manager.PlayShowMainButtonFeedbacks();
        Assert.True(manager.isMainButtonShown);
    }

    [Fact]
    public void Button_plays_a_click_unless_it_is_quiet_or_its_action_plays_another_sound()
    {
        var sounds = test.Root.Attach(new GUISoundManager());
        var plainButton = new Widget();
        var saleButton = new Widget();
        var quietButton = new Widget { IsQuiet = true };
        // An empty handler makes the button react to clicks without playing a sound of its own.
        plainButton.Clicked += static () => { };
        saleButton.Clicked += sounds.PlaySaleSound;
        quietButton.Clicked += static () => { };
        // Each case holds the button, whether the common click is expected, and whether the sale
        // sound is.
        var cases = new[] { (plainButton, true, false), (saleButton, false, true), (quietButton, false, false) };
        foreach (var (button, playsClick, playsSale) in cases)
        {
            test.Root.Add(button);
            test.Run(.1f);
            button.Click();
            Assert.Equal((playsClick, playsSale), (sounds.CommonButtonClick!.IsPlaying, sounds.SaleSound!.IsPlaying));
            // Both sounds are stopped, so that one still playing can't affect the next case.
            sounds.CommonButtonClick.Stop();
            sounds.SaleSound.Stop();
        }
    }

    [Fact]
    public void Every_interface_sound_has_a_file()
    {
        var sounds = test.Root.Attach(new GUISoundManager());
        // Goes through all public fields, so a sound added later is checked too.
        Assert.All(typeof(GUISoundManager).GetFields(), f => Assert.NotNull(f.GetValue(sounds)));
        sounds.PlayBadgeEntranceSound();
        Assert.True(sounds.BadgeEntranceSound!.IsPlaying);
        sounds.StopBadgeEntranceSound();
        Assert.False(sounds.BadgeEntranceSound.IsPlaying);
        sounds.SaleSound = null;
        // A missing sound must be ignored; the test passes if this doesn't throw.
        sounds.PlaySaleSound();
    }
}
