using System.Net;
using Velmora.Running;

namespace Velmora.Server;

/// <summary>The settings of a server. By default it serves only this machine, on any free port.</summary>
public sealed record ServerOptions
{
    /// <summary>A SQLite file, or a connection string for PostgreSQL.</summary>
    public required string Database { get; init; }

    /// <summary>
    /// For tests: the number of steps after which SQLite aborts a statement. A statement that reads all players takes
    /// several steps for each. Null means no limit.
    /// </summary>
    internal int? MaxStepsPerStatement { get; init; }

    /// <summary>
    /// The folder in which running matches are saved, so that they can continue after a restart. If it is null, they
    /// are saved beside the SQLite file or, with PostgreSQL, where the server was started.
    /// </summary>
    public string? Matches { get; init; }

    public int Port { get; init; }

    /// <summary>Whether other machines can connect.</summary>
    public bool AcceptsRemoteClients { get; init; }

    /// <summary>
    /// The host names that players use for this server, separated by commas. Other servers with the same database send
    /// players to the first one.
    /// </summary>
    public string Host { get; init; } = Dns.GetHostName();

    internal string PublicHost => Host.Split(',')[0];

    /// <summary>
    /// Replaces platforms and payment by simulated ones, and lets players start any match among themselves.
    /// </summary>
    public bool HasStandIns { get; init; }

    /// <summary>Replaces the edition in the data.</summary>
    public Edition? Edition { get; init; }

    /// <summary>The folder with the game's data: heroes with their prices, ranks, rewards.</summary>
    public string? Data { get; init; }

    /// <summary>
    /// Returns the game's data if the program has loaded them itself, as the client does. If it is null, the server
    /// loads them.
    /// </summary>
    public Func<Task<Sim.Content>>? Content { get; init; }

    /// <summary>
    /// The version of the program that plays matches. Only servers with the same version can continue a match.
    /// </summary>
    internal string Program { get; init; } = Sim.Content.CodeFingerprint;

    /// <summary>
    /// Whether a single server prepares for rooms only when somebody needs one, because that takes as long as the rest
    /// of its start.
    /// </summary>
    public bool StartsRoomsOnDemand { get; init; }

    /// <summary>
    /// Called with the name of each match that has ended, and the checksum of its last frame. On any thread.
    /// </summary>
    public Action<string, ulong>? OnMatchSimulated { get; init; }

    /// <summary>
    /// Replaces the result of a match before it is recorded. For simulated players whose heroes are played by bots, and
    /// who would otherwise lose credit for being idle.
    /// </summary>
    public Func<MatchResult, MatchResult>? TransformResult { get; init; }

    /// <summary>
    /// How many earlier matches matchmaking assumes for everybody. New players only meet bots, and tests may want them
    /// to meet others.
    /// </summary>
    public int AssumedMatchesPlayed { get; init; }

    public TimeProvider Clock { get; init; } = TimeProvider.System;

    /// <summary>
    /// Seconds of a match per second. Tests that let a month pass in minutes can't wait for players to choose their
    /// heroes.
    /// </summary>
    public double MatchSpeed { get; init; } = 1;

    /// <summary>Multiplies the rate limits, for tests whose programs send requests faster than people.</summary>
    public double RateLimitFactor { get; init; } = 1;

    /// <summary>The clock for the ticks of matches; null means <see cref="Clock"/>.</summary>
    public TimeProvider? MatchClock { get; init; }

    /// <summary>
    /// Maximum cores that simulate matches to determine their results. Half of them do so for matches that all players
    /// have left.
    /// </summary>
    public int SimulationCores { get; init; } = Environment.ProcessorCount / 2;

    public Action<string> Log { get; init; } = Console.Error.WriteLine;

    /// <summary>
    /// Reads the command line. Words that aren't options are returned separately, for the
    /// <see cref="OperatorCommands"/>. Options that aren't given come from the environment, or from the file with this
    /// machine's settings.
    /// </summary>
    public static (ServerOptions Options, string[] Command) Read(string[] args)
    {
        var settings = new Lazy<Func<string, string?>>(ServerSettings.Read);
        var options = new CommandLineOptions(args, name => settings.Value(name));
        string? host = options.GetText("host",
            "host name by which players reach this machine, such as cats.example (default: its own name)");
        int port = options.GetNumber("port", ServerAddress.Port, 0, 65535, "TCP and UDP port for players");
        string database = options.GetText("database",
            "SQLite file, or connection string for PostgreSQL (default: velmora.db)")
            ?? ServerSettings.GetDefaultPath("velmora.db");
        var serverOptions = new ServerOptions
        {
            AcceptsRemoteClients = true, Port = port, Database = database,
            Matches = database.Contains('=') ? ServerSettings.GetDefaultPath($"velmora-{port}.matches") : null,
            HasStandIns = options.HasFlag("stand-ins", "sign-in by name and a shop that takes no money, for trials")
        };
        if (host != null) serverOptions = serverOptions with { Host = host };
        string[] command = options.RemainingArguments();
        try { options.RejectUnknown(); }
        catch (HelpException exception)
        {
            throw new HelpException(
                $"velmora-server\n{exception.Message}\n{ServerSettings.Usage}\n{OperatorCommands.Usage}");
        }
        return (serverOptions, command);
    }
}
