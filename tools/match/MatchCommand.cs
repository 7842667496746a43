/*
 * Turns the command line into one run of a match and returns its exit code. Run first reads and
 * checks the options, then loads the content and picks the kind of run: trials come before a
 * lobby, a lobby before clients, and what remains is a match of bots or a saved one. Clients play
 * over a simulated network unless servers are named. The Parse methods give null or a default for
 * an absent option and throw a UsageException for a bad one.
 */
using System.Globalization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Runs a match without a window, and prints its timeline and result.</summary>
static class MatchCommand
{
    public static int Run(CommandLineOptions options)
    {
        int seed = options.GetNumber("seed", 1, description: "random seed; the same seed repeats the match");
        int bots = options.GetNumber("bots", 6, 1, 6,
            description: "number of heroes; bots play those without a client");
        int level = options.GetNumber("level", 0, description: "skill of the bots; 3 for strong ones");
        int minutes = options.GetNumber("minutes", 45, 1, description: "time limit of the match in minutes");
        int drill = options.GetNumber("drill", 0, 0, 60,
            description: "wrong ticks that are predicted and rolled back before each tick");
        int clients = options.GetNumber("clients", 0, 0, 6,
            description: "number of clients that play over a simulated network");
        int delay = options.GetNumber("delay", 40, description: "network delay in milliseconds");
        int jitter = options.GetNumber("jitter", 0, description: "variation of the delay in milliseconds");
        int loss = options.GetNumber("loss", 0, 0, 90, description: "lost packets in percent");
        var conditions = new NetworkConditions(delay, jitter, loss);
        var mode = ParseMode(options.GetText("mode",
            "mode of the match, such as Matching or Practice; by default CreateRoom"));
        int trials = options.GetNumber("trials", 0,
            description: "number of short matches over a bad network, "
                + "in which server and players must get the same result");
        int[]? heroes = ParseHeroes(options.GetText("heroes", "numbers of the heroes that bots play, such as 0,3,5"));
        string? lobby = options.GetText("lobby",
            "scripted lobby to run until play begins: matching, ladder, clone or tutorial");
        string? record = options.GetOutputFile("record", "file to save the match to");
        string? replay = options.GetText("replay", "file with a saved match to run again");
        string? dump = options.GetOutputFile("dump", "text file for the last frame");
        var servers = ParseServers(options.GetText("server",
            "address of a running server, on which the --clients play in real time"));
        // Comes after the last option is read and before the content is loaded, so a mistyped
        // command line fails early.
        options.RejectUnknown();
        // Servers are looked at only in the branch for clients; without this check the option
        // would be silently ignored.
        if (servers != null && clients == 0) throw new UsageException("--server needs --clients");
        // Only the bot match at the end is given the drill, and the branches for clients and lobby
        // return before it.
        if (drill > 0 && (clients > 0 || lobby != null))
            throw new UsageException("--drill can't be combined with --clients or --lobby");
        if (replay != null && !File.Exists(replay)) throw new UsageException($"there is no file {replay}");

        var content = Content.Load();
        int lastHero = content.Heroes.Length - 1;
        // Max needs at least one element, which ParseHeroes guarantees; it lets no negative number
        // through either, so the upper end is all that is left to check.
        if (heroes != null && heroes.Max() > lastHero)
            throw new UsageException($"there is no hero {heroes.Max()}; use numbers from 0 to {lastHero}");
        if (trials > 0) return new ServerSimulationTrials(content, Environment.CurrentDirectory).Run(trials, seed);
        int ticks = minutes * 60 * MatchPlan.TickRate;
        if (lobby != null)
        {
            var (script, players) = LobbyScript.Create(lobby, content, seed);
            var lobbyMatch = new ClientMatch(content, script, players, seed, conditions)
            {
                EndStatus = GamePlayStatus.Game, RejoinTick = 5 * MatchPlan.TickRate
            };
            return lobbyMatch.Run(ticks, Console.Out, record, dump);
        }
        if (clients > 0)
        {
            // There are at least as many heroes as clients: 2 clients with the default of 6 bots
            // make 6 heroes, 3 clients with --bots 1 make 3.
            var clientPlan = MatchPlan.OfClients(content, seed, clients, Math.Max(bots, clients), mode);
            // Each client gets a random seed of its own: seed 1 gives 100, 101, 102 and seed 2
            // starts at 200, so with at most six clients neighbouring seeds don't overlap.
            var players = Enumerable.Range(0, clients)
                .Select(i => new RandomPlayer(seed * 100 + i, clientPlan.Records[i]!));
            // The network here is a real one, so delay, jitter and loss have no effect.
            if (servers != null)
                return new MatchOnServer(content, clientPlan, [.. players], servers).Run(ticks, Console.Out, record,
                    dump);
            return new ClientMatch(content, clientPlan, [.. players], seed, conditions).Run(ticks, Console.Out, record,
                dump);
        }

        // Passes if heroes are named or a recording is played, since the choice is made then.
        if (mode == MatchModeType.LadderMatching && heroes == null && replay == null)
            throw new UsageException("bots alone can't choose heroes in LadderMatching; add --clients 6");
        using var match = replay == null ? CreateBotMatch() : LoadRecording(replay, content);
        // Must precede Run. With the default of 0 ticks no drill is created.
        match.Drill(drill, seed);
        return match.Run(ticks, record, dump);

        BotMatch CreateBotMatch()
        {
            // A list of heroes overrides --bots: 0,3,5 makes three heroes, whatever number was
            // asked for.
            var plan = MatchPlan.OfBots(content, seed, heroes?.Length ?? bots, mode, level, heroes);
            return BotMatch.Of(plan, content, Console.Out);
        }
    }

