using Velmora.Engine.Tests.Toy;

namespace Velmora.Engine.Tests.Bots;

public class BotStateMachineTests
{
    sealed class Note(string text, List<string> to) : BotAction
    {
        public override void Update(Frame frame, EntityRef entity) => to.Add(text);
    }

    sealed class Think : GameSystem
    {
        public override void Update(Frame frame)
        {
            foreach (var bot in frame.With<HFSMAgent>()) HFSM.Update(frame, bot);
        }
    }

    [Fact]
    public void Bot_changes_its_state_by_event_and_by_time_and_returns_to_the_last_one()
    {
        var log = new List<string>();
        Note Say(string text) => new(text, log);
        var assets = new Assets();
        var graph = assets.Add("bot", new BotGraph(
        [
            new() { Name = "Day", Start = 1, Enter = [Say("wake")], Transitions = [new() { To = 3, Event = 0 }] },
            new() { Name = "Play", Parent = 0, Do = [Say("play")], Transitions = [new() { To = 2, AfterKey = 0 }] },
            new() { Name = "Eat", Parent = 0, Enter = [Say("sit")], Do = [Say("eat")] },
            new() { Name = "Hide", Do = [Say("hide")], Transitions = [new() { To = -1 }] },
        ], 0, ["OnNoise"], ["Hunger", "Friend"]));
        using var frame = new Yard(new Think()).NewFrame(assets);
        var bot = frame.Create();
        frame.Add(bot, new HFSMAgent());
        HFSM.Init(frame, bot, new(graph.Id));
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
        Assert.Equal(["play", "sit", "eat"], log);
        log.Clear();
        HFSM.TriggerEvent(frame, bot, "OnNoise");
        Run(3);
        Assert.Equal(["hide", "wake", "sit", "eat", "eat"], log);
    }
}
