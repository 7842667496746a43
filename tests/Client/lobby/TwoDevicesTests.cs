/*
 * Runs two clients for one account, to check what happens to a match on the first device when the
 * player acts on the second. Most of the work is in nested callbacks: the outer one plays on the
 * first device, and RunOtherClient with isSamePlayer plays on the second while the first match is
 * still running. The server's answer to GetCurrentMatch links the two, and tests delay or lose
 * that answer to reach states that depend on timing.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>A player who uses the same account on two devices.</summary>
[Trait("Needs", "server")]
public sealed class TwoDevicesTests
{
    /// <param name="unansweredRequest">
    /// the request that gets no response, or "". Without a response to <see cref="GetCurrentMatch"/>, the second device
    /// learns of the first match only when it starts another one
    /// </param>
    [Theory]
    [InlineData(""), InlineData(nameof(GetCurrentMatch))]
    public void Match_on_one_device_ends_when_the_player_confirms_a_new_match_on_another_device(
        string unansweredRequest) =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        // Remembered before the second client starts, to compare it with what the server reports
        // there.
        string match = ServerMatch.IdOf(RunningMatches.Current);
        await device.RunOtherClient(async other =>
        {
            await OpenHome(other);
            foreach (string answer in (string[])["cancelLabel", "confirmLabel"])
            {
                // Checked at the start of both passes. In the second pass it proves that
                // cancelling has left the first match untouched.
                Assert.Equal(match, await Cloud.Connection.Request(new GetCurrentMatch()));
                other.Disruption = unansweredRequest == "" ? null : Disruption.Lose(unansweredRequest);
                Menu.AIMatchPlay();
                await other.Press(answer);
                // Ends the disruption after the answer, so that the requests that follow are
                // answered normally.
                other.Disruption = null;
                // Cancelling ends at home without a membership, confirming ends in a match. The
                // first condition may also hold briefly after confirming, so the wait after the
                // loop insists on the match.
                await other.Until(static () => Menu.IsAtHome && CurrentLobby.Navigator.Membership == null
                    || RunningMatches.Current != null);
            }
            await other.Until(static () => RunningMatches.Current != null);
        }, isSamePlayer: true);
        await device.Until(() => device.HasShown("你在另一台设备上开始了新对局，这一场没有你也在继续"));
    });

    /// <summary>
    /// Otherwise the friends' search would end, because the player seems to be in the other match.
    /// </summary>
    [Fact]
    public void Player_who_accepts_an_invitation_is_asked_whether_to_leave_the_match_on_another_device() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        // Built while the lobby state still belongs to the first device's match. The second client
        // sends it later, to act as the first device reconnecting.
        var reconnection = new EnterMatch(UIMain.Client!.Guest!, CurrentLobby.State.Key, KnownTicks: 1);
        await device.RunOtherClient(async other =>
        {
            await OpenHome(other);
            var host = await TestFriend.SignInFriend(other);
            string room = RoomProperties.CreatePrivateName();
            await host.Enter(JoinMethod.Create, room, TeamRoom.CreateOptions(MatchModeType.Matching));
            await host.Update(room, new() { { RoomProperties.InvitedPlayers, [Player.ObjectId] } });
            // The task isn't awaited yet, because it can't finish before the question has been
            // answered.
            var acceptance = Menu.JoinFriend(room, MatchModeType.Matching);
            await other.Press("cancelLabel");
            await acceptance;
            Assert.True(Menu.IsAtHome);
            _ = Menu.JoinFriend(room, MatchModeType.Matching);
            await other.Press("confirmLabel");
            await other.Until(() => CurrentRoom == room);
            await other.Until(static async () => await Cloud.Connection.Request(new GetCurrentMatch()) == "");

            // The other device is still on, and returns to the match after a short gap in its connection.
            await Cloud.Connection.Request(reconnection);
            // The player leaves the friend's room and accepts again after the reconnection. No
            // button is pressed this time, so the call completes only if the question isn't
            // repeated.
            Menu.Leave();
            await Menu.JoinFriend(room, MatchModeType.Matching);
            await other.Until(static async () => await Cloud.Connection.Request(new GetCurrentMatch()) == "");
        }, isSamePlayer: true);
    });

    [Fact]
    public void Accepted_invitation_doesnt_take_the_player_out_of_a_room_that_they_have_opened_meanwhile() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        // Holds the acceptance at its question to the server, so that the player can open a room
        // in the meantime.
        var delay = device.Disruption = Disruption.Delay(nameof(GetCurrentMatch));
        var acceptance = Menu.JoinFriend("friend's room", MatchModeType.Matching);
        Menu.OnCreateRoomClick();
        await device.Until(static () => Menu.Page == MenuPage.Room);
        // Released only once the player's own room is open. The late acceptance then has to notice
        // the change and keep that room.
        await delay.End();
        await device.Until(() => acceptance.IsCompleted);
        Assert.IsType<LobbyState.CustomRoom>(CurrentLobby.State);
    });

    [Fact]
    public void Match_that_the_player_has_left_cannot_be_continued_on_any_device() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(static () => RunningMatches.Current != null);
        GameManager.Leave(device.Screen.App);
        // Leaving is reported through the outbox. Asking the server before the outbox is empty
        // could still return the match.
        await device.Until(static () => Outbox.Instance.PendingChanges.Count == 0);
        Assert.Equal("", await Cloud.Connection.Request(new GetCurrentMatch()));
    });

    [Fact]
    public void Starting_a_match_shows_that_the_client_waits_for_the_server() => TestDevice.Play(async device =>
    {
        await OpenHome(device);
        // Without the delay, the waiting sign could vanish before the test sees it.
        var delay = device.Disruption = Disruption.Delay(nameof(GetCurrentMatch));
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("waiting"));
        await delay.End();
        await device.Until(static () => !Menu.IsAtHome);
    });
}
