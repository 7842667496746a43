/*
 * Plays the start of the tutorial on a simulated device: first the tutorial match, then the hints
 * in the menu. A test sets static flags of the player and of the offers, shows a new MainMenu, and
 * lets time pass until the expected state appears. With isCompletedNoviceGuidanceGame true and
 * isCompletedNoviceGuidance false, the match is skipped and TutorialController guides the player
 * through the menu. The flags are set before the menu is shown, and the results are read from
 * static state such as MatchSimulation and TutorialController.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Profile;
using Velmora.Client.Ranks;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Rewards;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

[Trait("Needs", "server")]
public sealed class TutorialStartTests
{
    [Fact]
    public void Tutorial_starts_by_itself_once_for_a_new_account() => TestDevice.Play(async device =>
    {
        TutorialStarter.IsOffered = true;
        device.Show(new MainMenu());
        device.Screen.Run(2, 1 / 30f);
        Assert.Equal(MatchModeType.NoviceGuidance, MatchSimulation.ModeType);
        Assert.Equal(1, MatchSimulation.Verified!.Config.TeamSize);

        device.Screen.Run(6, 1 / 30f);
        LocalInputNew.SendCommand(new NoviceGuidanceCommand());
        device.Screen.Run(.2f, 1 / 30f);
        Assert.Equal(GamePlayStatus.Finished, MatchSimulation.Verified!.Global.Status);
        // The second device below loads the same account from the server, so the finished tutorial
        // must have been written before the screen is replaced.
        await TapDataStorage.Instance.WaitForWrites();

        device.Screen = new();                                             // another device with the same account
        // Clears the flag in memory, so that the value true after Enter can only come from the
        // loaded account.
        UserManager.Instance.isCompletedNoviceGuidanceGame = false;
        Assert.True(await device.Enter());
        Assert.True(UserManager.Instance.isCompletedNoviceGuidanceGame);
        TutorialStarter.IsOffered = true;
        device.Show(new MainMenu());
        device.Screen.Run(2, 1 / 30f);
        // The tutorial is offered again, but the menu is still there, so no match has replaced it.
        Assert.NotNull(device.Screen.App.Scenes.Find<MainMenu>());
    });

    [Fact]
    public void Tutorial_starts_if_play_is_pressed_before_the_account_has_been_loaded() =>
        TestDevice.Run(async device =>
    {
        // Both flags become true. The first one wrongly claims that the new account has finished
        // the tutorial match, and loading the account has to correct it before the game decides
        // what to start.
        UserManager.Instance.isCompletedNoviceGuidanceGame = TutorialStarter.IsOffered = true;
        // The delay must exist before Enter sends its requests, otherwise the account could be
        // loaded before play is tapped.
        var delay = device.Disruption = Disruption.Delay("");
        var entering = device.Enter();
        var home = new MainMenu();
        device.Show(home);
        device.Tap("play");
        device.Screen.Run(.5f, .05f);
        Assert.Contains(home.Root.FindAll<Node>("waiting"), static animation => animation.IsShown);
        // The delay ends before the test awaits the pending Enter, which can't complete while its
        // responses are held back.
        await delay.End();
        Assert.True(await entering);
        device.Screen.Run(2, 1 / 30f);
        Assert.Equal(MatchModeType.NoviceGuidance, MatchSimulation.ModeType);
    });

    [Fact]
    public void Tutorial_shows_where_to_play_until_the_player_searches_for_a_match() => TestDevice.Play(async device =>
    {
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        UserManager.Instance.isCompletedNoviceGuidance = false;
        await OpenMenuAfterTutorial(device);
        Assert.Equal(1, TutorialController.instance!.currentStep);
        device.Tap("hiddenBtn");
        var scene = device.Screen.App.Scenes.All[^1];
        Assert.True(Panel.GetOrCreate<ModeView>(scene).IsOpen);

        device.Screen.Run(1, 1 / 30f);
        // Starts the search directly instead of tapping through the mode panel. The search moves
        // the tutorial from step 1 to step 2.
        MenuManager.Instance!.PlayGame((int)MatchModeType.Matching);
        await device.Until(() => TutorialController.instance!.currentStep == 2 && device.IsShown("hiddenBtn"));
        var delay = device.Disruption = Disruption.Delay("");         // the match must not cover the last text
        device.Tap("hiddenBtn");
        device.Screen.Run(2, 1 / 30f);
        Assert.True(TutorialController.IsTutorialComplete);
        await delay.End();
        await device.Until(static () => MenuManager.Instance!.isMatching);
    });

    /// <summary>Opens the menu and closes what appears by itself, until the teacher shows where to play.</summary>
    static async Task OpenMenuAfterTutorial(TestDevice device)
    {
        // The reward for the first week covers the menu at first. Escape closes it without
        // receiving it, and only then does the teacher's button appear. Callers set the two
        // tutorial flags beforehand.
        device.Show(new MainMenu());
        await device.Until(() => device.IsShown("firstWeekRewardsView"));
        device.Press(Key.Escape);
        await device.Until(() => device.IsShown("hiddenBtn"));
    }

    [Fact]
    public void Tutorial_continues_after_the_first_reward_and_the_question_for_a_name() =>
        TestDevice.Play(async device =>
    {
        SignInTests.SetDay(1);
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        UserManager.Instance.isCompletedNoviceGuidance = false;
        FirstNamePrompt.IsOffered = true;
        device.Show(new MainMenu());
        await device.Until(() => device.IsShown("newNameView"));
        // The name, the reward and the tutorial appear one after the other, so the tutorial must
        // stay inactive at each stage before its turn.
        Assert.False(TutorialController.IsTutorialActive);
        device.Type("nameInput", "Mimi");
        device.Tap("nameConfirm");
        await device.Until(() => device.IsShown("firstWeekRewardsView"));
        Assert.Equal("Mimi", UserManager.Instance.UserName);
        Assert.False(TutorialController.IsTutorialActive);
        device.Tap("receiveBtn");
        await device.Until(static () => UserManager.Instance.Account.firstWeekRewardsSignInDay == 1);
        Assert.False(TutorialController.IsTutorialActive, "the tutorial covers the reward");
    });

    [Fact]
    public void Tutorial_doesnt_return_after_the_player_has_closed_it() => TestDevice.Play(async device =>
    {
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        UserManager.Instance.isCompletedNoviceGuidance = false;
        await OpenMenuAfterTutorial(device);
        device.Tap("hiddenBtn");
        var ranks = Panel.GetOrCreate<QualifyingView>(device.Screen.App.Scenes.All[^1]);
        ranks.Open();
        // Opening the ranks brings the tutorial back, on top of the panel.
        await device.Until(static () => TutorialController.IsTutorialActive);
        device.Screen.Run(.5f, .05f);
        device.Press(Key.Escape);
        // The first Escape closes only the tutorial, and the panel beneath needs a second one.
        Assert.Equal((false, true), (TutorialController.IsTutorialActive, ranks.IsOpen));
        device.Press(Key.Escape);
        Assert.False(ranks.IsOpen);

        ranks.Open();
        await device.Until(() => ranks.Widgets.Find("playBtn").IsShown);
        // Leaves time after the panel has appeared, in which the tutorial could wrongly return.
        device.Screen.Run(1, .05f);
        Assert.False(TutorialController.IsTutorialActive);
    });
}
