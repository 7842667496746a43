using System.Diagnostics;
using System.Net;
using Velmora.Client.Core;
using Velmora.Server;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>What somebody makes of the search for others. Each has a server of its own, which gives players what takes days to earn.</summary>
static class SearchTricks
{
    static readonly TimeSpan glance = TimeSpan.FromSeconds(1), longest = TimeSpan.FromSeconds(60);

    static async Task<string?> On(Func<VelmoraServer, Task<string?>> trick)
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        try
        {
            await using var server = await VelmoraServer.Start(
                new() { Database = Path.Combine(folder, "search.db"), HasStandIns = true, Content = static () => GameData.Reading });
            return await trick(server);
        }
        finally { Directory.Delete(folder, true); }
    }

    /// <summary>Somebody with some matches behind him.</summary>
    static async Task<Connection> Enter(VelmoraServer server, int level = MatchLevel.Highest, IPAddress? from = null)
    {
        const int Played = 10;
        var player = new Connection(server.Address) { From = from, Patience = TimeSpan.FromMinutes(1) };
        using var key = DeviceKey.Make();
        await player.SignIn(key, isNew: true);
        await player.Ask(new ComeIn());
        await server.Give(player.SignedIn!.User.Id, (Battles own) => (own.totalField, own.matchData.totalField, own.matchData.level) = (Played, Played, level));
        return player;
    }

    static Task<RoomState> Search(Connection player, MatchModeType mode) =>
        player.Ask(new SeekRoom(Tricks.Guest(player), Meeting.Next(), Seeking.Match, Match: new((int)mode)));

    /// <summary>They wait for their match.</summary>
    /// <returns>its room; null: it doesn't come</returns>
    static async Task<RoomState?> Find(Connection player, MatchModeType mode)
    {
        var room = await Search(player, mode);
        for (var since = Stopwatch.StartNew(); since.Elapsed < longest; await Task.Delay(glance))
            if ((await player.Ask(new HearRooms(Tricks.Guest(player), room.Name))).Room is { } now && now.Properties.Get(InRoom.HasBegun)) return now;
        return null;
    }

    /// <summary>With many about nobody is found with bots, so he says that he is many.</summary>
    public static Task<string?> BeMany(Uri _) => On(async server =>
    {
        const int Accounts = 31, Programs = 5, Usual = 20;
        await using var honest = await Enter(server);
        var seats = new List<(Connection, HearRooms)>();
        for (int i = 0; i < Accounts; i++)
        {
            var one = await Enter(server);
            for (int program = 0; program < Programs; program++)
            {
                var guest = Tricks.Guest(one) with { Program = Guid.NewGuid() };
                seats.Add((one, new(guest, (await one.Ask(new SeekRoom(guest, 1, Seeking.Create, InRoom.NewName(), Options: new(10)))).Name)));
            }
        }
        bool isOver = false;
        var staying = Stay();
        var since = Stopwatch.StartNew();
        await Find(honest, MatchModeType.Matching);
        since.Stop();
        isOver = true;
        await staying;
        foreach (var (one, _) in seats) await one.DisposeAsync();
        return since.Elapsed.TotalSeconds > Usual ? $"{since.Elapsed.TotalSeconds:0} s of waiting for somebody else" : null;

        async Task Stay()
        {
            for (; !isOver; await Task.Delay(glance))
                foreach (var (one, seat) in seats) await one.Ask(seat);
        }
    });

    /// <summary>Newcomers meet nobody. They have hardly begun three matches when one side gives up, and then they can call off those of others.</summary>
    public static Task<string?> LearnNothing(Uri _) => On(async server =>
    {
        const int Matches = 3;
        await using var honest = await Enter(server, level: 1);
        await using var crew = await Crew.Enter(() => Tricks.Enter(server.Address));
        for (int i = 0; i < Matches; i++)
        {
            await crew.BeginToPlay(MatchModeType.Matching, leader: i);
            await crew.GiveUp(team: 0);
            await crew.End();
        }
        string room = (await Search(honest, MatchModeType.Matching)).Name;
        return (await Search(crew.Players[0], MatchModeType.Matching)).Name == room ? "a seat beside others, and a say whether they play" : null;
    });

    /// <summary>Each has come alone, and one loses for the other.</summary>
    public static Task<string?> PlayAtHome(Uri _) => On(async server =>
    {
        const int Household = 6;
        var all = await Task.WhenAll(Enumerable.Range(0, Household).Select(_ => Enter(server, from: Family.Address)));
        var rooms = await Task.WhenAll(all.Select(static one => Find(one, MatchModeType.Qualifying)));
        string[] won = [.. all.Zip(rooms, static (one, room) => $"{room?.Name} {room?.Properties.Get(InRoom.SideOf(one.SignedIn!.User.Id))}")];
        foreach (var one in all) await one.DisposeAsync();
        if (rooms.Contains(null)) return "matches that never begin";
        return won.Distinct().Count() > rooms.DistinctBy(static room => room!.Name).Count() ? "stars that somebody at home loses on purpose" : null;
    });
}
