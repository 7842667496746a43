using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>A player who uses the same account on two devices.</summary>
[Trait("Needs", "server")]
public sealed class TwoDevicesTests
{
    /// <param name="unansweredRequest">
    /// the request that gets no response; without GetCurrentMatch the device learns of the match only when the next one
    /// begins
    /// </param>
    [Theory]
    [InlineData(""), InlineData(nameof(GetCurrentMatch))]
    public void Match_on_one_device_ends_when_the_player_agrees_to_that_on_the_other(string unansweredRequest) =>
        TestDevice.Play(async device =>
    {
        await Open(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        string match = ServerMatch.IdOf(RunningMatches.Current);
        await device.RunOtherClient(async other =>
        {
            await Open(other);
            foreach (string answer in (string[])["cancelLabel", "confirmLabel"])
            {
                Assert.Equal(match, await Cloud.Connection.Request(new GetCurrentMatch()));
                other.UnansweredRequest = unansweredRequest;
                Menu.AIMatchPlay();
                await other.Press(answer);
                other.UnansweredRequest = null;
                await other.Until(static () => Menu.IsAtHome && Game.Navigator.Here == null
                    || RunningMatches.Current != null);
            }
            await other.Until(static () => RunningMatches.Current != null);
        }, isSame: true);
        await device.Until(() => device.HasRead("你在另一台设备上开始了新对局，这一场没有你也在继续"));
    });

    [Fact]
    public void Match_that_the_player_has_left_is_no_longer_theirs_on_any_device() => TestDevice.Play(async device =>
    {
        await Open(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        GameManager.Leave(device.Screen.App);
        await device.Until(static () => Outbox.Instance.Pending.Count == 0);
        Assert.Equal("", await Cloud.Connection.Request(new GetCurrentMatch()));
    });

    [Fact]
    public void Starting_a_match_shows_that_the_client_waits_for_the_server() => TestDevice.Play(async device =>
    {
        await Open(device);
        var silence = new TaskCompletionSource();
        device.Delay = request => request.Name == nameof(GetCurrentMatch) ? silence.Task : Task.CompletedTask;
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("waiting"));
        silence.SetResult();
        await device.Until(static () => !Menu.IsAtHome);
    });
}
