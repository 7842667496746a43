/*
 * Checks the surrender vote and the raising of the ladder stake, from the buttons on the screen
 * down to the match state and the player's account. The vote is tested with bots, with votes
 * written straight into the frame, and with three clients joined by a simulated relay; its marks
 * are read from the screen as colours. The stake tests compare the raise stored in the match with
 * the tickets in the account, which only the server side charges. The account belongs to a shared
 * singleton, so the tests set its tickets before they rely on them.
 */
using Microsoft.Xna.Framework;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

[Trait("Needs", "server")]
public sealed class SurrenderAndStakeTests
{
    /// <summary>Returns the colour of each player's vote, or null if the player hasn't voted yet.</summary>
    static Color?[] GetVoteColours(Node root, string page)
    {
        // Hidden items are left out, so the length of the result is the number of marks on
        // display. Within a visible item, a hidden image stands for a vote not yet cast.
        var marks = root.Find(page).FindAll<Widget>("surrenderItem").Where(mark => mark.Visible);
        return [.. marks.Select(mark => mark.Find<Widget>("image"))
            .Select(image => image.Visible ? image.Tint : (Color?)null)];
    }

    static readonly Color green = new(62, 212, 62), red = new(255, 93, 60);

    [Fact]
    public void Surrender_vote_starts_from_the_settings_and_ends_the_match()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        match.Run(1);
        match.App.Stage.Tap("settingBtn");
        match.Run(.3f);
        match.App.Stage.Tap("surrenderBtn");
        match.Run(.3f);
        Assert.False(root.Find("resultCountDown").IsShown);                     // the player has to confirm it first
        match.App.Stage.Tap("confirmLabel");
        match.Run(.1f);
        Assert.False(root.Find("settingContent").IsShown);
        Assert.True(root.Find("resultCountDown").IsShown);
        Assert.Equal([green, null, null], GetVoteColours(root, "resultVote"));
        // The label ends with a countdown in parentheses, which already reads 59 a tenth of a
        // second after the confirmation.
        Assert.Matches(@"\(59\)$", root.Find<Widget>("surrenderLabel").Text);
        match.RunUntil(() => root.FindOrNull("defeat") != null);                      // bots agree

