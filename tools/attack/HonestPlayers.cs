using System.Diagnostics;
using System.Net;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Honest players at the IP address from which others attack. They play as usual, one of them far away from the
/// server, and each of their actions is timed.
/// </summary>
sealed class HonestPlayers : IAsyncDisposable
{
    /// <summary>The IP address of these players and of the attackers.</summary>
    public static readonly IPAddress Address = new([10, 255, 0, 1]);

    /// <summary>
    /// Number of accounts that take turns to begin quick matches, because no player does that all the time.
    /// </summary>
    const int Guests = 12;

    static readonly TimeSpan timeout = TimeSpan.FromMinutes(1);

    readonly Uri server;

    /// <summary>
    /// Several connections, so that none sends more requests than a normal client. The quota of the IP address would
    /// delay a busier connection.
    /// </summary>
    readonly Connection nearPlayer, distantPlayer, savingPlayer;
    readonly List<Connection> guests = [];
    readonly Dictionary<string, List<double>> durations = [];
    readonly Dictionary<string, long> startTimes = [];
    readonly List<string> rejectedActions = [];
    readonly List<Task> loops = [];
    readonly ProfanityFilter profanityFilter = ProfanityFilter.ReadList(DataFolder.Find());
    TaskCompletionSource statusReceived = new();
    bool isOver;
    long requestCount;

    HonestPlayers(Uri server)
    {
        this.server = server;
        nearPlayer = new(server) { ForwardedFor = Address, RequestTimeout = timeout };
        savingPlayer = new(server) { ForwardedFor = Address, RequestTimeout = timeout };
        distantPlayer = new(server)
        {
            ForwardedFor = Address,
            RequestTimeout = timeout,
            Interceptor = static async (_, send) =>
            {
                await Task.Delay(LatencyProxy.Delay);
                var response = await send();
                await Task.Delay(LatencyProxy.Delay);
                return response;
            }
        };
    }

    Connection[] AllConnections => [nearPlayer, distantPlayer, savingPlayer, .. guests];

    /// <summary>Account ID of one of these players, to whom strangers can write.</summary>
    public string AccountId => nearPlayer.SignedIn!.User.Id;

    public static async Task<HonestPlayers> Enter(Uri server)
    {
        var players = new HonestPlayers(server);
        for (int i = 0; i < Guests; i++)
            players.guests.Add(new(server) { ForwardedFor = Address, RequestTimeout = timeout });
        foreach (var connection in players.AllConnections)
        {
            await connection.SignIn(DeviceKey.Create(), isNew: true);
            await connection.Request(new LoadPlayer());
        }
        await players.Begin();
        return players;
    }

    async Task Begin()
    {
        string receiverId = nearPlayer.SignedIn!.User.Id;
        await nearPlayer.Request(new AskFriendship(distantPlayer.SignedIn!.User.Id));
        var requests = await distantPlayer.Request(new ListFriendRequests(0, 1));
        await distantPlayer.Request(new AnswerFriendRequest(requests.Single().Id, FriendAnswer.Accept));
        distantPlayer.Subscribe<FriendNotification>(notice =>
        {
            if (notice.Event == FriendEvent.PresenceChanged && notice.Friend.User.Id == receiverId)
                statusReceived.TrySetResult();
        });
        await distantPlayer.Request(new SetPresence(true, []));                   // only online friends are notified
        // The client also checks all texts that it shows.
        nearPlayer.Subscribe<MessageNotification>(notification =>
            profanityFilter.HasBannedWord(notification.Message.Text));
        await nearPlayer.Request(new OpenChat());
        string room = RoomProperties.CreatePrivateName();
        var client = Tricks.Guest(nearPlayer);
        await nearPlayer.Request(new JoinRoom(client, ++requestCount, JoinMethod.Create, room,
            Options: TestTeam.Options(MatchModeType.Matching)));
        var key = DeviceKey.Create();
        await using (var firstDevice = new Connection(server) { ForwardedFor = Address, RequestTimeout = timeout })
            await firstDevice.SignIn(key, isNew: true);

        Repeat("saving", .4, _ => ServerBench.Save(savingPlayer));
        Repeat("saving from far away", .5, _ => ServerBench.Save(distantPlayer));
        Repeat("notifying a friend", 1, async i =>
        {
            statusReceived = new();
            await nearPlayer.Request(new SetPresence(true, new() { ["status"] = $"{i}" }));
            await statusReceived.Task.WaitAsync(timeout);
        });
        Repeat("returning to a room", 1, async _ =>
        {
            await nearPlayer.Request(new LeaveRoom(client, room, KeepsSeat: true));
            requestCount++;
            await nearPlayer.Request(new JoinRoom(client, requestCount, JoinMethod.Rejoin, room));
        });
        Repeat("signing in", 1, async _ =>
        {
            await using var device = new Connection(server) { ForwardedFor = Address, RequestTimeout = timeout };
            await device.SignIn(key);
        });
        Repeat("beginning a quick match", 5, async i =>
        {
            var connection = guests[i % Guests];
            var team = await TestTeam.Search(MatchModeType.Matching, connection);
            string match = await team.FindMatch() ?? throw new TimeoutException("no match");
            await connection.Request(new EnterMatch(Tricks.Guest(connection), match));
            await team.Leave(connection, match);
        });
    }

    /// <summary>The names of everything that these players do.</summary>
    public IReadOnlyCollection<string> Actions => durations.Keys;

    /// <param name="pause">seconds between two runs</param>
    void Repeat(string name, double pause, Func<int, Task> action)
    {
        durations[name] = [];
        loops.Add(RepeatAction());

        async Task RepeatAction()
        {
            for (int i = 0; !isOver; i++)
            {
                long start = Stopwatch.GetTimestamp();
                startTimes[name] = start;
                try
                {
                    await action(i);
                    durations[name].Add(Stopwatch.GetElapsedTime(start).TotalMilliseconds);
                }
                catch (Exception exception) when (exception is CloudException or TimeoutException)
                {
                    rejectedActions.Add($"{name}: {exception.Message}");
                }
                startTimes.Remove(name);
                await Task.Delay(TimeSpan.FromSeconds(pause));
            }
        }
    }

    /// <summary>
    /// Returns the median time of each action since the last call, in milliseconds, including
    /// actions that aren't finished, and the rejected requests.
    /// </summary>
    public (Dictionary<string, double> MedianDelays, string[] Rejections) TakeMeasurement()
    {
        var medians = new Dictionary<string, double>();
        foreach (var (name, times) in durations)
        {
            if (startTimes.TryGetValue(name, out long start))
            {
                double elapsed = Stopwatch.GetElapsedTime(start).TotalMilliseconds;
                if (times.Count == 0 || elapsed > times.Max()) times.Add(elapsed);
            }
            times.Sort();
            if (times.Count > 0) medians[name] = times[times.Count / 2];
            times.Clear();
        }
        string[] rejections = [.. rejectedActions];
        rejectedActions.Clear();
        return (medians, rejections);
    }

    public async ValueTask DisposeAsync()
    {
        isOver = true;
        await Task.WhenAll(loops);
        foreach (var connection in AllConnections) await connection.DisposeAsync();
    }
}
