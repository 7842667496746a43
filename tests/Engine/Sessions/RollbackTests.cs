/*
 * Runs toy matches through rollbacks, simulated networks, saved frames and replays, and checks
 * that the simulation stays the same. In the network tests, a Relay closes ticks and logs the
 * input of each, while RelaySession clients talk to it over SimulatedLinks and predict ahead. The
 * log decides what happened: the tests read it back to replay the match on a reference frame, or
 * to see which inputs arrived in time. Time is simulated: a test closes ticks and passes the
 * matching seconds to Update. Random generators have constant seeds, so that failures can be
 * repeated.
 */
using Velmora.Engine.Tests.Toy;

namespace Velmora.Engine.Tests.Sessions;

/// <summary>All clients must simulate the same match, however bad the network is.</summary>
public class RollbackTests
{
    /// <summary>
    /// At 60 ticks per second, this is about five and a half minutes of play.
    /// </summary>
    const int Ticks = 20_000;

    [Fact]
    public void Rollbacks_leave_the_match_unchanged()
    {
        var random = new Random(5);
        using var drill = new RollbackDrill(ToyWorld.Setup(1), 12, 2, ToyWorld.CreateInput);
        // The reference has the same seed but steps through each tick just once, so a difference
        // must come from the drill's rollbacks.
        using var reference = ToyWorld.Setup(1).FirstFrame();
        var input = new TickInput();
        for (int tick = 1; tick <= 3000; tick++)
        {
            for (int slot = 0; slot < ToyWorld.PlayerCount; slot++)
                input.Slots[slot] = ToyWorld.CreateInput(random, slot);
            drill.RunTick(input);
            // The step must be marked as verified, because Census counts verified ticks in the
            // state that the checksum covers.
            reference.Step(input, verified: true);
            Assert.True(drill.Frame.Checksum() == reference.Checksum(),
                $"tick {tick}: {drill.Frame.Difference(reference)}");
        }
    }

    [Fact]
    public void Clients_on_a_bad_network_see_the_same_match_as_without_a_network()
    {
        var rules = new ToyWorld();
        var relay = new Relay(rules);
        var allChecksums = new List<ulong>[ToyWorld.PlayerCount];
        var clients = new RelaySession[ToyWorld.PlayerCount];
        int deliveredCount = 0, cancelledCount = 0;
        for (int i = 0; i < clients.Length; i++)
        {
            // Each client has its own generator for polled input, so the number of polls by one
            // client doesn't change the input of another.
            var random = new Random(i);
            var clientChecksums = allChecksums[i] = [];
            // The first client's settings apply.
            var link = new SimulatedLink(relay, [(byte)(9 + i)], i, delay: 0.04, jitter: 0.05, loss: 0.1);
            clients[i] = new(link, settings => ToyWorld.Setup(settings[0]), i)
            {
                PollInput = slot => ToyWorld.CreateInput(random, slot).Input,
            };
            // Relies on one call for each verified tick, in order: the position in the list serves
            // as the tick number in the comparison below.
            clients[i].TickVerified += frame => clientChecksums.Add(frame.Checksum());
            // Births are also raised in predicted ticks. The second callback takes back a birth
            // that the verified simulation did not confirm.
            clients[i].Events.Subscribe<EventBorn>(this, _ => deliveredCount++, _ => cancelledCount++);
        }

        // Only the command and the record are taken from these draws. The input itself comes from
        // PollInput.
        var commandRandom = new Random(77);
        for (int tick = 0; tick < Ticks; tick++)
        {
            relay.CloseTick();
            for (int i = 0; i < clients.Length; i++)
            {
                var action = ToyWorld.CreateInput(commandRandom, i);
                if (action.Command != null) clients[i].SendCommand(i, action.Command);
                if (action.Record != null) clients[i].SendRecord(i, action.Record);
                clients[i].Update(1 / 60.0);
            }
        }
        // No ticks are closed during these ten simulated seconds. They let delayed and repeated
        // packets arrive, so that each client can verify all the ticks before the lists are
        // compared.
        for (int i = 0; i < 600; i++) foreach (var client in clients) client.Update(1 / 60.0);

        // Seed 9 comes from the first client's settings byte, 9 + 0. The other clients offered 10
        // and 11.
        using var reference = ToyWorld.Setup(9).FirstFrame();
        var input = new TickInput();
        for (int tick = 0; tick < Ticks; tick++)
        {
            // The log holds what the relay accepted, which can differ from what a client polled
            // when packets were late or lost.
            relay.Log.Read(relay.Log[tick], input);
            reference.Step(input, verified: true);
            ulong checksum = reference.Checksum();
            foreach (var clientChecksums in allChecksums) Assert.Equal(checksum, clientChecksums[tick]);
        }
        // Each client has got one event for each birth, without the 200 critters that exist from the start. Births that
        // were predicted wrongly have been cancelled.
        Assert.Equal(clients.Sum(client => client.Predicted.Globals<ToyGlobals>().BirthCount - 200),
            deliveredCount - cancelledCount);
        // Without a cancelled event, the network would have been too good to test wrong
        // predictions.
        Assert.True(cancelledCount > 0);
        foreach (var client in clients) client.Dispose();
    }