    /// <summary>
    /// The configuration comes from the recording, so mode, level, bots and heroes don't matter
    /// here. An unreadable or damaged file becomes a usage error instead of a crash.
    /// </summary>
    static BotMatch LoadRecording(string path, Content content)
    {
        try
        {
            using var file = File.OpenRead(path);
            var log = TickLog.Load(file, new MatchRules(), out var config);
            return BotMatch.Of(log, content.NewMatch(config), Console.Out);
        }
        catch (Exception exception)
            when (exception is InvalidDataException or IOException or UnauthorizedAccessException)
        {
            throw new UsageException($"{path} can't be played: {exception.Message}");
        }
    }

    static Uri[]? ParseServers(string? addresses)
    {
        try { return addresses == null ? null : ServerAddress.ParseAll(addresses); }
        catch (FormatException exception) { throw new UsageException(exception.Message); }
    }

    static MatchModeType ParseMode(string? name)
    {
        if (name == null) return MatchModeType.CreateRoom;
        // TryParse also takes numbers, so IsDefined turns away undefined values and the digit
        // check a plain number such as 1. An empty name already fails in TryParse, before name[0]
        // is read.
        if (Enum.TryParse<MatchModeType>(name, ignoreCase: true, out var mode) && Enum.IsDefined(mode)
            && !char.IsDigit(name[0])) return mode;
        throw new UsageException($"there is no mode {name}; "
            + $"use one of {string.Join(", ", Enum.GetNames<MatchModeType>())}");
    }

    static int[]? ParseHeroes(string? list)
    {
        if (list == null) return null;
        var parts = list.Split(',');
        var heroes = new int[parts.Length];
        // NumberStyles.None allows digits only: a sign, a space as in "0, 3", an empty part or a
        // number too big for int is refused. Order and duplicates are kept.
        for (int i = 0; i < parts.Length; i++)
            if (!int.TryParse(parts[i], NumberStyles.None, CultureInfo.InvariantCulture, out heroes[i]))
                throw new UsageException($"--heroes needs numbers separated by commas, such as 0,3,5, not {list}");
        return heroes.Length is >= 1 and <= 6 ? heroes : throw new UsageException("--heroes needs one to six heroes");
    }
}
