using Velmora.Screen.Looks;
using Velmora.Screen.Motion;
using Velmora.Screen.Nodes;
using Velmora.Screen.Pictures;
using Velmora.Screen.Puppets;
using Velmora.Screen.Scenes;
using Velmora.Screen.Sound;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;
using Velmora.Screen.Text;
using Velmora.Screen.Window;

namespace Velmora.Screen;

/// <summary>
/// Everything a scene asks for, in one place. Needs no window: a test makes one, loads a scene, taps it and calls
/// <see cref="Update"/>; the window does the same sixty times a second and draws what came of it.
/// <code>
/// var app = new App();
/// app.Scenes.Load(new StartScene());
/// app.Stage.Tap("play");
/// app.Update(1 / 60f);
/// </code>
/// </summary>
public sealed class App : IDisposable
{
    public App(Preferences? preferences = null, TextTable? texts = null)
    {
        var art = DataFolder.Of("art");
        Art = new(art);
        Looks = new(art, Art);
        Texts = texts ?? new(DataFolder.Of("texts"));
        Screens = new(DataFolder.Of("screens"), Texts);
        Preferences = preferences ?? new();
        Stage = new();
        Keys = new(Stage);
        Scenes = new(this);
        Sound = new(DataFolder.Of("sounds"));
    }

    public Stage Stage { get; }
    public SceneStack Scenes { get; }
    public Keyboard Keys { get; }
    public Tweens Tweens { get; } = new();
    public Calls Calls { get; } = new();

    /// <summary>Widgets from the tables.</summary>
    public Tables.Screens Screens { get; }
    public TextTable Texts { get; }

    /// <summary>Who moves: heroes, mice, buildings, effects.</summary>
    public PuppetFiles Looks { get; }
    public ArtFiles Art { get; }
    public Speaker Sound { get; }
    public Preferences Preferences { get; }

    /// <summary>Seconds since the start as the pictures count them, and what the last one took.</summary>
    public double Time { get; private set; }
    public float FrameTime { get; private set; }

    /// <summary>The program should end after this picture.</summary>
    public bool IsClosing { get; private set; }
    public void Close() => IsClosing = true;

    public void Update(float time)
    {
        FrameTime = time;
        Time += time;
        Calls.Update(time);
        Tweens.Update(time);
        Scenes.Update(time);
        Sound.Update(time);
        Keys.Seen();
        Stage.Lay();
    }

    public void Dispose()
    {
        Scenes.End();
        Sound.Dispose();
        Preferences.Save();
    }
}