    /// <summary>
    /// At a low frame rate, each rendered frame covers several ticks. New input belongs to the first of these ticks,
    /// and must reach the relay before that tick closes. Sometimes the client's machine freezes.
    /// </summary>
    [Theory]
    [InlineData(1, 1, 0.0)]
    [InlineData(4, 8, 0.0)]
    [InlineData(4, 12, 0.03)]
    public void Player_input_arrives_in_time_at_a_low_frame_rate(int minTicks, int maxTicks, double delay)
    {
        // These numbers set the limit at the end: a freeze of 100 ticks may leave up to 100 - 60 +
        // 20 = 60 absent ticks.
        const int FramesBetweenFreezes = 200, FreezeTicks = 100, TicksUntilAbsent = 60;
        var relay = new Relay(new ToyWorld());
        var random = new Random(4);
        // Holds a press until PollInput takes it and puts back 0, so that each press is polled
        // exactly once.
        UInt128 nextInput = 0;
        var link = new SimulatedLink(relay, [1], 2, delay, jitter: delay / 3);
        using var client = new RelaySession(link, settings => ToyWorld.Setup(settings[0]), 0)
        {
            PollInput = _ =>
            {
                var input = nextInput;
                nextInput = 0;
                return input;
            }
        };
        int pressCount = 0, renderedFrames = 0;
        while (relay.Log.Count < Ticks)
        {
            renderedFrames++;
            int ticks = renderedFrames % FramesBetweenFreezes == 0 ? FreezeTicks : random.Next(minTicks, maxTicks + 1);
            // The ticks of a frame close before the client updates, since their time has passed
            // when the frame is rendered. Input polled in this update can only count for later
            // ticks.
            for (int i = 0; i < ticks; i++) relay.CloseTick();
            // No press is made in the frame of a freeze or the five after it, while the client
            // catches up. A press that hasn't been polled yet is not overwritten.
            if (renderedFrames % FramesBetweenFreezes > 5 && nextInput == 0)
            {
                pressCount++;
                // Values run from 1 to 250 and then start again at 1. They are never 0, which
                // means no press, and neighbouring presses differ.
                nextInput = (UInt128)(pressCount % 250 + 1);
            }
            client.Update(ticks / 60.0);
        }
        var tickInput = new TickInput();
        UInt128 lastInput = 0;
        int arrivedPresses = 0, absentTicks = 0;
        for (int tick = 0; tick < Ticks; tick++)
        {
            relay.Log.Read(relay.Log[tick], tickInput);
            // Counts changes to a new value, so a press that the log holds for several ticks
            // counts once.
            if (tickInput.Slots[0].Input != lastInput && tickInput.Slots[0].Input != 0) arrivedPresses++;
            if (tickInput.Slots[0].Flags == SlotTick.NotPresent) absentTicks++;
            lastInput = tickInput.Slots[0].Input;
        }
        Assert.True(arrivedPresses > pressCount * .9, $"{arrivedPresses} of {pressCount} presses have arrived");
        // The lower limit of 1 proves that the relay noticed at least one freeze.
        Assert.InRange(absentTicks, 1, renderedFrames / FramesBetweenFreezes * (FreezeTicks - TicksUntilAbsent + 20));
    }

