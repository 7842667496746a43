/*
 * Checks that chat messages and map pins reach other players through a server, and that private
 * chat works while a match is running. The first two tests use TwoClients, sending from one side
 * and comparing what the other puts out. The last one drives the real widgets of a TestMatch
 * against a second signed-in user. Its steps build on each other, since the open page, the unread
 * flags and the friend list carry over from one step to the next.
 */
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

[Trait("Needs", "server")]
public sealed class MatchChatTests
{
    [Theory, Trait("Long", "")]
    [InlineData(0)]
    [InlineData(1)]
    public void Messages_reach_the_other_client_only_if_they_are_meant_for_its_team(int otherTeam)
    {
        using var match = new TwoClients(otherTeam);
        bool isTeamMate = otherTeam == 0;
        string hero = MenuManager.Localization(GameData.Heroes[1].HeroName);
        string[] output = match.SendMessage(InputMessageType.QuickMessage, InputMessageTeamType.Same, 3);
        Assert.Equal(isTeamMate ? ["没事不急", "zh/quick_3"] : [], output);
        output = match.SendMessage(InputMessageType.Message, InputMessageTeamType.Same, content: "hi");
        Assert.Equal(isTeamMate ? [$"<color=#92CDFF>P1-{hero}(我方)：</color>hi"] : [], output);
        // A modified client may send forbidden words.
        output = match.SendMessage(InputMessageType.Message, InputMessageTeamType.All, content: "gl Shit");
        // Team mates see the scope of the message after the sender's name. Opponents see only the
        // name, in another colour.
        string sender = isTeamMate ? $"<color=#92CDFF>P1-{hero}(全体)：</color>" : $"<color=#FF5D3C>P1-{hero}：</color>";
        Assert.Equal([sender + "gl ****"], output);
        output = match.SendMessage(InputMessageType.Emoticon, InputMessageTeamType.All, 8);
        Assert.Equal(["cat"], output);

        // Tapping a quick message closes the panel, so messageButton is needed again before the
        // emoticon page can be chosen.
        foreach (string button in (string[])["messageButton", "signalItem", "messageButton", "toggle1", "emoticonItem"])
        {
            match.App.Stage.Tap(button);
            match.Run(.6f);
        }
        // The expectation is the same for both teams, so this list also holds the quick message
        // that an opponent's client wouldn't display.
        Assert.Equal([(3, 0), (5, 8)], match.ReceivedMessages.TakeLast(2).Select(m => (m.Type, m.Index)));
    }

    /// <summary>The relay delivers the pins one after the other, and later than the sender's client predicts.</summary>
    [Fact]
    public void Map_pins_sent_at_once_are_each_shown_once()
    {
        const int PinCount = 12;
        using var match = new TwoClients(otherTeam: 0);
        int shownCount = 0;
        MatchSimulation.Session!.Events.Subscribe<EventPin>(this, _ => shownCount++);
        // No frame runs between these sends. The exact count at the end fails both for a lost pin
        // and for one shown twice, once predicted and once confirmed.
        for (int i = 0; i < PinCount; i++) MatchSimulation.Send(new PinnedMessage { Type = PinedMessageType.Attack });
        match.Run(5);
        Assert.Equal(PinCount, shownCount);
    }

