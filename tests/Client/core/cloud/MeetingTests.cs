/*
 * Takes a player through befriending, inviting, chatting and parting with a peer that runs as a
 * process of its own. The peer gets the server's address as its argument and writes its short code
 * as its first line of output; after that the two meet only through the server. The test waits for
 * each reaction before its next step, and the peer's exit code tells whether its side went well.
 */
using System.Diagnostics;

namespace Velmora.Client.Tests.Core;

[Trait("Needs", "server")]
public sealed class MeetingTests
{
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    [Fact]
    public void Two_players_meet_talk_and_part() => Device.Run(async device =>
    {
        using var scene = new TestScene();
        scene.Root.Attach(new MenuManager());
        await device.SignIn.Anew();
        using var peer = Process.Start(new ProcessStartInfo("dotnet", [typeof(Peer).Assembly.Location, device.Server.Address.ToString()]) { RedirectStandardOutput = true })!;
        try
        {
            // Limits the wait to a minute, so that a peer that never starts fails the test instead
            // of hanging it.
            string code = (await peer.StandardOutput.ReadLineAsync().WaitAsync(TimeSpan.FromMinutes(1)))!;
            var live = new List<(bool IsWorld, string Text)>();
            await Chat.AddListener((isWorld, _, text, _) => live.Add((isWorld, text)));
            await Chat.JoinComprehensiveChatRoom((_, _, _, _) => { });
            Friends.AddFriendStatusChangedDelegate(() => { }, (_, _) => { });

            await Friends.AddFriendByShortCode(code);
            await device.Until(() => Player.friendInfos.Exists(friend => friend.RichPresence?.GetValueOrDefault("status") == "房间中"));
            string id = Player.friendInfos.Single(friend => friend.Online).User.Id;
            await Friends.SetRichPresence("inviteable", $"garden/{id}/4");
            await device.Until(() => live.Contains((false, "I come to garden")));
            Assert.True(Chat.isUnreadMessages[id]);
            await Chat.OnRead(id);
            Assert.False(Chat.isUnreadMessages[id]);
            await Chat.SendChat("comprehensive", "hello");
            await device.Until(() => live.Contains((true, "hello " + Player.UserName)));

            await Friends.SetRichPresenceAwait("delete", id);
            // The peer has to end by itself once the friendship is over; only then is the friend
            // list final.
            await peer.WaitForExitAsync().WaitAsync(TimeSpan.FromMinutes(1));
            Assert.Equal(0, peer.ExitCode);
            Assert.Empty((await Friends.QueryFriendList())!);
        }
        finally { if (!peer.HasExited) peer.Kill(); }
    });
}
