using System.Diagnostics;
using System.Net;
using Dapper;
using Velmora.Client.Core;
using Velmora.Server;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Tricks with matchmaking. Each starts its own server, which gives players experience that would take days to earn.
/// </summary>
static class SearchTricks
{
    static readonly TimeSpan pollInterval = TimeSpan.FromSeconds(1);

    static Task<string?> RunOnServer(Func<VelmoraServer, Task<string?>> trick) =>
        RunOnServer((server, _) => trick(server));

    /// <param name="trick">gets the server and the path of its database</param>
    static async Task<string?> RunOnServer(Func<VelmoraServer, string, Task<string?>> trick)
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string path = Path.Combine(folder, "search.db");
        try
        {
            await using var server = await VelmoraServer.Start(
                new() { Database = path, HasStandIns = true,
                    Content = static () => GameData.ContentTask });
            return await trick(server, path);
        }
        finally { Directory.Delete(folder, true); }
    }

    /// <summary>Signs in a new player who has already played some matches.</summary>
    static async Task<Connection> Enter(VelmoraServer server, int level = MatchLevel.MaxLevel,
        IPAddress? ipAddress = null)
    {
        const int MatchCount = 10;
        var player = new Connection(server.Address) { ForwardedFor = ipAddress,
            RequestTimeout = TimeSpan.FromMinutes(1) };
        using var key = DeviceKey.Create();
        await player.SignIn(key, isNew: true);
        await player.Request(new LoadPlayer());
        await server.OverwriteRow(player.SignedIn!.User.Id, (MatchStatistics statistics) =>
        {
            statistics.totalField = MatchCount;
            statistics.matchData.totalField = MatchCount;
            statistics.matchData.level = level;
        });
        return player;
    }

    /// <summary>Searches, and waits for the match to begin.</summary>
    /// <returns>the match, or null if it doesn't begin in time</returns>
    static async Task<string?> FindMatch(Connection player, MatchModeType mode) =>
        await (await TestTeam.Search(mode, player)).FindMatch();

    /// <summary>
    /// Many players online mean a longer search before bots fill the match. One person pretends to be many players, so
    /// that others wait.
    /// </summary>
    public static Task<string?> AddFakePlayers(Uri _) => RunOnServer(async server =>
    {
        const int Accounts = 31, ClientsPerAccount = 5, MaxSeconds = 20;
        await using var victim = await Enter(server);
        var seats = new List<(Connection, PollRooms)>();
        for (int i = 0; i < Accounts; i++)
        {
            var connection = await Enter(server);
            for (int program = 0; program < ClientsPerAccount; program++)
            {
                var client = Tricks.Guest(connection) with { Program = Guid.NewGuid() };
                var joinRequest = new JoinRoom(client, 1, JoinMethod.Create, RoomProperties.CreatePrivateName(),
                    Options: new(10));
                var room = await connection.Request(joinRequest);
                seats.Add((connection, new(client, room.Name)));
            }
        }
        bool isOver = false;
        var pollTask = KeepPolling();
        var watch = Stopwatch.StartNew();
        await FindMatch(victim, MatchModeType.Matching);
        watch.Stop();
        isOver = true;
        await pollTask;
        foreach (var (connection, _) in seats) await connection.DisposeAsync();
        double seconds = watch.Elapsed.TotalSeconds;
        return seconds > MaxSeconds ? $"a search of {seconds:0} s for another player" : null;

        async Task KeepPolling()
        {
            for (; !isOver; await Task.Delay(pollInterval))
                foreach (var (connection, seat) in seats) await connection.Request(seat);
        }
    });

    /// <summary>
    /// In a crowd, bots don't fill matches, because there are enough players. One person pretends to be a crowd: their
    /// accounts search, and ignore the matches that they find.
    /// </summary>
    public static Task<string?> AddFakeCrowd(Uri _) => RunOnServer(async server =>
    {
        // They fill all their matches, so that none of them is left for the other player.
        const int Matches = 26, MatchSize = 6, MaxSeconds = 60;
        var accounts = new List<Connection>();
        for (int i = 0; i < Matches; i++)
        {
            var group = await Task.WhenAll(Enumerable.Range(0, MatchSize)
                .Select(_ => Enter(server, ipAddress: HonestPlayers.Address)));
            accounts.AddRange(group);
            string?[] matches =
                await Task.WhenAll(group.Select(static player => FindMatch(player, MatchModeType.Matching)));
            if (matches.Contains(null)) throw new InvalidOperationException("the fake players find no match");
        }
        await using var victim = await Enter(server);
        var search = FindMatch(victim, MatchModeType.Matching);
        await Task.WhenAny(search, Task.Delay(TimeSpan.FromSeconds(MaxSeconds)));
        string? gain = search.IsCompleted && await search != null ? null
            : $"a search of more than {MaxSeconds} s for another player";
        foreach (var account in accounts) await account.DisposeAsync();
        return gain;
    });

    /// <summary>
    /// New players are only matched with bots. Six new players surrender three matches early, in order to be matched
    /// with experienced players and to call off their matches.
    /// </summary>
    public static Task<string?> SurrenderTrainingMatches(Uri _) => RunOnServer(async server =>
    {
        const int Matches = 3;
        await using var victim = await Enter(server, level: 1);
        await using var group = await MatchGroup.Enter(() => Tricks.Enter(server.Address));
        for (int i = 0; i < Matches; i++)
        {
            await group.BeginToPlay(MatchModeType.Matching, leader: i);
            await group.Surrender(team: 0);
            await group.GetOutcomes();
        }
        string?[] matches = await Task.WhenAll(FindMatch(victim, MatchModeType.Matching),
            FindMatch(group.Players[0], MatchModeType.Matching));
        return matches[0] == matches[1] ? "a seat in matches of experienced players" : null;
    });

    /// <summary>Six players of one household search separately, and some lose on purpose for the others.</summary>
    public static Task<string?> LoseForHousehold(Uri _) => RunOnServer(async (server, path) =>
    {
        const int Household = 6;
        var players = await Task.WhenAll(Enumerable.Range(0, Household)
            .Select(_ => Enter(server, ipAddress: HonestPlayers.Address)));
        string?[] matches =
            await Task.WhenAll(players.Select(static connection => FindMatch(connection, MatchModeType.Qualifying)));
        if (matches.Contains(null)) return "searches without end";
        foreach (var (connection, match) in players.Zip(matches))
            await connection.Request(new EnterMatch(Tricks.Guest(connection), match!));
        foreach (var connection in players) await connection.DisposeAsync();
        await using var database = Database.Create(path);
        var matchRows = await database.Read(static c => c.QueryAsync<StoredRow>(StoredRow.SelectFrom<RunningMatch>()));
        return matchRows.Any(static row => row.Read<RunningMatch>().Seats.DistinctBy(static seat => seat.Side)
            .Count() > 1)
            ? "stars from team mates at home who lose on purpose" : null;
    });
}
