/*
 * Checks the order in which scenes and components receive their calls, and how tweens and delayed
 * calls end. Logging components and scenes append a line to a list, in most cases the shared
 * `steps`, and the tests compare it with the expected order. Time passes when a test calls Run,
 * which splits it into frames of .01 s, or App.Update for a single frame. xUnit creates a new
 * instance for each test, so the app and the list start fresh.
 */
using Velmora.Screen.Nodes;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Tests.Scenes;

public sealed class SceneTests : IDisposable
{
    readonly TestApp test = new();
    readonly List<string> steps = [];

    public void Dispose() => test.Dispose();

    sealed class LoggingComponent(List<string> steps, string name) : Component
    {
        protected override void OnCreate() => steps.Add($"{name} create");
        protected override void OnStart() => steps.Add($"{name} start");
        protected override void OnShow() => steps.Add($"{name} show");
        protected override void OnHide() => steps.Add($"{name} hide");
        protected override void OnUpdate(float time) => steps.Add($"{name} update");
        protected override void OnLateUpdate(float time) => steps.Add($"{name} late");
        /// <summary>
        /// Looks the scene up while being destroyed, so a plain "a destroy" in an expected list
        /// also proves that the scene was still listed at that moment.
        /// </summary>
        protected override void OnDestroy() =>
            steps.Add($"{name} destroy{(App.Scenes.All.Contains(Scene) ? "" : " too late")}");
    }

    sealed class LoggingScene(List<string> steps, string name, Action? onUpdate = null) : Scene
    {
        public override string Name => name;
        protected override void OnCreate() => steps.Add($"{name} create");
        protected override void OnStart() => steps.Add($"{name} start");
        protected override void OnUpdate(float time)
        {
            steps.Add($"{name} update");
            onUpdate?.Invoke();
        }
        protected override void OnDestroy() => steps.Add($"{name} destroy");
    }

    [Fact]
    public void Component_methods_are_called_in_order()
    {
        var node = new Node { Visible = false };
        node.Attach(new LoggingComponent(steps, "a"));
        Assert.Empty(steps);
        test.Root.Add(node);
        // One frame: Run loops while the time is below .01 - .001, so it updates at 0 and stops at
        // .01.
        test.Run(.01f);
        Assert.Equal(["a create"], steps);                                // hidden nodes aren't updated
        node.Visible = true;
        test.Run(.01f);
        node.Visible = false;
        test.Run(.01f);
        node.Destroy();
        test.Run(.01f);
        // Start waits for the first show, and a node that is already hidden gets no second hide
        // when it is destroyed.
        Assert.Equal(["a create", "a show", "a start", "a update", "a late", "a hide", "a destroy"], steps);
    }

    sealed class UpdateAction(Action action) : Component
    {
        protected override void OnUpdate(float time) => action();
    }

    [Fact]
    public void Component_is_told_in_the_same_frame_that_a_later_component_has_shown_or_hidden_it()
    {
        var node = test.Root.Add(new Node { Visible = false });
        node.Attach(new LoggingComponent(steps, "a"));
        bool isVisible = true;
        // Added after the first node, so this action runs when "a" has already had its turn in the
        // frame.
        test.Root.Add(new Node()).Attach(new UpdateAction(() => node.Visible = isVisible));
        test.App.Update(.01f);
        // There is no "a update" yet, because the node was still hidden when its turn came.
        Assert.Equal(["a create", "a show", "a start"], steps);
        steps.Clear();
        isVisible = false;
        test.App.Update(.01f);
        Assert.Equal(["a update", "a late", "a hide"], steps);
    }

    [Fact]
    public void Added_scenes_stay_until_a_loaded_scene_replaces_all_of_them()
    {
        var scenes = test.App.Scenes;
        scenes.Load(new LoggingScene(steps, "menu"));
        scenes.Add(new LoggingScene(steps, "match", () => scenes.Load(new LoggingScene(steps, "result"))));
        // The result scene is requested during an update, loaded after it, and updated before it is first drawn.
        test.Run(.01f);
        // The old scenes are destroyed in reverse order, and before the new one is created.
        Assert.Equal(
        [
            "menu create", "match create", "menu start", "menu update", "match start", "match update",
            "match destroy", "menu destroy", "result create", "result start", "result update"
        ], steps);
        Assert.Null(scenes.Find("menu"));
        Assert.Single(test.Stage.Root.Children);
    }

    [Fact]
    public void Tweens_and_delayed_calls_end_with_their_node()
    {
        var panel = test.Root.Add(new Node());
        var inner = panel.Add(new Node());
        int calls = 0;
        test.App.Tweens.Run(inner, 1, _ => calls++);
        test.App.Scheduler.After(inner, .5f, () => calls++);
        test.App.Scheduler.After(inner.Attach(new LoggingComponent([], "")), .5f, () => calls++);
        test.App.Scheduler.After(test.Scene, .5f, () => steps.Add("kept"));
        // Forgets calls made while setting up, so that only those after Destroy count.
        calls = 0;
        panel.Destroy();
        test.Run(1);
        // Destroying the panel has to reach its child, and end what belongs to the child or to a
        // component on it.
        Assert.Equal((0, true, false), (calls, inner.IsDestroyed, inner.IsShown));
        Assert.Equal(["kept"], steps);
    }

    [Fact]
    public void Tween_ends_exactly_at_its_target_and_calls_its_action_once()
    {
        float value = -1;
        int endCount = 0;
        // OutBack overshoots its target on the way, so a value of exactly 1 shows that the last
        // step lands on the target. The delay lasts until .1 s and the tween until .2 s; the test
        // runs on to .39 s to catch a second call of onEnd.
        test.App.Tweens.Run(this, .1f, t => value = t, Motion.Ease.OutBack, delay: .1f, onEnd: () => endCount++);
        test.Run(.09f);
        Assert.Equal(-1, value);
        test.Run(.3f);
        Assert.Equal((1f, 1), (value, endCount));
    }
}
