using System.Globalization;
using System.Net;

namespace Velmora.Server;

/// <summary>How a server runs. Without anything set it serves this machine alone, on any free port.</summary>
public sealed record ServerOptions
{
    /// <summary>A file, or a connection string of PostgreSQL.</summary>
    public required string Database { get; init; }

    /// <summary>Where the matches that run here outlive this server. Null: beside the file of the database, or in a folder where the server was started.</summary>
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

    /// <summary>So many cores at most play matches along, and half of them those that all have left.</summary>
    public int Judges { get; init; } = Environment.ProcessorCount / 2;

    public Action<string> Log { get; init; } = Console.Error.WriteLine;

    public const string Usage = $"""
        velmora-server [--port N] [--database FILE] [--host NAME] [--stand-ins]
          --port N         where players connect; 27015 unless you say otherwise
          --database FILE  one file for all that lasts; velmora.db unless you say otherwise
          --host NAME      what players call this machine, with commas between several names. Needed when that is neither its own
                           name nor one of its addresses, as behind a proxy, and when several share a database
          --stand-ins      signing in by name, and a shop that takes no money, to try things out
        The variable VELMORA_DATABASE takes a connection string of PostgreSQL instead of the file. Servers with the same one belong together.
        {Operator.Usage}
        """;

    /// <summary>What the program was started with.</summary>
    public static ServerOptions Read(string[] args)
    {
        var options = new ServerOptions { Database = Environment.GetEnvironmentVariable("VELMORA_DATABASE") ?? "velmora.db", Port = ServerAddress.Port, IsShared = true };
        var words = new Queue<string>(args);
        while (words.TryDequeue(out var word))
            options = word switch
            {
                "--port" => options with { Port = int.TryParse(Value(), NumberStyles.None, CultureInfo.InvariantCulture, out int port) && port < 65536 ? port : throw new FormatException("--port goes from 0 to 65535") },
                "--database" => options with { Database = Value() },
                "--host" => options with { Host = Value() },
                "--stand-ins" => options with { HasStandIns = true },
                _ => throw new FormatException($"there is no option {word}\n{Usage}")
            };
        return options;

        string Value() => words.TryDequeue(out var value) ? value : throw new FormatException($"a value is missing\n{Usage}");
    }
}
