using System.Runtime.CompilerServices;
using Velmora.Screen.Storage;

namespace Velmora.Client.Tests;

/// <summary>An empty scene without a window. Time passes only during <see cref="Run"/>.</summary>
sealed class TestScene : IDisposable
{
    sealed class EmptyScene : Scene;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    /// <param name="preferencesFile">the preferences file of an earlier client; null creates a new file</param>
    public TestScene(string? preferencesFile = null)
    {
        PreferencesFile = preferencesFile ?? Path.Combine(folder.FullName, "preferences.json");
        App = new(new Preferences(PreferencesFile), silent: true) { Texts = { Language = "zh-CN" } };
        LocalizationUtil.Use(App.Texts);
        App.Scheduler.Every(this, 0, ClientTestFramework.Loop.Update);
        App.Scheduler.Every(this, 0, RecordMessages);
        App.Scenes.Load(Scene = new EmptyScene());
    }

    public string PreferencesFile { get; }
    public App App { get; }
    public Scene Scene { get; }
    public Node Root => Scene.Root;

    /// <summary>All short messages that have appeared so far, including those that have disappeared.</summary>
    public IReadOnlyList<string> ShownMessages
    {
        get
        {
            RecordMessages();
            return messages;
        }
    }

    readonly List<string> messages = [];
    Node[] toasts = [];

    void RecordMessages()
    {
        Node[] visibleToasts = [.. App.Scenes.All.SelectMany(static scene => scene.Root.Children)
            .SelectMany(static child => child.GetComponent<MessagesUI>()?.Toasts ?? [])];
        messages.AddRange(visibleToasts.Except(toasts).Select(static row => ((Widget)row).Text.Trim()));
        toasts = visibleToasts;
    }

    /// <summary>Runs until a condition is met, in steps of a tenth of a second.</summary>
    public void RunUntil(Func<bool> condition, [CallerArgumentExpression(nameof(condition))] string description = "") =>
        RunUntil(App, condition, () => Run(.1f, .1f), description);

    /// <summary>
    /// Repeats a step of the client until a condition is met. Time in the client passes faster than real time, but
    /// files load at their usual speed.
    /// </summary>
    public static void RunUntil(App app, Func<bool> condition, Action step,
        [CallerArgumentExpression(nameof(condition))] string description = "") => Wait.BlockUntil(() =>
    {
        if (condition()) return true;
        step();
        return false;
    }, () => Describe(app), description);

    /// <summary>Returns the texts on the screen, for the message of a failed test.</summary>
    public static string Describe(App app)
    {
        return "The screen shows: " + string.Join(" | ", Texts(app.Scenes.All[^1].Root).TakeLast(20));

        // The topmost texts come last.
        static IEnumerable<string> Texts(Node node) =>
            !node.IsShown ? [] : node.Children.SelectMany(Texts).Prepend(node is Widget { Text: var text } ? text : "")
                .Where(static text => text != "");
    }

    public void Run(float seconds, float step = .01f)
    {
        for (float time = 0; time < seconds - step / 2; time += step) App.Update(step);
    }

    public void Dispose()
    {
        App.Dispose();
        folder.Delete(true);
    }
}
