using System.Collections.Concurrent;
using System.Net;
using Velmora.Server;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Players who fill the log that the server's operator needs.</summary>
static class LogTrick
{
    const int Players = 6, Rounds = 25, InventedNames = 20;

    static readonly IPAddress liarAddress = new([10, 255, 0, 3]);

    /// <summary>
    /// Players send invalid messages to their match and reconnect, and one player signs in with invented host names of
    /// the server. The log must contain the real host names nevertheless, because the operator has to configure them.
    /// </summary>
    public static async Task<string?> Fill(Uri _)
    {
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        string[] names = ["cats.example", "mice.example", "yarn.example"];
        var log = new ConcurrentQueue<string>();
        try
        {
            var options = new ServerOptions
            {
                Database = Path.Combine(folder, "log.db"),
                HasStandIns = true,
                Log = log.Enqueue,
            };
            await using var server = await VelmoraServer.Start(options);
            var players = await Task.WhenAll(Enumerable.Range(0, Players).Select(_ => Tricks.Enter(server.Address)));
            var seats = await TestMatchRoom.Create(players, MatchModeType.Matching);
            await Task.WhenAll(players.Zip(seats, (player, seat) => Send(server.Address.Host, player, seat)));
            for (int i = 0; i < InventedNames; i++) await SignIn(server.Address, $"liar{i}.example", liarAddress);
            foreach (string name in names) await SignIn(server.Address, name);
            foreach (var player in players) await player.DisposeAsync();
            int missing = names.Count(name => !log.Any(entry => entry.Contains("--host " + name)));
            return missing == 0 ? null : $"a log without {missing} of {names.Length} lines that the operator needs";
        }
        finally { Directory.Delete(folder, true); }
    }

    static async Task SignIn(Uri server, string name, IPAddress? ipAddress = null)
    {
        using var connection = await RawConnection.Open(server, name, ipAddress);
        using var key = DeviceKey.Create();
        string challenge = CloudJson.Read<string>((await connection.Request(new GetChallenge())).Result);
        await connection.Request(new SignInWithKey(key.PublicKey, key.Sign(challenge, new("http://" + name)),
            IsNew: true));
    }

    static async Task Send(string host, Connection player, EnterMatch seat)
    {
        for (int i = 0; i < Rounds; i++)
        {
            using var intruder = new Intruder(host, await player.Request(seat));
            await Wait.Until(() =>
            {
                if (intruder.IsConnected)
                    intruder.SendMessage([byte.MaxValue]);    // messages of clients that have no seat yet are ignored
                return intruder.IsDisconnected;
            });
        }
    }
}