    /// <summary>An upload fills the player's connection, for example.</summary>
    [Theory]
    [InlineData(.15, .8)]
    [InlineData(.3, 1.8)]
    public void Player_inputs_arrive_in_time_soon_after_the_delay_has_grown(double newDelay, double maxSeconds)
    {
        // The delay grows after 10 seconds, at tick 600, and the run ends after 30 seconds, at
        // tick 1800.
        const int TickRate = 60, Change = 10 * TickRate, End = 30 * TickRate;
        var relay = new Relay(new ToyWorld());
        var link = new SimulatedLink(relay, [1], 2, delay: .03);
        // PollInput captures this variable. The input thus changes in every tick, and a value that
        // repeats in the log shows that the new one came too late.
        int tick = 0;
        using var player = new RelaySession(link, settings => ToyWorld.Setup(settings[0]), 0)
        {
            PollInput = _ => (UInt128)(tick % 250 + 1)
        };
        for (; tick < End; tick++)
        {
            if (tick == Change) link.Delay = newDelay;
            relay.CloseTick();
            player.Update(1.0 / TickRate);
        }
        var input = new TickInput();
        UInt128 lastInput = 0;
        int lateTicks = 0;
        // Only ticks from the change onwards are examined; the time before it lets the client
        // settle.
        for (tick = Change; tick < End; tick++)
        {
            relay.Log.Read(relay.Log[tick], input);
            if (input.Slots[0].Input == lastInput) lateTicks++;
            lastInput = input.Slots[0].Input;
        }
        // Late ticks are converted to seconds: a limit of 0.8 allows 48 of them, not necessarily
        // in a row.
        Assert.InRange(lateTicks / (double)TickRate, 0, maxSeconds);
    }

    [Fact]
    public void Clients_predict_new_input_of_other_players_before_its_tick_closes()
    {
        // 100 presses, 20 ticks apart, take 2000 ticks.
        const int Presses = 100, Pause = 20;
        var relay = new Relay(new ToyWorld());
        int pressCount = 0;
        using var player = CreateClient(0, () => pressCount);
        using var other = CreateClient(1, () => 0);
        // A set, because the same predicted input is seen in several ticks but should count as one
        // press.
        var predictedInputs = new HashSet<ToyInput>();
        for (int tick = 0; tick < Presses * Pause; tick++)
        {
            if (tick % Pause == 0) pressCount++;
            relay.CloseTick();
            player.Update(1 / 60.0);
            other.Update(1 / 60.0);
            var predictedInput = GetInput(other.Predicted);
            // If the predicted input of slot 0 differs from the verified one, the other client
            // knows it before the tick has been verified.
            if (!predictedInput.Equals(GetInput(other.Verified))) predictedInputs.Add(predictedInput);
        }
        Assert.InRange(predictedInputs.Count, Presses * .9, Presses);

        RelaySession CreateClient(int slot, Func<int> getInput)
        {
            var link = new SimulatedLink(relay, [1], slot, delay: 0.02);
            return new(link, settings => ToyWorld.Setup(settings[0]), slot) { PollInput = _ => (UInt128)getInput() };
        }
        static ToyInput GetInput(Frame frame) => frame.Globals<ToyGlobals>().Inputs[0];
    }

