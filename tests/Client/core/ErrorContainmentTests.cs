namespace Velmora.Client.Tests.Core;

/// <summary>An exception removes only the component that throws it.</summary>
public sealed class ErrorContainmentTests : IDisposable
{
    sealed class Part(Action<string> step) : Component
    {
        protected override void OnCreate() => step("create");
        protected override void OnStart() => step("start");
        protected override void OnUpdate(float time) => step("update");
        protected override void OnLateUpdate(float time) => step("late");
        protected override void OnDestroy() => step("destroy");
    }

    readonly TestScene test = new();
    readonly List<string> reported = [];

    public ErrorContainmentTests() => ErrorReporter.Report = reported.Add;

    public void Dispose() => test.Dispose();

    static void Break(string description) => throw new InvalidOperationException($"{description} {Guid.NewGuid()}");

    [Theory]
    [InlineData("create")]
    [InlineData("start")]
    [InlineData("update")]
    [InlineData("late")]
    public void Component_that_throws_is_removed_and_the_scene_goes_on(string broken)
    {
        var steps = new List<string>();
        int others = 0;
        var node = test.Root.Add(new Node());
        node.Attach(new Part(step =>
        {
            steps.Add(step);
            if (step == broken) Break(step);
        }));
        test.Root.Attach(new Part(_ => others++));
        test.Run(.05f);
        int before = others;
        test.Run(.05f);
        Assert.Contains("Part: System.InvalidOperationException: " + broken, Assert.Single(reported));
        Assert.Equal(("destroy", 1), (steps[^1], steps.Count(step => step == broken)));
        Assert.True(others > before && node.GetComponent<Part>() == null);
    }

    [Fact]
    public void Exceptions_in_taps_rows_tweens_timers_listeners_and_answers_stay_contained()
    {
        var button = test.Root.Add(new Widget { Ids = ["button"], Size = new(100), TakesTouches = true });
        button.Clicked += () => Break("tap");
        test.App.Stage.Tap("button");
        test.Root.Add(new ScrollList { Size = new(100), Step = new(0, 50), Count = 1, Bind = (_, _) => Break("row") });
        test.App.Tweens.Run(button, 1, t => { if (t > 0) Break("tween"); });
        test.App.Scheduler.Every(button, .01f, () => Break("call"));
        button.Attach(new Listener("broken", _ => Break("listener")));
        ObjectEventDispatcher.dispatcher.DispatchEvent(new("broken"), this);
        test.Run(.1f);
        Assert.Equal(["tap", "listener", "call", "tween", "row"],
            reported.Select(line => line.Split("Exception: ")[1].Split(' ')[0]));

        button.Destroy();
        ObjectEventDispatcher.dispatcher.DispatchEvent(new("broken"), this);
        Assert.Equal(5, reported.Count);

        var loop = new MainLoop();
        int arrived = 0;
        loop.Post(_ => Break("response"), null);
        loop.Post(_ => arrived++, null);
        MainLoop.ExceptionHandler = error => reported.Add(error.Message);
        loop.Update();
        Assert.Equal((6, 1), (reported.Count, arrived));
    }
}
