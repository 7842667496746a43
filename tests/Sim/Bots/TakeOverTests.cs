/*
 * Plays matches over a simulated relay in which one player stops sending input, so that a bot has
 * to take over the hero. BeginMatch sets up the session and seats the players. Each test then
 * drives the same loop: hand the inputs of the present players to the relay, close the tick, and
 * update the session by one tick. Events are collected in lists while the loop runs and checked at
 * the end. Absence is nothing more than leaving out ReceiveInput for a slot.
 */
using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class TakeOverTests
{
    const int TicksPerSecond = 60;
    const int LeaveTime = 60, ReturnTime = 90, EndTime = 100;       // in seconds of play

    /// <summary>Two players and four bots on a relay. One of the players is away for half a minute.</summary>
    [Fact]
    public void Bot_takes_over_the_hero_of_an_absent_player_and_gives_it_back()
    {
        var relay = new Relay(new MatchRules());
        using var session = BeginMatch(relay, playerTeams: [0, 1]);
        // The loop and the event handler keep using this one frame object, which shows the
        // verified state after each update.
        var frame = session.Verified;
        var changes = new List<string>();
        session.Events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e =>
        {
            int slot = frame.Get<PlayerData>(e.Owner).Player.Slot;
            changes.Add($"{slot} {e.IsAITakeover} {frame.Global.GameTime.RoundToInt}");
        });
        // The relay takes input as 128 raw bits. BitCast throws if Input isn't exactly 16 bytes
        // long.
        var neutralInput = Unsafe.BitCast<Input, UInt128>(default);
        Fp distanceWalked = 0;
        int lastAttack = 0, leaveTick = 0;
        FpVec2 lastPosition = default;
        // The time alone doesn't end the loop: the match must also be in its playing phase.
        while (frame.Global.GameTime < EndTime || frame.Global.Status != GamePlayStatus.Game)
        {
            // Counts as 0 outside the playing phase, so both players send input while the match is
            // being set up.
            double time = frame.Global.Status == GamePlayStatus.Game ? frame.Global.GameTime.ToDouble() : 0;
            // Inputs are addressed to the open tick, so they must reach the relay before
            // CloseTick.
            relay.ReceiveInput(0, relay.OpenTick, neutralInput);
            if (time is < LeaveTime or >= ReturnTime) relay.ReceiveInput(1, relay.OpenTick, neutralInput);
            relay.CloseTick();
            session.Update(1.0 / TicksPerSecond);
            // Ends up as the last tick before the player left. An attack with a higher tick is the
            // bot's work.
            if (time < LeaveTime) leaveTick = frame.Tick;
            // Skips two seconds after the player leaves, because the takeover is only expected
            // after one. What is measured from there on is the bot's walking.
            if (time is < LeaveTime + 2 or >= ReturnTime) continue;
            foreach (var hero in frame.With<PlayerData>())
                if (frame.Get<PlayerData>(hero).Player.Slot == 1)
                {
                    var position = frame.Get<Transform2D>(hero).Position;
                    // A default position means that there is no earlier sample, so the first one
                    // adds no distance.
                    if (lastPosition != default) distanceWalked += FpVec2.Distance(lastPosition, position);
                    lastPosition = position;
                    lastAttack = frame.Get<CharacterData>(hero).AttackingFrame;
                }
        }
        // Each entry is slot, new state and rounded second: the takeover comes a second after the
        // input stops, the return at once.
        Assert.Equal([$"1 True {LeaveTime + 1}", $"1 False {ReturnTime}"], changes);
        Assert.True(distanceWalked > 10, $"the hero only walked {distanceWalked}");
        Assert.True(lastAttack > leaveTick, "the hero has hit nobody");
    }

    /// <summary>
    /// In a team of two players and a bot, one player asks to surrender just after the other has lost the connection.
    /// </summary>
    [Fact]
    public void Bot_doesnt_vote_to_surrender_in_the_first_minute_after_taking_over()
    {
        var relay = new Relay(new MatchRules());
        using var session = BeginMatch(relay, playerTeams: [0, 0]);
        var frame = session.Verified;
        var voteTimes = new List<int>();
        session.Events.Subscribe<EventSurrender>(this, e => voteTimes.Add(frame.Global.GameTime.RoundToInt));
        // The session is updated in the loop header, after the body has closed the tick. A
        // successful surrender finishes the match and ends the loop.
        for (bool hasAsked = false; frame.Global.Status < GamePlayStatus.Finished; session.Update(1.0 / TicksPerSecond))
        {
            bool isPlaying = frame.Global.Status == GamePlayStatus.Game;
            relay.ReceiveInput(0, relay.OpenTick, 0);
            // Player 1 falls silent after 10 seconds of play, and player 0 asks two seconds later,
            // when the bot has already taken over.
            if (!isPlaying || frame.Global.GameTime < 10) relay.ReceiveInput(1, relay.OpenTick, 0);
            else if (!hasAsked && frame.Global.GameTime > 12)
            {
                hasAsked = true;
                session.SendCommand(0, new SurrenderCommand { IsSurrender = true });
            }
            relay.CloseTick();
            // Stops the test at second 132 if the votes don't end the match, so it needn't be
            // played to its end.
            Assert.True(!isPlaying || frame.Global.GameTime < 12 + 120, "the bot never agrees");
        }
        Assert.Equal(3, voteTimes.Count);   // one event for each vote
        Assert.Equal(12, voteTimes[0]);
        // The team's regular bot answers 3 to 9 seconds after the request at 12.
        Assert.InRange(voteTimes[1], 15, 21);
        // The bot that took over at about 10 has to wait a minute, so its vote is due between 70
        // and 81.
        Assert.InRange(voteTimes[2], 10 + 60, 10 + 60 + 11);
    }

    /// <param name="playerTeams">teams of the players; bots take the other seats</param>
    static RelaySession BeginMatch(Relay relay, int[] playerTeams)
    {
        var content = GameContent.Content;
        var config = content.NewConfig();
        config.Seed = 3;
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        // Bots fill what the players leave of the six seats: two players make four bots.
        config.AiPlayerCount = 6 - playerTeams.Length;
        config.IsFillAi = true;
        config.TotalField = 3;
        config.LobbyTime = 1;
        var session = new RelaySession(new SimulatedLink(relay, config.ToByteArray(), 1), content.NewMatch);
        // Players choose their heroes by sending a record. Index, prototype and name are all taken
        // from the same place, 2 + slot, so they belong together.
        for (int slot = 0; slot < playerTeams.Length; slot++)
            session.SendRecord(slot, new RuntimePlayer
            {
                TeamID = playerTeams[slot], HeroIndex = 2 + slot, HeroPrototype = config.BotPrototypes[2 + slot],
                HeroName = config.BotName[2 + slot], Lock = true,
            });
        return session;
    }
}