    /// <summary>
    /// A client sends each input before the relay closes the tick of that input. A command must not take effect before
    /// earlier inputs, and the player must see the effect of the command at once.
    /// </summary>
    [Theory]
    [InlineData(0.0)]
    [InlineData(0.02)]
    [InlineData(0.1)]
    public void Inputs_and_commands_of_a_player_take_effect_in_their_order(double delay)
    {
        const int Presses = 50, Pause = 30;
        var relay = new Relay(new ToyWorld());
        int pressCount = 0, immediateEffects = 0;
        var link = new SimulatedLink(relay, [1], 3, delay);
        using var player = new RelaySession(link, settings => ToyWorld.Setup(settings[0]), 0)
        {
            PollInput = _ => (UInt128)pressCount
        };
        // In the first 200 ticks, the client learns how early it must send its inputs.
        for (int tick = -200; tick < Presses * Pause; tick++)
        {
            relay.CloseTick();
            // Tick 0 is left out, so presses happen at ticks 30 to 1470. That makes 49, the lower
            // limit for the number of commands below.
            if (tick > 0 && tick % Pause == 0)
            {
                // The count rises before the command is created and before the next poll, so the
                // command and its input carry the same number.
                pressCount++;
                player.SendCommand(0, new BirthCommand { Count = pressCount });
                int before = player.Predicted.Globals<ToyGlobals>().BirthCount;
                player.Update(1 / 60.0);
                player.Update(1 / 60.0);
                // The count may rise by more than the command asks for, because Births also
                // replaces dead critters.
                if (player.Predicted.Globals<ToyGlobals>().BirthCount >= before + pressCount) immediateEffects++;
            }
            else player.Update(1 / 60.0);
        }
        var tickInput = new TickInput();
        int commandCount = 0;
        for (int tick = 0; tick < relay.Log.Count; tick++)
        {
            relay.Log.Read(relay.Log[tick], tickInput);
            if (tickInput.Slots[0].Command is not BirthCommand birth) continue;
            commandCount++;
            // Numbers without a gap or repetition show that no command was lost, doubled or
            // overtaken.
            Assert.Equal(commandCount, birth.Count);
            // The command must be in a tick that already has the input of the same press, and not
            // yet that of the next one.
            Assert.Equal((UInt128)birth.Count, tickInput.Slots[0].Input);
        }
        Assert.InRange(commandCount, Presses - 1, Presses);
        Assert.InRange(immediateEffects, Presses * .9, Presses);
    }

    /// <summary>Clients repeat new input because packets can get lost.</summary>
    [Fact]
    public void Client_sends_new_input_in_three_packets_and_unchanged_input_less_often()
    {
        // All four calls share this pacer, so each pattern continues where the last one ended.
        // Unchanged input is sent in every fourth frame. Input 3 replaces input 2 after a single
        // packet and starts its own three.
        var pacer = new InputSendPacer();
        Assert.Equal("...x...x...x", Packets(0, 12));
        Assert.Equal("xxx...x...x.", Packets(1, 12));
        Assert.Equal("x", Packets(2, 1));
        Assert.Equal("xxx...x", Packets(3, 7));

        string Packets(int input, int frames) => string.Concat(Enumerable.Range(0, frames).Select(_ =>
        {
            pacer.AddTime(1 / 60.0);
            pacer.Add((UInt128)input);
            return pacer.TakeTurn() ? 'x' : '.';
        }));
    }

    [Fact]
    public void Saved_frame_and_recording_restore_the_match()
    {
        var random = new Random(3);
        var setup = ToyWorld.Setup(4);
        using var session = new LocalSession(setup, 0, 1, 2)
        {
            PollInput = slot => ToyWorld.CreateInput(random, slot).Input,
        };
        for (int tick = 0; tick < 500; tick++)
        {
            // The slots take turns: ticks 0, 20 and 40 set the records of slots 0, 2 and 1.
            if (tick % 20 == 0) session.SendRecord(tick % 3, new ToyPlayer { Name = "cat", Strength = tick });
            session.RunTick();
        }

        using var loaded = setup.NewFrame();
        loaded.Load(session.Verified.Save());
        Assert.Null(session.Verified.Difference(loaded));
        Assert.Equal(FrameDumper.Dump(session.Verified), FrameDumper.Dump(loaded));

        using var file = new MemoryStream();
        session.Recording.Save(file, [1, 2, 3]);
        // Loading starts at the current position, which is the end of the stream after saving.
        file.Position = 0;
        using var replay = new ReplaySession(setup, TickLog.Load(file, setup.Rules, out var config));
        while (!replay.IsOver) replay.RunTick();
        Assert.Equal([1, 2, 3], config);
        // The replay simulates the recorded ticks from the start and must end in the same state.
        // This has to be compared before the session's frame is stepped further below.
        Assert.Equal(session.Verified.Checksum(), replay.Verified.Checksum());

        var input = new TickInput();
        // One more step on both frames shows that the saved frame also holds what the next tick
        // depends on, such as the random generator.
        session.Verified.Step(input, verified: true);
        loaded.Step(input, verified: true);
        Assert.Equal(session.Verified.Checksum(), loaded.Checksum());
        // A deliberate change in one frame checks that Difference finds and names the field.
        loaded.Globals<ToyGlobals>().Bumps++;
        Assert.StartsWith("globals.Bumps", session.Verified.Difference(loaded));
    }

