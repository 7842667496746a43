/*
 * Throws from component steps and from callbacks of all kinds, and checks that each exception is
 * reported once while the rest keeps running. The constructor points the static
 * ErrorReporter.Report at the list `reports`, which is new for each test because xUnit creates an
 * instance per test.
 */
namespace Velmora.Client.Tests.Core;

/// <summary>An exception removes only the component that throws it.</summary>
public sealed class ErrorContainmentTests : IDisposable
{
    /// <summary>
    /// Passes the name of each step to one callback, which can record it and throw at a chosen one.
    /// </summary>
    sealed class TestComponent(Action<string> onCall) : Component
    {
        protected override void OnCreate() => onCall("create");
        protected override void OnStart() => onCall("start");
        protected override void OnUpdate(float time) => onCall("update");
        protected override void OnLateUpdate(float time) => onCall("late");
        protected override void OnDestroy() => onCall("destroy");
    }

    readonly TestScene test = new();
    readonly List<string> reports = [];

    public ErrorContainmentTests() => ErrorReporter.Report = reports.Add;

    public void Dispose() => test.Dispose();

    /// <summary>
    /// The Guid makes each message unique, so the assertions compare only the description before
    /// it.
    /// </summary>
    static void Throw(string description) => throw new InvalidOperationException($"{description} {Guid.NewGuid()}");

    [Theory]
    [InlineData("create")]
    [InlineData("start")]
    [InlineData("update")]
    [InlineData("late")]
    public void Component_that_throws_is_removed_and_the_scene_goes_on(string failingStep)
    {
        var steps = new List<string>();
        int otherCallCount = 0;
        var node = test.Root.Add(new Node());
        node.Attach(new TestComponent(step =>
        {
            steps.Add(step);
            if (step == failingStep) Throw(step);
        }));
        // Sits on another node and must still receive calls after the failure.
        test.Root.Attach(new TestComponent(_ => otherCallCount++));
        test.Run(.05f);
        int before = otherCallCount;
        test.Run(.05f);
        // Single also proves that the component doesn't fail again in later frames.
        Assert.Contains("TestComponent: System.InvalidOperationException: " + failingStep, Assert.Single(reports));
        // Even a component that fails in "create" still gets its "destroy", as the last step.
        Assert.Equal(("destroy", 1), (steps[^1], steps.Count(step => step == failingStep)));
        Assert.True(otherCallCount > before && node.GetComponent<TestComponent>() == null);
    }

    [Fact]
    public void Exceptions_in_taps_rows_tweens_timers_listeners_and_responses_are_reported_and_stop_nothing_else()
    {
        var button = test.Root.Add(new Widget { Ids = ["button"], Size = new(100), TakesTouches = true });
        button.Clicked += () => Throw("tap");
        test.App.Stage.Tap("button");
        test.Root.Add(new ScrollList { Size = new(100), Step = new(0, 50), Count = 1, Bind = (_, _) => Throw("row") });
        test.App.Tweens.Run(button, 1, t => { if (t > 0) Throw("tween"); });
        test.App.Scheduler.Every(button, .01f, () => Throw("call"));
        button.Attach(new Listener("broken", _ => Throw("listener")));
        ObjectEventDispatcher.dispatcher.DispatchEvent(new("broken"), this);
        test.Run(.1f);
        // The tap and the event throw at once, the others during Run. The timer would fit several
        // calls into .1 seconds but is reported once, so it stops after its exception.
        Assert.Equal(["tap", "listener", "call", "tween", "row"],
            reports.Select(line => line.Split("Exception: ")[1].Split(' ')[0]));

        button.Destroy();
        // After the button is destroyed, its listener adds no sixth report.
        ObjectEventDispatcher.dispatcher.DispatchEvent(new("broken"), this);
        Assert.Equal(5, reports.Count);

        var loop = new MainLoop();
        int responseCount = 0;
        // Post only queues; both callbacks run in Update, where the second must survive the
        // exception of the first.
        loop.Post(_ => Throw("response"), null);
        loop.Post(_ => responseCount++, null);
        MainLoop.ExceptionHandler = error => reports.Add(error.Message);
        loop.Update();
        Assert.Equal((6, 1), (reports.Count, responseCount));
    }
}
