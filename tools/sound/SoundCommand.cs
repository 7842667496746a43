/*
 * Turns the command line into one of three actions and an exit code. Making sounds first reads
 * every recipe file into a list of jobs, then rejects duplicate names, filters by the word, and
 * only then renders and saves in parallel. Checking and listening are passed on to other classes.
 * Format errors from any of these steps are reported as usage errors.
 */
using Velmora.Sim;

namespace Velmora.Tools.Sound;

/// <summary>
/// Creates and measures the game's sounds. The recipes of a hero are in the hero's folder, the others in "recipes".
/// README.md explains their format.
/// </summary>
static class SoundCommand
{
    static readonly string dataFolder = DataFolder.Find();

    public static int Run(CommandLineOptions options)
    {
        string command = options.NextArgument("WHAT", "make, check or listen") ?? "";
        string word = options.NextArgument("WORD", "sounds whose path contains this word; all by default") ?? "";
        int seconds = options.GetNumber("seconds", 600, min: 10, description: "seconds of fights to measure");
        int seed = options.GetNumber("seed", 7, description: "random seed of the fights");
        string? save = options.GetOutputFile("save", ".wav file for a recording of the fights");
        options.RejectUnknown();
        try
        {
            switch (command)
            {
                case "make": CreateFiles(word); return 0;
                case "check": return SoundFileCheck.CheckFiles(dataFolder, word) ? 0 : 1;
                case "listen": return AudibilityCheck.Run(seconds, seed, save);
                default:
                    throw new UsageException("use velmora sound make [WORD], velmora sound check [WORD] or "
                        + "velmora sound listen");
            }
        }
        catch (Exception e) when (e is FormatException or InvalidOperationException or AggregateException)
        {
            // Parallel.ForEach wraps what its jobs throw in an AggregateException, whose own
            // message says little, so the message of the first failed job is shown instead.
            throw new UsageException((e as AggregateException)?.InnerException?.Message ?? e.Message);
        }
    }

    static void CreateFiles(string word)
    {
        // A job holds a delegate, not audio, so nothing is rendered before all recipes are read. A
        // malformed line therefore stops the command even if the word selects other sounds.
        var jobs = new List<(string Name, double Quality, Func<Audio> Render)>();
        string recipes = Path.Combine(dataFolder, "../tools/sound/recipes");
        foreach (string file in Directory.GetFiles(recipes, "*.txt").Order())
            jobs.AddRange(Path.GetFileName(file) switch
            {
                "herald.txt" => AnnouncerLine.Read(file).Select(line => (line.Name, 0.0, (Func<Audio>)line.Render)),
                var name when name.StartsWith("tune_") => Tune.Read(file)
                    .Select(mix => (mix.Name, 1.0, (Func<Audio>)mix.Render)),
                _ => Recipe.Read(file).Select(CreateJob),
            });
        string heroesFolder = Path.Combine(dataFolder, "heroes");
        string[] heroes = Directory.GetFiles(heroesFolder, "sounds.txt", SearchOption.AllDirectories);
        foreach (string file in heroes.Order())
        {
            // The folder that directly holds sounds.txt gives the hero's name: heroes/x/sounds.txt
            // yields names such as heroes/x/attack.
            string? hero = Path.GetFileName(Path.GetDirectoryName(file));
            jobs.AddRange(Recipe.Read(file, hero).Select(CreateJob));
        }
        // Must precede the parallel loop, where two jobs of one name would write the same file at
        // once.
        if (jobs.GroupBy(j => j.Name).FirstOrDefault(g => g.Count() > 1) is { } duplicate)
            throw new FormatException($"there are two recipes for {duplicate.Key}");
        // Case matters, and names have neither the "sounds" folder nor the extension yet.
        var selectedJobs = jobs.Where(j => j.Name.Contains(word)).ToArray();
        if (selectedJobs.Length == 0)
            throw new FormatException($"there is no recipe for a sound with \"{word}\" in its path");
        Parallel.ForEach(selectedJobs, job =>
        {
            // Names of hero sounds already contain their folder below the data folder.
            string folder = job.Name.StartsWith("heroes/") ? "" : "sounds";
            // Runs on several threads. Mixes of one tune share their sheet music, so rendering
            // must only read it.
            job.Render().SaveOgg(Path.Combine(dataFolder, folder, job.Name + ".ogg"), job.Quality);
        });
        Console.WriteLine($"{selectedJobs.Length} sounds created");
    }

    static (string, double, Func<Audio>) CreateJob(Recipe recipe) => (recipe.Name, 1, recipe.Render);
}