    /// <summary>
    /// Clients that catch up and replays that jump ahead skip most events, but must deliver all lasting ones.
    /// </summary>
    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void Lasting_events_are_delivered_even_while_fast_forwarding(bool isReplay)
    {
        const int pastTicks = 3000;
        var relay = new Relay(new ToyWorld());
        // These ticks close before a session exists, so the session has to catch up on all of
        // them.
        for (int tick = 0; tick < pastTicks; tick++) relay.CloseTick();
        Session session = isReplay ? new ReplaySession(ToyWorld.Setup(1), relay.Log)
            : new RelaySession(new SimulatedLink(relay, [1], seed: 1), settings => ToyWorld.Setup(settings[0]));
        using var _ = session;
        int countEvents = 0, fastForwardedEvents = 0, birthEvents = 0;
        session.Events.Subscribe<EventCounted>(this, _ =>
        {
            countEvents++;
            if (session.IsFastForwarding) fastForwardedEvents++;
        });
        session.Events.Subscribe<EventBorn>(this, _ => birthEvents++);
        if (session is ReplaySession replay)
        {
            replay.JumpTo(0.5);
            // Update gets no time here, so progress comes from the jump alone. The limit of ten
            // updates stops a jump that gets stuck.
            for (int i = 0; i < 10 && replay.Progress < 0.5; i++) replay.Update(0);
            // Half of 3000 ticks gives 1500 counted events, all delivered while fast-forwarding,
            // and no birth event.
            Assert.Equal((pastTicks / 2, pastTicks / 2, 0), (countEvents, fastForwardedEvents, birthEvents));
            replay.JumpTo(0.1);                     // replays can't jump back
            replay.Update(0.1);
            // 0.1 seconds are 6 ticks of normal playback, so the replay is at tick 1506.
            Assert.Equal(pastTicks / 2 + 6, replay.Verified.Tick);
            replay.JumpTo(1);
        }
        for (int i = 0; i < 40; i++) session.Update(1 / 60.0);
        // Census raises EventCounted once for each verified tick, so the count of events must
        // equal the tick.
        Assert.Equal((pastTicks, pastTicks), (session.Verified.Tick, countEvents));
        // The 200 critters from the start are subtracted. Fewer events than the remaining births
        // means that some were skipped.
        Assert.True(birthEvents < session.Verified.Globals<ToyGlobals>().BirthCount - 200,
            $"{birthEvents} birth events were delivered");
    }

    [Fact]
    public void Event_reaches_every_handler_even_if_another_one_fails_or_unsubscribes()
    {
        const int ticks = 100;
        var relay = new Relay(new ToyWorld());
        for (int tick = 0; tick < ticks; tick++) relay.CloseTick();
        using var session = new ReplaySession(ToyWorld.Setup(1), relay.Log);
        int firstCalls = 0, lastCalls = 0;
        var leavingOwner = new object();
        // This handler removes itself during delivery, under an owner of its own, so that the two
        // handlers below stay subscribed.
        session.Events.Subscribe<EventCounted>(leavingOwner, _ =>
        {
            firstCalls++;
            session.Events.Unsubscribe(leavingOwner);
        });
        // Fails in each of the 100 ticks. The handler after it must still get all 100 calls.
        session.Events.Subscribe<EventCounted>(this, static _ => throw new InvalidOperationException("test"));
        session.Events.Subscribe<EventCounted>(this, _ => lastCalls++);
        session.JumpTo(1);
        for (int i = 0; i < 10 && session.Progress < 1; i++) session.Update(0);
        Assert.Equal((1, ticks), (firstCalls, lastCalls));
    }
}
