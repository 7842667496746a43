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
/// The services that scenes use, such as input, sound and timers. An App needs no window: a test creates one, loads a
/// scene, taps its widgets and calls <see cref="Update"/>. The game's window calls it, too, and then draws the scenes.
/// <code>
/// // A scene overrides OnCreate, OnStart, OnUpdate, OnLateUpdate, OnDraw and OnDestroy as it needs them.
/// sealed class ShopScene : Scene
/// {
///     protected override void OnCreate()
///     {
///         var shop = Root.Add(App.Screens.Build("matchshop"));    // widgets from data/screens/matchshop.json
///         shop.Find&lt;Widget&gt;("close").Clicked += () => App.Scenes.Remove(this);
///         App.Tweens.Run(shop, .2f, t => shop.Scale = .92f + .08f * t, Ease.OutBack);
///         App.Scheduler.After(shop, 3, shop.Destroy);             // cancelled if the shop is destroyed first
///     }
/// }
/// app.Scenes.Load(new ShopScene());                               // replaces all scenes; Add loads one on top
/// </code>
/// <list type="table">
/// <item><term><see cref="Node"/></term>
/// <description>an element of the widget tree: position, alpha, scale, search by ID</description></item>
/// <item><term><see cref="Widget"/></term>
/// <description>a node with a look, a text and taps; <see cref="Toggle"/>, <see cref="Slider"/>, <see cref="Tabs"/>,
/// <see cref="TextField"/> turn widgets into controls, <see cref="ScrollList"/> is a list,
/// <see cref="PuppetNode"/> a moving hero</description></item>
/// <item><term><see cref="Component"/></term><description>behaviour that is attached to a node</description></item>
/// <item><term><see cref="SpriteClipPlayer"/></term>
/// <description>plays the clips of heroes, minions, buildings and effects</description></item>
/// <item><term><see cref="Painter"/></term>
/// <description>the argument of OnDraw: draws pictures and shapes in canvas units</description></item>
/// <item><term><see cref="AudioPlayer"/></term>
/// <description>plays sounds; <see cref="AudioSource"/> plays one at a time</description></item>
/// </list>
/// In tests:
/// <code>
/// var app = new App(silent: true);
/// app.Scenes.Load(new ShopScene());
/// app.Stage.Tap("close");                                         // throws if another widget covers it
/// app.Update(1 / 60f);
/// </code>
/// </summary>
public sealed class App : IDisposable
{
    public App(Preferences? preferences = null, bool silent = false)
    {
        var heroes = DataPath.Combine("heroes");
        Art = new(DataPath.Combine("art"), heroes: heroes);
        PuppetFiles = new(Art);
        Texts = new(DataPath.Combine("texts"), heroes);
        Screens = new(DataPath.Combine("screens"), Texts);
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
    public Scheduler Scheduler { get; } = new();

    /// <summary>Builds widgets from the tables.</summary>
    public Tables.Screens Screens { get; set; }
    public TextTable Texts { get; }

    /// <summary>The animated looks of heroes, minions, buildings and effects.</summary>
    public PuppetFiles PuppetFiles { get; }
    public ArtFiles Art { get; }
    public AudioPlayer Sound { get; }

    /// <summary>
    /// Draws pictures ahead of time: <c>app.Prerenderer.PrepareLook(app.PuppetFiles.Get("puppets/dianmao"), .3f)</c>.
    /// </summary>
    public Prerenderer Prerenderer { get; } = new();
    public Preferences Preferences { get; }

    /// <summary>Whether the game's window has the focus.</summary>
    public bool IsActive { get; set; } = true;

    /// <summary>Opens a web page in the player's browser.</summary>
    public Action<string> OpenWebPage { get; set; } = static address =>
    {
        // Process.Start would also open files and programs, and not all addresses come from the game itself.
        if (ParseWebPage(address) is not { } page) return;
        using var _ = Process.Start(new ProcessStartInfo(page.AbsoluteUri) { UseShellExecute = true });
    };

    /// <summary>Returns the address of a web page, or null if the text isn't one.</summary>
    public static Uri? ParseWebPage(string address) =>
        Uri.TryCreate(address, UriKind.Absolute, out var page) && page.Scheme is "http" or "https" ? page : null;

    /// <summary>Seconds since the start.</summary>
    public double Time { get; private set; }

    /// <summary>Seconds since the previous rendered frame.</summary>
    public float FrameTime { get; private set; }

    /// <summary>Whether the program ends after this rendered frame.</summary>
    public bool IsClosing { get; private set; }
    public void Close() => IsClosing = true;

    /// <summary>
    /// Resizes the window's content at once. Otherwise, what follows other widgets, such as the bars over units, would
    /// be a frame late.
    /// </summary>
    public void Resize(float width, float height)
    {
        Stage.Resize(width, height);
        foreach (var scene in Scenes.All) scene.Root.Size = Stage.Root.Size;
        Stage.UpdateLayout();
    }

    public void Update(float time)
    {
        FrameTime = time;
        Time += time;
        Stage.ForgetOldClicks(time);
        Scheduler.Update(time);
        Tweens.Update(time);
        Scenes.Update(time);
        Sound.Update(time);
        Keys.ClearPresses();
        Stage.UpdateLayout();
    }

    public void Dispose()
    {
        Scenes.End();
        Sound.Dispose();
        Preferences.Save();
    }
}
