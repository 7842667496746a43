/*
 * Checks the message panel, the signals and the message lines of a single match, without a server.
 * The constructor collects what the client sends in sentMessages, so tests of outgoing messages
 * tap widgets and read that list. Tests of incoming messages raise events or call the receiving
 * methods, and then look at the visible widgets. Each test has to call StartMatch before it uses
 * the helpers, and has to set up lobby facts or preferences no later than that.
 */
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class MessageTests : IDisposable
{
    readonly List<InputMessageData> sentMessages = [];
    /// <summary>
    /// Null until StartMatch has run. Dispose relies on it too, so a test that never starts a match
    /// would fail there.
    /// </summary>
    TestMatch match = null!;

    public MessageTests() => ObjectEventDispatcher.dispatcher.AddEventListener(EventTypeName.SEND_MESSAGE,
        e => sentMessages.Add((InputMessageData)e.eventParams!));

    public void Dispose() => match.Dispose();

    void StartMatch(MatchModeType mode = MatchModeType.AIMatching, Action<Preferences>? setPreferences = null)
    {
        match = new(mode: mode, setPreferences: setPreferences);
        match.Run(.3f);
    }

    Node MessagePanel => match.Scene.Root.Find("quickMessage");
    /// <summary>
    /// Hidden rows are left out, so an index into the result counts only what the player can see.
    /// </summary>
    List<Node> GetRows(string list) => [.. MessagePanel.Find(list).Children.Where(row => row.Visible)];

    void Tap(string button) => Tap(match.Scene.Root.Find(button));

    void Tap(Node button)
    {
        match.App.Stage.Tap(button);
        match.Run(.02f);
    }

    void Write(string text)
    {
        // The button toggles the panel, so tapping it while the panel is open would close it.
        if (!MessagePanel.IsShown) Tap("messageButton");
        Tap("inputField");
        match.App.Stage.Focus!.OnTextTyped(text);
        match.App.Stage.Focus!.KeyDown(Microsoft.Xna.Framework.Input.Keys.Enter);
        match.Run(.02f);
    }

    [Fact]
    public void Message_panel_offers_what_the_player_has_chosen()
    {
        StartMatch(setPreferences: preferences =>
        {
            // The IDs are separated by "&". Only 3 and 0 survive, in this order: -1 and 99 have no
            // message, "x" and the empty entry aren't numbers, and 99999999999 doesn't fit into an
            // int. In the same way, 7000 is dropped from the emoticons.
            preferences.SetText("local_quick_message_ids", "3&-1&x&&99&0&99999999999&");
            preferences.SetText("local_emoticon_ids", "8&7000&");
        });
        Tap("messageButton");
        Assert.Equal(["没事不急", "666"], GetRows("quickMessageContent").Select(row => ((Widget)row).Text));
        // The second row holds message 0, so the index sent below must be the message's ID and not
        // the row number.
        Tap(GetRows("quickMessageContent")[1]);
        Assert.False(MessagePanel.IsShown);
        Tap("messageButton");
        Tap("toggle1");
        Tap(Assert.Single(GetRows("emoticonContent")));
        Assert.Equal([(3, 0, 0), (5, 8, 1)], sentMessages.Select(m => (m.Type, m.Index, m.TeamType)));
    }

    [Fact]
    public void Signals_and_emoticons_are_rate_limited()
    {
        StartMatch(setPreferences: preferences => preferences.SetText("local_emoticon_ids", "8&"));
        Tap("attackSignal");
        Tap("gatherSignal");
        // The second signal comes .02 s after the first and is dropped. The third comes after 4.84
        // s, still too early, and the fourth after 5.06 s is sent. Signals that were refused
        // therefore don't start the waiting time again.
        match.Run(4.8f);
        Tap("defendSignal");
        Assert.Single(sentMessages);
        match.Run(.2f);
        Tap("defendSignal");
        Assert.Equal([0, 1], sentMessages.Select(m => m.Type));

        Tap("messageButton");
        Tap("toggle1");
        Tap(GetRows("emoticonContent")[0]);
        // Right after an emoticon the button doesn't open the panel, but 3 s later it does.
        Tap("messageButton");
        Assert.False(MessagePanel.IsShown);
        match.Run(3);
        Tap("messageButton");
        Assert.True(MessagePanel.IsShown);
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value = 0;
        Tap(GetRows("emoticonContent")[0]);
        // With a health of 0 the tap still closes the panel but sends nothing. The three messages
        // are the two signals and the first emoticon.
        Assert.Equal((false, 3), (MessagePanel.IsShown, sentMessages.Count));
    }

    [Fact]
    public void Message_is_sent_with_Enter_unless_it_contains_a_forbidden_word()
    {
        StartMatch();
        Write("一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十🐱");
        // The first 30 characters are sent. The emoji after them takes two UTF-16 units and must
        // be dropped whole, not cut in half.
        Assert.Equal("一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十", sentMessages[0].Content.ToString());
        Tap("messageButton");
        Tap("inputField");
        match.App.Stage.Focus!.OnTextTyped("gl hf");
        // Changing the scope takes the focus from the field but neither sends nor clears its text.
        // Write then appends "!" to it, and the message goes out with team type 1 instead of 0.
        Tap("scope");
        Assert.Single(sentMessages);
        Write("!");
        Assert.Equal(("gl hf!", 1), (sentMessages[1].Content.ToString(), sentMessages[1].TeamType));
        Write("Shit");
        // The panel stays open, so the player can rephrase the message.
        Assert.Equal((true, 2), (MessagePanel.IsShown, sentMessages.Count));
    }

    [Fact]
    public void Practice_match_only_sends_emoticons()
    {
        StartMatch(MatchModeType.Practice, preferences => preferences.SetText("local_emoticon_ids", "8&"));
        match.Scene.Root.Find<Widget>("attackSignal").Click();
        Write("hello");
        Tap("messageButton");
        Tap(GetRows("quickMessageContent")[0]);
        Assert.Empty(sentMessages);
        Tap("messageButton");
        Tap("toggle1");
        Tap(GetRows("emoticonContent")[0]);
        Assert.Single(sentMessages);
    }

    [Theory]
    [InlineData(MatchModeType.Matching, false, 1)]
    [InlineData(MatchModeType.Matching, true, 2)]
    [InlineData(MatchModeType.CreateRoom, false, 2)]
    public void New_players_see_team_messages_from_friends_but_not_from_strangers(MatchModeType mode, bool hasFriend,
        int lineCount)
    {
        UserManager.Instance.matchData.totalField = 0;
        var lobby = GameLobby.Instance;
        // The facts must be set before the match starts, because they are ended again before the
        // first message arrives. Only the lobby's mode varies here, as StartMatch uses its
        // default.
        lobby.Facts = lobby.Facts with
            { Match = new(mode, "room", hasFriend ? ["me", "mate"] : ["me"], "me", Search: 1, "match") };
        StartMatch();
        lobby.Facts = lobby.Facts.EndMatch();                                // the players still read each other
        var teamMate = match.Heroes.First(hero => hero != match.Me && match.Frame.Get<CharacterData>(hero).TeamID == 0);
        // Of these two messages, the one to the team is the one that a stranger's new team mate
        // doesn't see, which leaves 1 line instead of 2.
        int shownCount = CountShownMessages(
            (teamMate, InputMessageTeamType.Same), (match.Opponent, InputMessageTeamType.All));
        Assert.Equal(lineCount, shownCount);
    }

    /// <summary>Shows these messages, and returns how many lines are visible.</summary>
    int CountShownMessages(params (EntityRef Speaker, InputMessageTeamType Scope)[] messages)
    {
        foreach (var (speaker, scope) in messages)
        {
            var message = new InputMessageData
                { Type = (int)InputMessageType.Message, TeamType = (int)scope, Content = "hi" };
            match.RaiseEvent(new EventMessageBroadcast { Owner = speaker, InputMessage = message });
            match.Run(.1f);
        }
        // Lines of earlier messages count as well while they are still shown, so a test that has
        // caused some must wait first.
        return match.Scene.Root.FindAll<Widget>("messageItem").Count(line => line.IsShown);
    }

    [Theory]
    [InlineData(true, "断开连接")]
    [InlineData(false, "重新连接")]
    public void Banner_says_when_a_player_disconnects_and_reconnects(bool isDisconnected, string text)
    {
        StartMatch();
        match.RaiseEvent(new EventChangePlayerAITakeoverStatus { Owner = match.Me, IsAITakeover = isDisconnected });
        match.Run(.1f);
        Assert.EndsWith(text, match.Scene.Root.Find("quickMessageBroadcast").Find<Widget>("messageTxt").Text);
    }

    [Fact]
    public void Blocked_players_stay_muted_in_a_match()
    {
        StartMatch();
        UserManager.Instance.friendBlockList.Add("8");
        foreach (string id in (string[])["7", "8"])
            GameManager.Instance!.OnOthersMessage(id, new(new(id, "cat" + id, "", "", "", false), true, null), "hi", 0);
        Tap("messageButton");
        Tap("toggle2");
        Assert.Equal("cat7", Assert.Single(GetRows("friendContent")).Find<Widget>("friendName").Text);
        Tap("messageButton");
        match.Run(8);                                           // until the lines have disappeared
        var otherHero = match.Heroes.Last();
        var blockedHero = match.Opponent;
        // The broadcast names only the speaker's entity. The block list holds account IDs, so the
        // hero needs the blocked ID for the two to match.
        match.Frame.Get<PlayerData>(blockedHero).UserId = "8";
        int shownCount = CountShownMessages((otherHero, InputMessageTeamType.All),
            (blockedHero, InputMessageTeamType.All));
        Assert.Equal(1, shownCount);
    }

    [Theory]
    [InlineData("chatContent", -1, "toggle3")]
    [InlineData("talkLines", 1, "toggle2", "chatBtn")]
    public void Message_history_can_be_scrolled_back_to_the_first_line(string page, int wheel, params string[] buttons)
    {
        StartMatch();
        var signals = match.Scene.Root.GetComponentInChildren<SignalView>()!;
        for (int i = 1; i <= 20; i++)
        {
            signals.ShowMessage("line " + i);
            signals.ShowFriendMessage("7", "Mia", "word " + i, isReply: false);
        }
        Tap("messageButton");
        foreach (string button in buttons) Tap(button);
        var list = MessagePanel.FindAll<ScrollList>(page).Find(l => l.IsShown)!;
        Assert.Equal((true, false), (IsSeen(20), IsSeen(1)));

        var stage = match.App.Stage;
        var position = list.Bounds.Middle;
        stage.HandlePointer(0, TouchPhase.Down, position * stage.PixelsPerUnit);
        stage.HandlePointer(0, TouchPhase.Move, (position + new Vector2(0, 200 * wheel)) * stage.PixelsPerUnit);
        stage.HandlePointer(0, TouchPhase.Up, position * stage.PixelsPerUnit);
        match.Run(2);
        Assert.Equal((false, false), (IsSeen(20), IsSeen(1)));
        for (int i = 0; i < 6; i++) stage.HandleWheel(wheel);
        match.Run(.5f);
        Assert.True(IsSeen(1));

        bool IsSeen(int number)
        {
            var line = MessagePanel.FindAll<Widget>("chatItem").Find(l => l.IsShown && l.Text.EndsWith(" " + number))!;
            return list.Bounds.Contains(line.Bounds.Middle);
        }
    }
}