    [Fact]
    public void Private_chat_works_during_a_match_with_strangers_and_friends() => TestDevice.Run(async device =>
    {
        // The match begins before the server can be reached, and so before the player is signed in.
        await Cloud.Connection.DisposeAsync();
        // The connection gets its address only from SetResult below. Awaiting device.Enter before
        // that would never finish, so its task is kept and awaited once the match is running.
        var server = new TaskCompletionSource<Uri[]>();
        Cloud.Connection = new(server.Task);
        var entering = device.Enter();
        using var match = new TestMatch();
        match.Run(.3f);
        server.SetResult([device.Server.Address]);
        Assert.True(await entering);
        var (other, user) = await device.Server.Enter();
        var chat = new ChatClient(other);
        await chat.Open();
        var receivedTexts = new List<string>();
        chat.OnMessage = message =>
        {
            receivedTexts.Add(message.Text);
            return Task.CompletedTask;
        };

        var conversation = await chat.GetOrCreateConversation(UserManager.Instance.ObjectId);
        await chat.Send(conversation, "<size=90>" + new string('喵', 40));
        await Until(() => Find("messageButton").Find("redDot").Visible);
        var newestLine = Find("scrollMsg").Children.OfType<Widget>().Single(line => line.Visible);
        Assert.Contains($"[私聊]{user.Nickname}：", newestLine.Text);
        Assert.True(Find("toggleRedDot").Visible);
        Tap("messageButton", "toggle2");
        Assert.False(Find("toggleRedDot").Visible);
        Assert.True(Find("friendContent").Children[0].Find("redDot").Visible);
        Tap("chatBtn", "friendInputField");
        Assert.False(TapChatAPI.Instance.isUnreadMessages[user.Id]);
        // From here on the sender is a friend, so the reply is marked [好友] where the first message
        // was marked [私聊].
        UserManager.Instance.friendInfos.Add(new(user, true, null));
        match.App.Stage.Focus!.OnTextTyped("gl");
        match.App.Stage.Focus!.KeyDown(Microsoft.Xna.Framework.Input.Keys.Enter);
        Assert.Contains(Find("scrollMsg").Children.OfType<Widget>(),
            line => line.Visible && line.Text.Contains($"[好友]回复{user.Nickname}：</color>gl"));
        await Until(() => receivedTexts.Count > 0);
        Assert.Equal("gl", receivedTexts[0]);
        Assert.False(Find("quickMessage").IsShown);
        // Sending the reply has closed the panel, so this tap opens it again, with the
        // conversation still selected.
        Tap("messageButton");
        var lines = Find("talkLines").Children[0].Children.Cast<Widget>().ToArray();
        // The word joiner after "<" breaks up the sender's tag, so it is shown as text instead of
        // changing the font size.
        Assert.Equal(["TA：<\u2060size=90>" + new string('喵', 40), "我：gl"], lines.Select(line => line.Text));
        // The first message needs two rows, and the reply is below it.
        Assert.True(lines[0].Size.Y > lines[1].Size.Y * 1.5f);
        Assert.Equal(lines[0].Size.Y, lines[1].Position.Y);

        // The friend answers while the panel is closed, and then while it shows another page.
        Tap("messageButton");
        await chat.Send(conversation, "hf");
        await Until(() => Find("messageButton").Find("redDot").Visible);
        Assert.True(TapChatAPI.Instance.isUnreadMessages[user.Id]);
        // Opening the panel on the conversation is enough to mark it as read. In the next step the
        // panel is open on another page, so the message stays unread until toggle2 is tapped.
        Tap("messageButton");
        Assert.False(TapChatAPI.Instance.isUnreadMessages[user.Id]);
        Tap("toggle3");
        await chat.Send(conversation, "bye");
        await Until(() => Find("toggleRedDot").Visible);
        Assert.True(TapChatAPI.Instance.isUnreadMessages[user.Id]);
        Tap("toggle2");
        Assert.False(TapChatAPI.Instance.isUnreadMessages[user.Id]);
        Tap("closeTalk");
        Assert.False(Find("friendContent").Children[0].Find("redDot").Visible);

        Node Find(string id) => match.Scene.Root.Find(id);

        void Tap(params string[] buttons)
        {
            foreach (string button in buttons)
            {
                match.App.Stage.Tap(button);
                match.Run(.1f);
            }
        }

        // The match advances only when it is told to, so each check runs one frame first.
        // Otherwise the widgets would never show what has arrived.
        Task Until(Func<bool> condition) => device.Until(() =>
        {
            match.Run(1 / 60f);
            return condition();
        });
    });
}
