using System.Runtime.InteropServices;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Screen.Window;
using Velmora.Sim;

namespace Velmora.Client.Gallery;

/// <summary>
/// What scripts may say besides the words of <see cref="ScriptPlayer"/>:
/// <code>
/// 1    account                  # prints what the server has written down of the player
/// 2    go home                  # or "go match": practice, with the first hero, or as "go match lizi"
/// 2    fight 7 330              # six bots, seed 7, after 330 seconds of play; one of them is followed. "fight 7 330 Solo" is another mode
/// 3    panel shop               # opens a panel by its table, from wherever the game is; again, and it closes
/// 4    gallery menu more        # one screen alone, in one of its faces, as "./play --gallery menu --state more"
/// 5    lang es                  # what is shown from now on speaks this language
/// 6    memory                   # prints what the program holds once the rubbish is out
/// </code>
/// </summary>
static class ScriptWords
{
    public static void AddTo(ScriptPlayer script, App app)
    {
        script.Words["account"] = static words => _ = Cloud.Alone(TellAccount);
        script.Words["go"] = where => app.Scenes.Load(
            where is ["match", ..] ? LocalMatch.Make(Hero(where.ElementAtOrDefault(1)), MatchModeType.Practice, 0, seed: 7) : new MainMenu());
        script.Words["fight"] = words => app.Scenes.Load(Fight(app, words));
        script.Words["panel"] = name => Switch(Panel.Of(app.Scenes.All[^1], name[0]) ?? throw new KeyNotFoundException($"there is no panel \"{name[0]}\""));
        script.Words["gallery"] = screen => app.Scenes.Load(Program.InGallery(app, screen[0], screen.ElementAtOrDefault(1)));
        script.Words["lang"] = language => app.Texts.Language = language[0];
        script.Words["memory"] = static _ => TellMemory();
    }

    /// <summary>On the ladder nobody fights without people: there the first hero's player stands still.</summary>
    static GameScene Fight(App app, string[] words)
    {
        var mode = Enum.Parse<MatchModeType>(words.ElementAtOrDefault(2) ?? nameof(MatchModeType.AIMatching));
        return LocalMatch.Make(mode == MatchModeType.LadderMatching ? Hero(null) : null, mode, 0, int.Parse(words[0]), app.Texts.Language, int.Parse(words[1]));
    }

    static HeroInfo Hero(string? folder) =>
        GameData.Heroes.FirstOrDefault(hero => folder == null || hero.Folder == folder) ?? throw new KeyNotFoundException($"there is no hero \"{folder}\"");

    static async Task TellAccount()
    {
        if (await TapDataStorage.Instance.GetUserData() is { } row) Console.WriteLine(row.ToString());
    }

    static void Switch(Panel panel)
    {
        if (panel.IsOpen) panel.Close();
        else PanelScene.Open(panel);
    }

    /// <summary>Gives back the holes between the driver's things: how many there are depends on the order of all that came and went.</summary>
    [DllImport("libc")] static extern int malloc_trim(nuint keep);

    static void TellMemory()
    {
        for (int i = 0; i < 2; i++)
        {
            GC.Collect(GC.MaxGeneration, GCCollectionMode.Aggressive, blocking: true, compacting: true);
            GC.WaitForPendingFinalizers();
        }
        if (OperatingSystem.IsLinux()) malloc_trim(0);
        const double mega = 1 << 20;
        Console.WriteLine(FormattableString.Invariant(
            $"{Environment.WorkingSet / mega:0.0} MB of memory, {GC.GetTotalMemory(false) / mega:0.0} of them objects"));
    }
}
