using System.Runtime.InteropServices;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Screen.Window;
using Velmora.Sim;

namespace Velmora.Client.Gallery;

/// <summary>
/// Script commands in addition to those of <see cref="ScriptPlayer"/>:
/// <code>
/// 1    account                  # prints the player's account as the server has it
/// 2    go home                  # the main menu
/// 2    go match                 # a practice match with the first hero; "go match lizi" chooses another one
/// 2    fight 7 330              # a match of six bots with seed 7, after 330 seconds; "fight 7 330 Solo": another mode
/// 3    panel shop               # opens the panel with this table, or closes it if it is open
/// 4    gallery menu more        # a single screen in one of its states, like "./play --gallery menu --state more"
/// 5    lang es                  # changes the language for everything that is shown from now on
/// 6    memory                   # prints the memory use after a garbage collection
/// </code>
/// </summary>
static class ScriptCommands
{
    public static void AddTo(ScriptPlayer script, App app)
    {
        script.Commands["account"] = static words => _ = Cloud.RunAndLogErrors(PrintAccount);
        script.Commands["go"] = words => app.Scenes.Load(CreateScene(words));
        script.Commands["fight"] = words => app.Scenes.Load(CreateFight(app, words));
        script.Commands["panel"] = words => TogglePanel(app, words[0]);
        script.Commands["gallery"] =
            words => app.Scenes.Load(Program.CreateGalleryScene(app, words[0], words.ElementAtOrDefault(1)));
        script.Commands["lang"] = words => app.Texts.Language = words[0];
        script.Commands["memory"] = static _ => PrintMemory();
    }

    static Scene CreateScene(string[] words)
    {
        if (words is not ["match", ..]) return new MainMenu();
        return LocalMatch.CreateScene(FindHero(words.ElementAtOrDefault(1)), MatchModeType.Practice, 0, seed: 7);
    }

    /// <summary>
    /// Creates a match between bots. Ladder matches need a player, who has the first hero and does nothing.
    /// </summary>
    static GameScene CreateFight(App app, string[] words)
    {
        int seed = int.Parse(words[0]);
        int seconds = int.Parse(words[1]);
        var mode = Enum.Parse<MatchModeType>(words.ElementAtOrDefault(2) ?? nameof(MatchModeType.AIMatching));
        var hero = mode == MatchModeType.LadderMatching ? FindHero(null) : null;
        return LocalMatch.CreateScene(hero, mode, 0, seed, app.Texts.Language, seconds);
    }

    static HeroInfo FindHero(string? folder) =>
        GameData.Heroes.FirstOrDefault(hero => folder == null || hero.Folder == folder)
            ?? throw new KeyNotFoundException($"unknown hero: \"{folder}\"");

    static async Task PrintAccount()
    {
        if (await TapDataStorage.Instance.GetUserData() is { } row) Console.WriteLine(row.ToString());
    }

    static void TogglePanel(App app, string name)
    {
        var panel = Panel.GetOrCreate(app.Scenes.All[^1], name)
            ?? throw new KeyNotFoundException($"unknown panel: \"{name}\"");
        if (panel.IsOpen) panel.Close();
        else PanelScene.Open(panel);
    }

    /// <summary>
    /// Returns free memory to the system. Otherwise, gaps between allocations of the graphics driver would count as
    /// used memory, and their size differs from run to run.
    /// </summary>
    [DllImport("libc")] static extern int malloc_trim(nuint keep);

    static void PrintMemory()
    {
        for (int i = 0; i < 2; i++)
        {
            GC.Collect(GC.MaxGeneration, GCCollectionMode.Aggressive, blocking: true, compacting: true);
            GC.WaitForPendingFinalizers();
        }
        if (OperatingSystem.IsLinux()) malloc_trim(0);
        const double mega = 1 << 20;
        double total = Environment.WorkingSet / mega;
        double managed = GC.GetTotalMemory(false) / mega;
        Console.WriteLine(FormattableString.Invariant(
            $"{total:0.0} MB of memory, including {managed:0.0} MB of managed objects"));
    }
}
