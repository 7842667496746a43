using Velmora.Screen.Storage;

namespace Velmora.Client.Tests;

/// <summary>An empty scene without a window. Time passes only during <see cref="Run"/>.</summary>
sealed class TestScene : IDisposable
{
    sealed class Empty : Scene;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    /// <param name="remembered">the preferences of an earlier client on this device</param>
    public TestScene(string? remembered = null)
    {
        Remembered = remembered ?? Path.Combine(folder.FullName, "preferences.json");
        App = new(new Preferences(Remembered), silent: true) { Texts = { Language = "zh-CN" } };
        LocalizationUtil.Use(App.Texts);
        App.Scheduler.Every(this, 0, CleanStart.Loop.Update);
        App.Scheduler.Every(this, 0, Read);
        App.Scenes.Load(Scene = new Empty());
    }

    public string Remembered { get; }
    public App App { get; }
    public Scene Scene { get; }
    public Node Root => Scene.Root;

    /// <summary>All short messages so far. Each disappears soon, perhaps before a test checks for it.</summary>
    public IReadOnlyList<string> ShownMessages
    {
        get
        {
            Read();
            return messages;
        }
    }

    readonly List<string> messages = [];
    Node[] toasts = [];

    void Read()
    {
        Node[] now = [.. App.Scenes.All.SelectMany(static scene => scene.Root.Children)
            .SelectMany(static child => child.GetComponent<MessagesUI>()?.Toasts ?? [])];
        messages.AddRange(now.Except(toasts).Select(static row => ((Widget)row).Text.Trim()));
        toasts = now;
    }

    public void Run(float seconds, float step = .01f)
    {
        for (float at = 0; at < seconds - step / 2; at += step) App.Update(step);
    }

    public void Dispose()
    {
        App.Dispose();
        folder.Delete(true);
    }
}
