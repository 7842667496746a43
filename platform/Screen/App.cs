using System.Diagnostics;
using Velmora.Running;
using Velmora.Screen.Drawing;
using Velmora.Screen.Motion;
using Velmora.Screen.Nodes;
using Velmora.Screen.Pictures;
using Velmora.Screen.Puppets;
using Velmora.Screen.Scenes;
using Velmora.Screen.Sound;
using Velmora.Screen.Storage;
using Velmora.Screen.Window;

namespace Velmora.Screen;

/// <summary>
/// Everything a scene asks for, in one place. Needs no window: a test makes one, loads a scene, taps it and calls
/// <see cref="Update"/>; the window does the same for every picture and draws what came of it.
/// <code>
/// sealed class ShopScene : Scene                                  // steps: OnCreate, OnStart, OnUpdate, OnLateUpdate, OnDraw, OnDestroy
/// {
///     protected override void OnCreate()
///     {
///         var shop = Root.Add(App.Screens.Build("matchshop"));    // widgets as data/screens/matchshop.json places them
///         shop.Find&lt;Widget&gt;("close").Clicked += () => App.Scenes.Remove(this);
///         App.Tweens.Run(shop, .2f, t => shop.Scale = .92f + .08f * t, Ease.OutBack);
///         App.Calls.After(shop, 3, shop.Destroy);                 // dropped when the shop ends before
///     }
/// }
/// app.Scenes.Load(new ShopScene());                               // alone; Add puts it over the others
/// </code>
/// <list type="table">
/// <item><term><see cref="Node"/></term><description>the widget tree: places, alpha, scale, search by id, components</description></item>
/// <item><term><see cref="Widget"/></term><description>a node with a look, a text and taps; <see cref="Toggle"/>, <see cref="Slider"/>,
/// <see cref="Tabs"/>, <see cref="TextField"/> make widgets behave so, <see cref="ScrollList"/> is a list, <see cref="Figure"/> a moving
/// cat</description></item>
/// <item><term><see cref="Component"/></term><description>behaviour on a node, with the steps of its life</description></item>
/// <item><term><see cref="SpriteClipPlayer"/></term><description>plays the clips of heroes, mice, buildings and effects</description></item>
/// <item><term><see cref="Painter"/></term><description>what OnDraw gets: pictures, colours, pies, clips, in canvas units</description></item>
/// <item><term><see cref="Speaker"/></term><description>sounds, with places and limits; <see cref="AudioSource"/> plays one at a time</description></item>
/// </list>
/// In tests:
/// <code>
/// var app = new App(silent: true);
/// app.Scenes.Load(new ShopScene());
/// app.Stage.Tap("close");                                         // fails when something lies over it
/// app.Update(1 / 60f);
/// </code>
/// </summary>
public sealed class App : IDisposable
{
    public App(Preferences? preferences = null, bool silent = false)
    {
        var heroes = DataPath.Of("heroes");
        Art = new(DataPath.Of("art"), heroes: heroes);
        Looks = new(Art);
        Texts = new(DataPath.Of("texts"), heroes);
        Screens = new(DataPath.Of("screens"), Texts);
        Preferences = preferences ?? new();
        Stage = new();
        Keys = new(Stage);
        Scenes = new(this);
        Sound = new(DataPath.Root, silent);
    }

    public Stage Stage { get; }
    public SceneStack Scenes { get; }
    public Keyboard Keys { get; }
    public Tweens Tweens { get; } = new();
    public Calls Calls { get; } = new();

    /// <summary>Widgets from the tables.</summary>
    public Tables.Screens Screens { get; set; }
    public TextTable Texts { get; }

    /// <summary>Who moves: heroes, mice, buildings, effects.</summary>
    public PuppetFiles Looks { get; }
    public ArtFiles Art { get; }
    public Speaker Sound { get; }

    /// <summary>What to draw ahead of time: <c>app.Soon.Look(app.Looks.Get("puppets/dianmao"), .3f)</c>.</summary>
    public Preparations Soon { get; } = new();
    public Preferences Preferences { get; }

    /// <summary>The player is here, and not in another window.</summary>
    public bool IsActive { get; set; } = true;

    /// <summary>Opens a web page in the player's browser.</summary>
    public Action<string> Browse { get; set; } = static address =>
    {
        // A system opens files and programs the same way, and some of these texts come from outside.
        if (WebPage(address) is not { } page) return;
        using var _ = Process.Start(new ProcessStartInfo(page.AbsoluteUri) { UseShellExecute = true });
    };

    /// <summary>Null: this is none.</summary>
    public static Uri? WebPage(string address) => Uri.TryCreate(address, UriKind.Absolute, out var page) && page.Scheme is "http" or "https" ? page : null;

    /// <summary>Keeps a text for the player to put in elsewhere.</summary>
    public Action<string> Copy { get; set; } = static _ => { };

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
        Stage.Pass(time);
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
