using Velmora.Client.Gallery;
using Velmora.Screen.Window;

namespace Velmora.Client;

/// <summary>
/// The game. <c>--gallery NAME</c> opens one screen or look alone with sample data, <c>--state NAME</c> another face of it,
/// <c>--shot FILE</c> saves a picture and ends, <c>--script FILE</c> plays a run (see <see cref="ScriptPlayer"/>),
/// <c>--size 1920x1080</c> draws in that size, <c>--lang en</c> changes the language.
/// </summary>
static class Program
{
    static int Main(string[] args)
    {
        var options = new Dictionary<string, string>();
        for (int i = 0; i + 1 < args.Length; i += 2) options[args[i]] = args[i + 1];
        var script = options.TryGetValue("--script", out var file) ? ScriptPlayer.Read(file) : options.TryGetValue("--shot", out var shot) ? new ScriptPlayer("--shot", [$"{options.GetValueOrDefault("--at", "0.2")} shot {shot}", "+0.1 end"]) : null;
        (int, int)? size = options.TryGetValue("--size", out var wanted) && wanted.Split('x') is [var w, var h] ? (int.Parse(w), int.Parse(h)) : script != null ? (1280, 720) : null;
        using var app = new App();
        if (options.TryGetValue("--lang", out var language)) app.Texts.Language = language;
        using var window = new GameWindow(app, "Velmora", () => app.Scenes.Load(options.GetValueOrDefault("--gallery") is "crowd" ? new CrowdScene() : new GalleryScene(options.GetValueOrDefault("--gallery", "menu"), options.GetValueOrDefault("--state"))), script, size);
        window.Run();
        return 0;
    }
}
