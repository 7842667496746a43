using Velmora.Screen.Nodes;
using Velmora.Screen.Scenes;
using Velmora.Screen.Storage;

namespace Velmora.Screen.Tests;

/// <summary>An app without a window, with an empty scene for the widgets of a test.</summary>
sealed class TestApp : IDisposable
{
    sealed class EmptyScene : Scene;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    public TestApp()
    {
        var preferences = new Preferences(Path.Combine(folder.FullName, "preferences.json"));
        App = new(preferences, silent: true) { Texts = { Language = "zh-CN" } };
        Scene = new EmptyScene();
        App.Scenes.Load(Scene);
    }

    public App App { get; }
    public Scene Scene { get; }
    public Stage Stage => App.Stage;
    public Node Root => Scene.Root;

    public void Run(float seconds)
    {
        for (float time = 0; time < seconds - .001f; time += .01f) App.Update(.01f);
    }

    /// <summary>Creates a button at a position relative to the upper left corner.</summary>
    public static Widget CreateButton(string id, float x, float y, float width = 100, float height = 100) => new()
    {
        Ids = [id], Anchor = Vector2.Zero, Pivot = Vector2.Zero, Position = new(x, y), Size = new(width, height),
        TakesTouches = true
    };

    public void Dispose()
    {
        App.Dispose();
        folder.Delete(true);
    }
}
