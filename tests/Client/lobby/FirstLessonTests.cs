/*
 * Signs in, offers the first lesson and loads the menu, then checks whether the tutorial match
 * starts by itself. Each TestScene stands for one device, while the account and the match are
 * static and outlive it. The tests therefore set FirstLesson.IsOffered and the completion flag
 * themselves before they rely on them.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

public sealed class FirstLessonTests
{
    [Fact]
    public void A_new_account_goes_straight_into_its_first_match_and_never_again() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        Assert.True(await SignIn(device, scene));
        FirstLesson.IsOffered = true;
        scene.App.Scenes.Load(new MainMenu());
        // Two seconds are 60 frames at this step, time enough for the menu to give way to the
        // match.
        scene.Run(2, 1 / 30f);
        Assert.Equal((MatchModeType.NoviceGuidance, 1), (MatchSimulation.ModeType, MatchSimulation.Verified!.Config.TeamSize));

        scene.Run(6, 1 / 30f);
        // This command ends the tutorial, so the match is finished a few frames later.
        LocalInputNew.SendCommand(new NoviceGuidanceCommand());
        scene.Run(.2f, 1 / 30f);
        Assert.Equal(GamePlayStatus.Finished, MatchSimulation.Verified!.Global.Status);
        // The completion must be stored before the second sign-in, which would otherwise read the
        // old account.
        await TapDataStorage.Instance.Settled();

        using var other = new TestScene();                                 // another device, the same account
        // Clears the local flag, so that it can only become true again through the stored account.
        UserManager.Instance.isCompletedNoviceGuidanceGame = false;
        Assert.True(await SignIn(device, other));
        Assert.True(UserManager.Instance.isCompletedNoviceGuidanceGame);
        FirstLesson.IsOffered = true;
        other.App.Scenes.Load(new MainMenu());
        other.Run(2, 1 / 30f);
        Assert.NotNull(other.App.Scenes.Find<MainMenu>());
        // The flag is static and would stay on for the tests that follow.
        FirstLesson.IsOffered = false;
    });

    [Fact]
    public void Play_pressed_before_the_account_is_known_leads_there_too() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        // Claims that the lesson is done although the account is new. The sign-in must correct
        // this before the menu decides.
        UserManager.Instance.isCompletedNoviceGuidanceGame = FirstLesson.IsOffered = true;
        // Not awaited here, so that play is pressed while the account is still unknown.
        var record = SignIn(device, scene);
        scene.App.Scenes.Load(new MainMenu());
        scene.Run(.5f, 1 / 30f);
        scene.App.Stage.Tap("play");
        Assert.NotNull(scene.App.Scenes.Find<MainMenu>());
        Assert.True(await record);
        scene.Run(2, 1 / 30f);
        Assert.Equal(MatchModeType.NoviceGuidance, MatchSimulation.ModeType);
    });

    /// <summary>
    /// Start only sets the sign-in off. Its outcome comes from the static Record, which tells
    /// whether it succeeded.
    /// </summary>
    static async Task<bool> SignIn(Device device, TestScene scene)
    {
        new LoginManager(device.SignIn, scene.App.Preferences).Start();
        return await LoginManager.Record;
    }
}
