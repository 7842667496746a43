using System.Diagnostics;
using System.Globalization;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Runs a match without a window, prints its timeline and one line of result.</summary>
static class MatchCommand
{
    public static int Run(Options options)
    {
        int seed = options.Number("seed", 1), bots = options.Number("bots", 6, 1, 6), level = options.Number("level", 0);
        int minutes = options.Number("minutes", 45, 1), drill = options.Number("drill", 0, 0, 60), clients = options.Number("clients", 0, 0, 6);
        var road = new Road(options.Number("delay", 40), options.Number("jitter", 0), options.Number("loss", 0, 0, 90));
        var mode = Mode(options.Text("mode"));
        int[]? heroes = Heroes(options.Text("heroes"));
        string? lobby = options.Text("lobby"), record = options.Text("record"), replay = options.Text("replay"), dump = options.Text("dump");
        var server = Server(options.Text("server"));
        options.End();
        if (server != null && clients == 0) throw new UsageException("--server needs --clients, too");
        if (replay != null && !File.Exists(replay)) throw new UsageException($"there is no file {replay}");

        var content = Content.Load();
        if (heroes?.FirstOrDefault(h => h >= content.Heroes.Length, -1) is int wrong and >= 0)
            throw new UsageException($"there is no hero {wrong}; they go from 0 to {content.Heroes.Length - 1}");
        int ticks = minutes * 60 * MatchPlan.TickRate;
        if (lobby != null)
        {
            var (script, people) = LobbyScript.Make(lobby, content, seed);
            return new ClientMatch(content, script, people, seed, road) { End = GamePlayStatus.Game, RejoinAt = 5 * MatchPlan.TickRate }.Run(ticks, record, Console.Out);
        }
        if (clients > 0)
        {
            var crowd = MatchPlan.OfClients(content, seed, clients, Math.Max(bots, clients), mode);
            var players = Enumerable.Range(0, clients).Select(i => new RandomPlayer(seed * 100 + i, crowd.Records[i]!));
            if (server != null) return new ServerMatch(content, crowd, [.. players], server).Run(ticks, record, Console.Out);
            return new ClientMatch(content, crowd, [.. players], seed, road).Run(ticks, record, Console.Out);
        }

        TickLog? log = null;
        var plan = replay == null
            ? MatchPlan.OfBots(content, seed, heroes?.Length ?? bots, mode, level, heroes)
            : FromRecording(replay, out log);
        var setup = plan.Setup(content);
        using var match = log != null ? new BotMatch(setup, log) : new BotMatch(setup, plan);
        match.Drill(drill, seed);
        return match.Run(ticks, record, dump);
    }

    static MatchPlan FromRecording(string path, out TickLog log)
    {
        try
        {
            using var file = File.OpenRead(path);
            log = TickLog.Load(file, new MatchRules(), out var bytes);
            var config = RuntimeConfig.FromByteArray(bytes);
            return new() { Config = config, Players = (int)config.PlayersCount };
        }
        catch (Exception fault) when (fault is InvalidDataException or IOException or ArgumentException)
        {
            throw new UsageException($"{path} can't be played: {fault.Message}");
        }
    }

    static Uri? Server(string? address) =>
        address == null ? null
        : Uri.TryCreate(address.Contains("://") ? address : "http://" + address, UriKind.Absolute, out var server) ? server
        : throw new UsageException($"{address} is no address; write it as 127.0.0.1:27015");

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

    public static string Result(Frame frame, int winner, long ticks, TimeSpan took, long bytes) => string.Create(CultureInfo.InvariantCulture,
        $"result winner={winner} seconds={frame.Global.GameTime.ToDouble():0.0} ticks={frame.Tick} checksum={frame.Checksum():x16} " +
        $"tick_us={took.TotalMicroseconds / Math.Max(1, ticks):0.0} bytes_per_tick={bytes / Math.Max(1, ticks)}");

    public static void Save(string? path, TickLog log, RuntimeConfig config)
    {
        if (path == null) return;
        using var file = File.Create(path);
        log.Save(file, config.ToByteArray());
    }
}

/// <summary>How bad the network is: milliseconds and percent.</summary>
readonly record struct Road(int Delay, int Jitter, int Loss);
