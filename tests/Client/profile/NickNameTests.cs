/*
 * Cancels a rename while the server's answer about the first name is held back, then checks that
 * this late answer opens no confirmation and that the second name can still be saved.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Profile;

[Trait("Needs", "server")]
public sealed class NickNameTests
{
    [Fact]
    public void Renaming_ignores_a_late_response_about_a_cancelled_name() => TestDevice.Play(async device =>
    {
        var delay = device.Disruption = Disruption.DelayResponse(nameof(IsNameTaken));
        var home = new MainMenu();
        device.Show(home);
        Write("Tim");
        device.Tap("nameConfirm");
        device.Tap("nameCancel");
        Write("Tom");
        // Tim's answer arrives only after Tom is typed. Waiting for zero pending requests and
        // running a second of frames gives a wrong reaction time to show.
        await delay.End();
        await Wait.Until(static () => Cloud.Connection.PendingRequests == 0);
        device.Screen.Run(1, .05f);
        Assert.False(device.IsShown("confirmLabel"));
        device.Tap("nameConfirm");
        await device.Press("confirmLabel");
        await device.Until(static () => UserManager.Instance.UserName == "Tom");

        void Write(string name)
        {
            device.Tap("ChangeNameButton");
            device.Type("nameInput", name);
        }
    });
}
