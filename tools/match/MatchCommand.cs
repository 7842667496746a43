using System.Globalization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Runs a match without a window, prints its timeline and one line of result.</summary>
static class MatchCommand
{
    public static int Run(Options options)
    {
        int seed = options.Number("seed", 1, does: "another one, another run"), bots = options.Number("bots", 6, 1, 6, does: "how many of them"),
            level = options.Number("level", 0, does: "how well they play");
        int minutes = options.Number("minutes", 45, 1, does: "the longest match"),
            drill = options.Number("drill", 0, 0, 60, does: "before each tick predicts so many wrong ones and takes them back"),
            clients = options.Number("clients", 0, 0, 6, does: "so many clients play over a line");
        var road = new Road(options.Number("delay", 40, does: "milliseconds of their line"),
            options.Number("jitter", 0, does: "by so many milliseconds it varies"), options.Number("loss", 0, 0, 90, does: "percent of packets that get lost"));
        var mode = Mode(options.Text("mode", "as Matching or Practice"));
        int trials = options.Number("trials", 0, does: "so many short matches over bad lines, which the referee has to see as their players do");
        int[]? heroes = Heroes(options.Text("heroes", "their numbers, as 0,3,5"));
        string? lobby = options.Text("lobby", "runs a lobby by a script until play begins: matching, ladder, clone or tutorial"),
            record = options.NewFile("record", "keeps the match in this file"), replay = options.Text("replay", "plays the match of this file"),
            dump = options.NewFile("dump", "writes down the last frame");
        var servers = Servers(options.Text("server", "the address of one that runs"));
        options.End();
        if (servers != null && clients == 0) throw new UsageException("--server needs --clients, too");
        if (drill > 0 && (clients > 0 || lobby != null)) throw new UsageException("--drill is for one client alone: leave out --clients and --lobby");
        if (replay != null && !File.Exists(replay)) throw new UsageException($"there is no file {replay}");

        var content = Content.Load();
        if (heroes?.FirstOrDefault(h => h >= content.Heroes.Length, -1) is int wrong and >= 0)
            throw new UsageException($"there is no hero {wrong}; they go from 0 to {content.Heroes.Length - 1}");
        if (trials > 0) return new RefereeTrials(content, Environment.CurrentDirectory).Run(trials, seed);
        int ticks = minutes * 60 * MatchPlan.TickRate;
        if (lobby != null)
        {
            var (script, people) = LobbyScript.Make(lobby, content, seed);
            return new ClientMatch(content, script, people, seed, road) { End = GamePlayStatus.Game, RejoinAt = 5 * MatchPlan.TickRate }.Run(ticks,
                Console.Out, record, dump);
        }
        if (clients > 0)
        {
            var crowd = MatchPlan.OfClients(content, seed, clients, Math.Max(bots, clients), mode);
            var players = Enumerable.Range(0, clients).Select(i => new RandomPlayer(seed * 100 + i, crowd.Records[i]!));
            if (servers != null) return new MatchOnServer(content, crowd, [.. players], servers).Run(ticks, Console.Out, record, dump);
            return new ClientMatch(content, crowd, [.. players], seed, road).Run(ticks, Console.Out, record, dump);
        }

        if (mode == MatchModeType.LadderMatching && heroes == null && replay == null)
            throw new UsageException("in LadderMatching people choose the heroes, and bots alone get none: add --clients 6");
        using var match = replay == null
            ? BotMatch.Of(MatchPlan.OfBots(content, seed, heroes?.Length ?? bots, mode, level, heroes), content, Console.Out)
            : FromRecording(replay, content);
        match.Drill(drill, seed);
        return match.Run(ticks, record, dump);
    }

    static BotMatch FromRecording(string path, Content content)
    {
        try
        {
            using var file = File.OpenRead(path);
            var log = TickLog.Load(file, new MatchRules(), out var config);
            return BotMatch.Of(log, content.NewMatch(config), Console.Out);
        }
        catch (Exception fault) when (fault is InvalidDataException or IOException or UnauthorizedAccessException)
        {
            throw new UsageException($"{path} can't be played: {fault.Message}");
        }
    }

    static Uri[]? Servers(string? addresses)
    {
        try { return addresses == null ? null : ServerAddress.ReadAll(addresses); }
        catch (FormatException fault) { throw new UsageException(fault.Message); }
    }

    static MatchModeType Mode(string? name) =>
        name == null ? MatchModeType.CreateRoom
        : Enum.TryParse<MatchModeType>(name, ignoreCase: true, out var mode) && Enum.IsDefined(mode) && !char.IsDigit(name[0]) ? mode
        : throw new UsageException($"there is no mode {name}; there are {string.Join(", ", Enum.GetNames<MatchModeType>())}");

    static int[]? Heroes(string? list)
    {
        if (list == null) return null;
        var parts = list.Split(',');
        var heroes = new int[parts.Length];
        for (int i = 0; i < parts.Length; i++)
            if (!int.TryParse(parts[i], NumberStyles.None, CultureInfo.InvariantCulture, out heroes[i]))
                throw new UsageException($"--heroes needs numbers with commas between them, not {list}");
        return heroes.Length is >= 1 and <= 6 ? heroes : throw new UsageException("--heroes takes one to six heroes");
    }
}
