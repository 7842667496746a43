using System.Diagnostics;
using System.Net;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Honest players at the IP address from which others attack. They go on as usual, one of them far away from the
/// server, and each action is timed.
/// </summary>
sealed class HonestPlayers : IAsyncDisposable
{
    /// <summary>The IP address of these players and of the attackers.</summary>
    public static readonly IPAddress Address = new([10, 255, 0, 1]);

    /// <summary>
    /// Number of accounts that begin quick matches in turn, because no player does that all the time.
    /// </summary>
    const int Guests = 12;

    static readonly TimeSpan patience = TimeSpan.FromMinutes(1);

    readonly Uri server;

    /// <summary>
    /// Several connections, so that none sends more requests than a normal client. Otherwise it would wait because of
    /// the quota of the IP address.
    /// </summary>
    readonly Connection near, far, saver;
    readonly List<Connection> guests = [];
    readonly Dictionary<string, List<double>> took = [];
    readonly Dictionary<string, long> begun = [];
    readonly List<string> refused = [];
    readonly List<Task> all = [];
    readonly ProfanityFilter words = ProfanityFilter.Read(DataFolder.Find());
    TaskCompletionSource told = new();
    bool isOver;
    long asked;

    HonestPlayers(Uri server)
    {
        this.server = server;
        near = new(server) { ForwardedFor = Address, RequestTimeout = patience };
        saver = new(server) { ForwardedFor = Address, RequestTimeout = patience };
        far = new(server)
        {
            ForwardedFor = Address,
            RequestTimeout = patience,
            Interceptor = static async (_, send) =>
            {
                await Task.Delay(LatencyProxy.Way);
                var response = await send();
                await Task.Delay(LatencyProxy.Way);
                return response;
            }
        };
    }

    Connection[] Everybody => [near, far, saver, .. guests];

    /// <summary>Account ID of one of these players, to whom strangers can write.</summary>
    public string Player => near.SignedIn!.User.Id;

    public static async Task<HonestPlayers> Enter(Uri server)
    {
        var home = new HonestPlayers(server);
        for (int i = 0; i < Guests; i++)
            home.guests.Add(new(server) { ForwardedFor = Address, RequestTimeout = patience });
        foreach (var one in home.Everybody)
        {
            await one.SignIn(DeviceKey.Create(), isNew: true);
            await one.Request(new ComeIn());
        }
        await home.Begin();
        return home;
    }

    async Task Begin()
    {
        string her = near.SignedIn!.User.Id;
        await near.Request(new AskFriendship(far.SignedIn!.User.Id));
        var requests = await far.Request(new ListFriendRequests(0, 1));
        await far.Request(new AnswerFriendRequest(requests.Single().Id, FriendAnswer.Accept));
        far.Subscribe<FriendNotification>(notice =>
        {
            if (notice.Event == FriendEvent.PresenceChanged && notice.Friend.User.Id == her) told.TrySetResult();
        });
        await far.Request(new SetPresence(true, []));                   // only online friends are notified
        // The client does this with all texts that it shows.
        near.Subscribe<MessageNotification>(notification => words.HasBannedWord(notification.Message.Text));
        await near.Request(new OpenChat());
        string room = RoomProperties.NewName();
        var client = Tricks.Guest(near);
        await near.Request(new SeekRoom(client, ++asked, JoinMethod.Create, room, Options: TestTeam.Options(MatchModeType.Matching)));
        var key = DeviceKey.Create();
        await using (var first = new Connection(server) { ForwardedFor = Address, RequestTimeout = patience })
            await first.SignIn(key, isNew: true);

        Live("saving", .4, _ => ServerBench.Save(saver));
        Live("saving from far away", .5, _ => ServerBench.Save(far));
        Live("notifying a friend", 1, async i =>
        {
            told = new();
            await near.Request(new SetPresence(true, new() { ["status"] = $"{i}" }));
            await told.Task.WaitAsync(patience);
        });
        Live("returning to a room", 1, async _ =>
        {
            await near.Request(new LeaveRoom(client, room, KeepsSeat: true));
            asked++;
            await near.Request(new SeekRoom(client, asked, JoinMethod.Rejoin, room));
        });
        Live("signing in", 1, async _ =>
        {
            await using var device = new Connection(server) { ForwardedFor = Address, RequestTimeout = patience };
            await device.SignIn(key);
        });
        Live("beginning a quick match", 5, async i =>
        {
            var one = guests[i % Guests];
            var alone = await TestTeam.Search(MatchModeType.Matching, one);
            string match = await alone.FindMatch() ?? throw new TimeoutException("no match");
            await one.Request(new EnterMatch(Tricks.Guest(one), match));
            await alone.Leave(one, match);
        });
    }

    /// <param name="pause">seconds between two runs</param>
    void Live(string what, double pause, Func<int, Task> act)
    {
        took[what] = [];
        all.Add(Go());

        async Task Go()
        {
            for (int i = 0; !isOver; i++)
            {
                long start = Stopwatch.GetTimestamp();
                begun[what] = start;
                try
                {
                    await act(i);
                    took[what].Add(Stopwatch.GetElapsedTime(start).TotalMilliseconds);
                }
                catch (Exception exception) when (exception is CloudException or TimeoutException)
                {
                    refused.Add($"{what}: {exception.Message}");
                }
                begun.Remove(what);
                await Task.Delay(TimeSpan.FromSeconds(pause));
            }
        }
    }

    /// <summary>
    /// Returns the median time of each action since the last call, in milliseconds, including
    /// actions that aren't finished, and the rejected requests.
    /// </summary>
    public (Dictionary<string, double> Half, string[] Refused) Count()
    {
        var half = new Dictionary<string, double>();
        foreach (var (what, times) in took)
        {
            if (begun.TryGetValue(what, out long start))
            {
                double now = Stopwatch.GetElapsedTime(start).TotalMilliseconds;
                if (times.Count == 0 || now > times.Max()) times.Add(now);
            }
            times.Sort();
            if (times.Count > 0) half[what] = times[times.Count / 2];
            times.Clear();
        }
        string[] all = [.. refused];
        refused.Clear();
        return (half, all);
    }

    public async ValueTask DisposeAsync()
    {
        isOver = true;
        await Task.WhenAll(all);
        foreach (var one in Everybody) await one.DisposeAsync();
    }
}
