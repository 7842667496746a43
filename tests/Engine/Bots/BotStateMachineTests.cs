/*
 * Runs a small graph of nested bot states in a toy world and reads its behaviour from a log. Each
 * state's actions append a word, the system updates the bots on every tick, and the order of words
 * shows when states are entered, updated and left.
 */
using Velmora.Engine.Tests.Toy;

namespace Velmora.Engine.Tests.Bots;

public class BotStateMachineTests
{
    sealed class LogAction(string text, List<string> log) : BotAction
    {
        public override void Update(Frame frame, EntityRef entity) => log.Add(text);
    }

    sealed class BotUpdateSystem : GameSystem
    {
        public override void Update(Frame frame)
        {
            foreach (var bot in frame.With<HFSMAgent>()) HFSM.Update(frame, bot);
        }
    }

    [Fact]
    public void Bot_changes_state_after_an_event_or_a_delay_and_can_return_to_the_previous_state()
    {
        var log = new List<string>();
        LogAction Write(string text) => new(text, log);
        var assets = new Assets();
        // Transitions name their targets by index, and Event 0 and DelayKey 0 refer to "OnNoise"
        // and "Hunger" in the lists below. Target -1 means the previous state.
        var graph = assets.Add("bot", new BotGraph(
        [
            new() { Name = "Day", Start = 1, EnterActions = [Write("wake")],
                Transitions = [new() { Target = 3, Event = 0 }] },
            new() { Name = "Play", Parent = 0, UpdateActions = [Write("play")],
                Transitions = [new() { Target = 2, DelayKey = 0 }] },
            new() { Name = "Eat", Parent = 0, EnterActions = [Write("sit")], UpdateActions = [Write("eat")] },
            new() { Name = "Hide", UpdateActions = [Write("hide")], Transitions = [new() { Target = -1 }] },
        ], 0, ["OnNoise"], ["Hunger", "Friend"]));
        using var frame = new Yard(new BotUpdateSystem()).NewFrame(assets);
        var bot = frame.Create();
        frame.Add(bot, new HFSMAgent());
        HFSM.Init(frame, bot, new(graph.Id));
        // The delay is read from this value, so 1 keeps the bot playing for about 60 ticks.
        HFSM.SetInt(frame, bot, "Hunger", 1);
        HFSM.SetEntity(frame, bot, "Friend", bot);
        Assert.Equal(bot, HFSM.GetEntity(frame, bot, "Friend"));
        Assert.Throws<KeyNotFoundException>(() => HFSM.GetInt(frame, bot, "Thirst"));

        var input = new TickInput();
        void Run(int ticks)
        {
            for (int i = 0; i < ticks; i++) frame.Step(input, verified: true);
        }

        Run(60);
        Assert.Equal(["wake", .. Enumerable.Repeat("play", 60)], log);
        log.Clear();
        Run(2);
        // Day isn't left when its child changes, so "wake" doesn't appear again.
        Assert.Equal(["play", "sit", "eat"], log);
        log.Clear();
        HFSM.TriggerEvent(frame, bot, "OnNoise");
        Run(3);
        // Hide has an unconditional transition, so it lasts one update. The bot then returns to
        // Eat and not to Day's start state Play, entering Day and Eat again on the way.
        Assert.Equal(["hide", "wake", "sit", "eat", "eat"], log);
    }
}
