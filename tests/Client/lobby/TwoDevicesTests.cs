using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>A player who has his account on two devices, and uses both.</summary>
[Trait("Needs", "server")]
public sealed class TwoDevicesTests
{
    /// <param name="isDeafTo">He hears of it before he searches; or only as the next match begins.</param>
    [Theory]
    [InlineData(""), InlineData(nameof(AskSeat))]
    public void His_match_on_one_ends_when_he_has_agreed_to_that_on_the_other(string isDeafTo) => Device.Play(async device =>
    {
        await Open(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        string match = ServerMatch.IdOf(RunningMatches.Current);
        await device.Beside(async other =>
        {
            await Open(other);
            foreach (string answer in (string[])["cancelLabel", "confirmLabel"])
            {
                Assert.Equal(match, await Cloud.Connection.Ask(new AskSeat()));
                other.IsDeafTo = isDeafTo;
                Menu.AIMatchPlay();
                await other.Press(answer);
                other.IsDeafTo = null;
                await other.Until(static () => Menu.IsAtHome && Game.Guide.Here == null || RunningMatches.Current != null);
            }
            await other.Until(static () => RunningMatches.Current != null);
        }, isSame: true);
        await device.Until(() => device.HasRead("你在另一台设备上开始了新对局，这一场没有你也在继续"));
    });

    [Fact]
    public void Who_has_pressed_sees_that_the_server_is_asked_for_it() => Device.Play(async device =>
    {
        await Open(device);
        var silence = new TaskCompletionSource();
        device.Delay = asked => asked.Name == nameof(AskSeat) ? silence.Task : Task.CompletedTask;
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("waiting"));
        silence.SetResult();
        await device.Until(static () => !Menu.IsAtHome);
    });
}
