using System.Diagnostics;
using System.Net;
using Velmora.Client.Core;
using Velmora.Server;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Tricks with matchmaking. Each starts its own server, which gives players experience that would take days to earn.
/// </summary>
static class SearchTricks
{
    static readonly TimeSpan pollInterval = TimeSpan.FromSeconds(1), maxWait = TimeSpan.FromSeconds(60);

    static async Task<string?> RunOnServer(Func<VelmoraServer, Task<string?>> trick)
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        try
        {
            await using var server = await VelmoraServer.Start(
                new() { Database = Path.Combine(folder, "search.db"), HasStandIns = true,
                    Content = static () => GameData.Reading });
            return await trick(server);
        }
        finally { Directory.Delete(folder, true); }
    }

    /// <summary>Signs in a new player who has already played some matches.</summary>
    static async Task<Connection> Enter(VelmoraServer server, int level = MatchLevel.MaxLevel,
        IPAddress? ipAddress = null)
    {
        const int Played = 10;
        var player = new Connection(server.Address) { ForwardedFor = ipAddress,
            RequestTimeout = TimeSpan.FromMinutes(1) };
        using var key = DeviceKey.Create();
        await player.SignIn(key, isNew: true);
        await player.Request(new LoadPlayer());
        await server.OverwriteRow(player.SignedIn!.User.Id,
            (MatchStatistics statistics) => (statistics.totalField, statistics.matchData.totalField,
                statistics.matchData.level) =
                (Played, Played, level));
        return player;
    }

    static Task<RoomState> Search(Connection player, MatchModeType mode) =>
        player.Request(new JoinRoom(Tricks.Guest(player), TestMatchRoom.Next(), JoinMethod.Match,
            Match: new((int)mode)));

    /// <summary>Searches, and waits for the match to begin.</summary>
    /// <returns>the match's room, or null if it doesn't begin in time</returns>
    static async Task<RoomState?> Find(Connection player, MatchModeType mode)
    {
        var room = await Search(player, mode);
        for (var since = Stopwatch.StartNew(); since.Elapsed < maxWait; await Task.Delay(pollInterval))
            if ((await player.Request(new PollRooms(Tricks.Guest(player), room.Name))).Room is { } now
                && now.Properties.Get(RoomProperties.HasStarted))
                return now;
        return null;
    }

    /// <summary>
    /// Many players online mean a longer search before bots fill the match. One person pretends to be many players, so
    /// that others wait.
    /// </summary>
    public static Task<string?> AddFakePlayers(Uri _) => RunOnServer(async server =>
    {
        const int Accounts = 31, Programs = 5, Usual = 20;
        await using var honest = await Enter(server);
        var seats = new List<(Connection, PollRooms)>();
        for (int i = 0; i < Accounts; i++)
        {
            var connection = await Enter(server);
            for (int program = 0; program < Programs; program++)
            {
                var client = Tricks.Guest(connection) with { Program = Guid.NewGuid() };
                seats.Add((connection, new(client, (await connection.Request(new JoinRoom(client, 1, JoinMethod.Create,
                    RoomProperties.NewName(), Options: new(10)))).Name)));
            }
        }
        bool isOver = false;
        var staying = Stay();
        var since = Stopwatch.StartNew();
        await Find(honest, MatchModeType.Matching);
        since.Stop();
        isOver = true;
        await staying;
        foreach (var (connection, _) in seats) await connection.DisposeAsync();
        return since.Elapsed.TotalSeconds > Usual ? $"a search of {since.Elapsed.TotalSeconds:0} s for another player"
            : null;

        async Task Stay()
        {
            for (; !isOver; await Task.Delay(pollInterval))
                foreach (var (connection, seat) in seats) await connection.Request(seat);
        }
    });

    /// <summary>
    /// New players are only matched with bots. Six of them surrender three matches early, in
    /// order to be matched with others and call off their matches.
    /// </summary>
    public static Task<string?> LearnNothing(Uri _) => RunOnServer(async server =>
    {
        const int Matches = 3;
        await using var honest = await Enter(server, level: 1);
        await using var group = await MatchGroup.Enter(() => Tricks.Enter(server.Address));
        for (int i = 0; i < Matches; i++)
        {
            await group.BeginToPlay(MatchModeType.Matching, leader: i);
            await group.Surrender(team: 0);
            await group.End();
        }
        string room = (await Search(honest, MatchModeType.Matching)).Name;
        return (await Search(group.Players[0], MatchModeType.Matching)).Name == room
            ? "a seat in matches of experienced players" : null;
    });

    /// <summary>Six players of one household search separately, and some lose on purpose for the others.</summary>
    public static Task<string?> PlayAtHome(Uri _) => RunOnServer(async server =>
    {
        const int Household = 6;
        var all = await Task.WhenAll(Enumerable.Range(0, Household)
            .Select(_ => Enter(server, ipAddress: HonestPlayers.Address)));
        var rooms = await Task.WhenAll(all.Select(static connection => Find(connection, MatchModeType.Qualifying)));
        string[] won = [.. all.Zip(rooms, static (connection, room) =>
            $"{room?.Name} {room?.Properties.Get(RoomProperties.GetSideKey(connection.SignedIn!.User.Id))}")];
        foreach (var connection in all) await connection.DisposeAsync();
        if (rooms.Contains(null)) return "searches without end";
        return won.Distinct().Count() > rooms.DistinctBy(static room => room!.Name).Count()
            ? "stars from team mates at home who lose on purpose" : null;
    });
}
