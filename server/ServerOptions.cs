using System.Net;
using Velmora.Running;

namespace Velmora.Server;

/// <summary>How a server runs. Without anything set it serves this machine alone, on any free port.</summary>
public sealed record ServerOptions
{
    /// <summary>A file, or a connection string of PostgreSQL.</summary>
    public required string Database { get; init; }

    /// <summary>
    /// Where the matches that run here outlive this server. Null: beside the file of the database, or in a folder where the server was
    /// started.
    /// </summary>
    public string? Matches { get; init; }

    public int Port { get; init; }

    /// <summary>Other machines may come, too.</summary>
    public bool IsShared { get; init; }

    /// <summary>
    /// What players call this server, with commas between several names. By the first they reach it when they have asked another one
    /// that shares the database.
    /// </summary>
    public string Host { get; init; } = Dns.GetHostName();

    internal string Reached => Host.Split(',')[0];

    /// <summary>Platforms and payment are played by stand-ins, and players may begin any match among themselves.</summary>
    public bool HasStandIns { get; init; }

    /// <summary>Another edition than the one in the data.</summary>
    public Edition? Edition { get; init; }

    /// <summary>The game's data: heroes with their prices, ranks, rewards.</summary>
    public string? Data { get; init; }

    /// <summary>The same data, already read: the game has them for itself.</summary>
    public Func<Task<Sim.Content>>? Content { get; init; }

    /// <summary>By which matches are played: one that has begun with another only goes on at a server that has it, too.</summary>
    internal string Program { get; init; } = Sim.Content.Program;

    /// <summary>A server that is alone gets ready for rooms only when somebody wants one. That takes as long as all else at its start.</summary>
    public bool AwaitsRooms { get; init; }

    /// <summary>Hears as soon as players can connect. They are answered when the tables are ready.</summary>
    public Action<Uri>? Opened { get; init; }

    /// <summary>Hears the name of each match that has ended, and the checksum of its last frame. On any thread.</summary>
    public Action<string, ulong>? Judged { get; init; }

    /// <summary>What the books hear of a match in place of its result, where bots play for people who have only come to be counted.</summary>
    public Func<MatchResult, MatchResult>? Retell { get; init; }

    /// <summary>Searches take everybody for somebody with so many matches behind him: newcomers meet nobody, and some only come to meet others.</summary>
    public int PlayedBefore { get; init; }

    public TimeProvider Clock { get; init; } = TimeProvider.System;

    /// <summary>How many seconds of a match pass in one: whoever lets a month pass in minutes can't wait for people to choose their heroes.</summary>
    public double MatchSpeed { get; init; } = 1;

    /// <summary>So many times as much as people players may do in a second: a program presses faster.</summary>
    public double LimitSpeed { get; init; } = 1;

    /// <summary>By which the ticks of matches close; null: as everything else.</summary>
    public TimeProvider? MatchClock { get; init; }

    /// <summary>So many cores at most play matches along, and half of them those that all have left.</summary>
    public int Judges { get; init; } = Environment.ProcessorCount / 2;

    public Action<string> Log { get; init; } = Console.Error.WriteLine;

    /// <summary>
    /// What the program was started with; the words are for the <see cref="Operator"/>. What isn't said stands in the environment, else in the file with
    /// this machine's settings.
    /// </summary>
    public static (ServerOptions Options, string[] Words) Read(string[] args)
    {
        var options = new Options(args, ServerSettings.Read());
        string? host = options.Text("host", "how players reach this machine; its own name unless you say otherwise");
        int port = options.Number("port", ServerAddress.Port, 0, 65535, "where players connect");
        string database = options.Text("database", "one file for all that lasts, or a connection string of PostgreSQL; velmora.db unless you say otherwise")
            ?? ServerSettings.Place("velmora.db");
        var read = new ServerOptions
        {
            IsShared = true, Port = port, Database = database, Matches = database.Contains('=') ? ServerSettings.Place($"velmora-{port}.matches") : null,
            HasStandIns = options.Flag("stand-ins", "signing in by name, and a shop that takes no money, to try things out")
        };
        if (host != null) read = read with { Host = host };
        string[] words = options.Words();
        try { options.End(); }
        catch (HelpException help) { throw new HelpException($"velmora-server\n{help.Message}\n{ServerSettings.Usage}\n{Operator.Usage}"); }
        return (read, words);
    }
}