        // Loads a second match into the same app to show that the countdown isn't carried over.
        // The frame is looked up through the current session and so follows the new match, but the
        // root taken above belongs to the old scene; the label is therefore searched from the
        // stage, taking the last one found.
        match.App.Scenes.Load(LocalMatch.CreateScene(GameData.Heroes[0], MatchModeType.AIMatching, 0, 7));
        match.RunUntil(() => match.Frame.Global.GameTime > 1);
        Assert.DoesNotMatch(@"\(", ((Widget)match.App.Stage.Root.FindAll<Widget>("surrenderLabel")[^1]).Text);
    }

    [Fact]
    public void Surrender_vote_shows_all_votes_and_ends_at_the_first_refusal()
    {
        using var match = new TestMatch();
        var root = match.Scene.Root;
        match.Run(.3f);
        // The ref local makes the assignments below write into the frame's global state. A vote of
        // the other team must not open the view for this player.
        ref var opponentsVote = ref match.Frame.Global.SurrenderDataTeam1;
        opponentsVote.IsSurrender = true;
        opponentsVote.SurrenderTime = match.Frame.Global.GameTime;
        match.Run(.1f);
        Assert.False(root.Find("surrenderView").IsShown);
        ref var vote = ref match.Frame.Global.SurrenderDataTeam0;
        int ownSlot = (int)match.Frame.Get<PlayerData>(match.Me).Index;
        // Picks a slot other than the player's own within the team of three: 0 gives 2, 1 gives 0
        // and 2 gives 1.
        int teamMateSlot = (ownSlot + 2) % 3;
        // Clears all three slots to -1 first, so that only the team mate's entry below counts as a
        // vote.
        for (int i = 0; i < 3; i++) vote.Players[i] = vote.Results[i] = -1;
        vote.IsSurrender = true;
        vote.SurrenderTime = match.Frame.Global.GameTime;
        vote.Players[teamMateSlot] = teamMateSlot;
        vote.Results[teamMateSlot] = 2;
        match.Run(.1f);
        // The result 2 appears as a red mark. It is expected in the first place whatever the team
        // mate's slot is, so marks can't be matched to players by slot.
        Assert.Equal([red, null, null], GetVoteColours(root, "initiateVote"));
        string[] buttons =
        [
            "shopBtn", "magicToggle", "closeBtn", "messageButton", "toggle0", "toggle1", "messageButton",
            "settingBtn", "layoutBtn", "determine"
        ];
        foreach (string button in buttons)
        {
            match.App.Stage.Tap(button);                                    // the question for the vote covers no panel
            match.Run(.3f);
        }
        // The vote has to remain answerable while this prompt is showing.
        root.Find("hangUpPrompt").Visible = true;                               // the prompt for idle players
        match.Run(.1f);
        match.App.Stage.Tap("agree");
        match.Run(.1f);
        Assert.True(root.Find("resultCountDown").IsShown);
        // The refusal and the player's own answer make two marks.
        Assert.Equal(2, GetVoteColours(root, "resultVote").Count(mark => mark != null));
        // One refusal decides the vote: the view closes and the match goes on, although the player
        // has agreed.
        match.RunUntil(() => !root.Find("surrenderView").IsShown);
        Assert.Equal(GamePlayStatus.Game, match.Frame.Global.Status);
    }

    /// <summary>One of the three clients has a screen. The other two only receive events and vote.</summary>
    [Theory]
    [InlineData(0)]
    [InlineData(2)]
    public void Surrender_vote_ends_the_match_on_three_clients(int initiator)
    {
        using var test = new TestScene();
        var config = GameData.Content.NewConfig();
        config.Seed = 3;
        config.MatchModeType = MatchModeType.CreateRoom;
        // Two teams of three make six players; three are bots, which leaves slots 0 to 2 for the
        // clients that join below.
        config.TeamSize = 3;
        config.PlayersCount = 6;
        config.AiPlayerCount = 3;
        config.IsFillAi = true;
        config.LobbyTime = 1;
        var relay = new Relay(new MatchRules());

        var scene = new GameScene(Join(0));
        test.App.Scenes.Load(scene);
        RelaySession[] teamMates = [Join(1), Join(2)];
        var root = scene.Root;
        // A relational pattern needs a constant, so the raw fixed-point value is compared with the
        // raw form of one. The wait thus ends after the first second of play, once the settings
        // button is there to be tapped.
        RunUntil(() => teamMates[0].Verified.Global is { Status: GamePlayStatus.Game, GameTime.Raw: > Fp.RawOne }
            && root.Find("settingBtn").IsShown);
        if (initiator == 0)
        {
            test.App.Stage.Tap("settingBtn");
            test.Run(.3f);
            test.App.Stage.Tap("surrenderBtn");
            test.Run(.3f);
            test.App.Stage.Tap("confirmLabel");
            RunUntil(() => CountAgreements("resultVote") == 1);
        }
        else
        {
            // This client has no screen, so it starts the vote with the command itself, and the
            // client with the screen has to be asked.
            teamMates[1].SendCommand(2, new SurrenderCommand { IsSurrender = true });
            RunUntil(() => root.Find("agree").IsShown);
            Assert.Equal(1, CountAgreements("initiateVote"));
            Assert.Matches(@"\(\d+\)$", root.Find<Widget>("surrenderLabel").Text);      // this player has to wait, too
            test.App.Stage.Tap("agree");
            RunUntil(() => CountAgreements("resultVote") == 2);
        }
        // The match may end only with three agreements. If client 2 began, this is the third,
        // after 2 and 0; if client 0 began, it is the second, and client 2 adds the last one
        // below.
        teamMates[0].SendCommand(1, new SurrenderCommand { IsAgree = true });
        if (initiator == 0)
        {
            RunUntil(() => CountAgreements("resultVote") == 2);
            teamMates[1].SendCommand(2, new SurrenderCommand { IsAgree = true });
        }
        // The end must reach the screen as a defeat and both other clients as a finished state in
        // their verified frames.
        RunUntil(() => root.FindOrNull("defeat") != null
            && teamMates.All(teamMate => teamMate.Verified.Global.Status == GamePlayStatus.Finished));
        foreach (var teamMate in teamMates) teamMate.Dispose();

        int CountAgreements(string page) => GetVoteColours(root, page).Count(mark => mark == green);

        RelaySession Join(int slot)
        {
            // The link delays and loses messages, so the test waits for conditions and never for a
            // fixed time after a command.
            var link = new SimulatedLink(relay, config.ToByteArray(), slot, delay: .03, jitter: .02, loss: .05);
            var client = new RelaySession(link, GameData.Content.NewMatch, slot);
            client.SendRecord(slot, new RuntimePlayer
            {
                HeroIndex = slot, HeroPrototype = config.BotPrototypes[slot], HeroName = config.BotName[slot],
                Lock = true
            });
            return client;
        }

        // Drives all sides in step: the relay closes a tick, then the two clients without a screen
        // and the app advance by a sixtieth of a second. The limit of 3000 rounds equals 50
        // simulated seconds. The team mates must have joined before the first call.
        void RunUntil(Func<bool> condition)
        {
            for (int tick = 0; !condition(); tick++)
            {
                Assert.True(tick < 3000, "timed out");
                relay.CloseTick();
                foreach (var teamMate in teamMates) teamMate.Update(1 / 60.0);
                test.App.Update(1 / 60f);
            }
        }
    }

    [Theory]
    [InlineData(99, "")]
    [InlineData(150, "100")]
    [InlineData(500, "100 200 500")]
    public void Ladder_stake_can_be_raised_for_30_seconds_by_what_the_player_can_pay(int tickets, string offeredAmounts)
    {
        // The tickets are set before the match is created, since they decide which raises it
        // offers: 150 pays for 100 but not for 200.
        UserManager.Instance.Account.cash = tickets;
        using var match = new TestMatch(mode: MatchModeType.LadderMatching);
        var root = match.Scene.Root;
        match.Run(.3f);
        string[] amounts = ["100", "200", "500"];
        Assert.Equal(offeredAmounts, string.Join(' ', amounts.Where(amount => root.Find($"raise{amount}Btn").IsShown)));
        // Empties the shared account before the early return. The raise tapped below must still
        // count, as the offer has already been made.
        UserManager.Instance.Account.cash = 0;
        if (offeredAmounts == "") return;
        Assert.Equal("30", root.Find<Widget>("countdownTxt").Text);
        match.Frame.Get<PlayerData>(match.Me).RaiseCount = 200;        // the player has raised it before a reconnection
        // With 150 tickets the tap adds 100 to the 200 raised before, giving 300. With 500 the
        // player lets the 30 seconds pass. The view must close either way.
        if (tickets == 150)
        {
            match.App.Stage.Tap("raise100Btn");
            match.Run(.1f);
            Assert.Equal(300, (int)match.Frame.Get<PlayerData>(match.Me).RaiseCount);
        }
        else match.RunUntil(() => match.Frame.Global.GameTime > 30);
        match.Run(.1f);
        Assert.False(root.Find("raiseView").IsShown);
        Panel.GetOrCreate<StatisticsView>(match.Scene).OnChangeActive();
        match.Run(.1f);
        // A hero puts in 100 besides its raise, so the player's own share is 400 after the tap and
        // 300 after the timeout.
        int pot = match.Heroes.Sum(hero => 100 + (int)match.Frame.Get<PlayerData>(hero).RaiseCount);
        Assert.Equal(Numbers.Format(pot), root.Find<Widget>("totalPrizePool").Text);
    }

    [Fact]
    public void Ladder_stake_costs_no_tickets_in_a_local_match() => TestDevice.Play(async device =>
    {
        await device.GivePlayer((Account account) => account.cash = 250);
        _ = Panel.AddTo(device.Screen.Scene, new RaiseView()).OnRaise(100);                      // there is no match
        device.IsOffline = true;
        var outcome = await TapDataStorage.Instance.Raise("m", 100);
        Assert.Equal(Outcome.Failed, outcome);
        device.IsOffline = false;
        // The block disposes of the match before the account is checked, so the raise of 200
        // exists in the match state only.
        using (var match = new TestMatch(mode: MatchModeType.LadderMatching))
        {
            match.Run(.3f);
            match.App.Stage.Tap("raise200Btn");
            match.Run(.1f);
            Assert.Equal(200, (int)match.Frame.Get<PlayerData>(match.Me).RaiseCount);
        }
        // A charge still waiting to be written would otherwise go unnoticed by the check of the
        // balance.
        await TapDataStorage.Instance.WaitForWrites();
        Assert.Equal(250, UserManager.Instance.Cash);
    });

    /// <summary>Some requests and responses are lost, others arrive twice.</summary>
    [Fact]
    public void Ladder_stake_is_paid_once_over_an_unreliable_connection() => TestDevice.Play(async device =>
    {
        string accountId = UserManager.Instance.ObjectId;
        // Gives the account a seat in the match "m" on the server, the same match that the raises
        // below name.
        await device.Server.InsertSeat("m", accountId);
        await device.GivePlayer((Account account) => account.cash = 1000);
        // Nine raises of 100 take the account from 1000 to 100. The calls are identical, yet each
        // must be charged as a new raise, while a request that arrives twice must be charged once;
        // after the third, 700 are left.
        for (int raiseCount = 1; raiseCount <= 9; raiseCount++)
        {
            var outcome = await TapDataStorage.Instance.Raise("m", 100);
            Assert.Equal(Outcome.Done, outcome);
            Assert.Equal(1000 - 100 * raiseCount, UserManager.Instance.Cash);
        }
        // This match never gets a result, so the player gets the whole stake back.
        Assert.True(await TapDataStorage.Instance.LoadAll());
        Assert.Equal(1000, UserManager.Instance.Cash);
    }, isNetworkBad: true);
}
