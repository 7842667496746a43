using System.Diagnostics;
using System.Net;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Honest players at the IP address from which others attack. They go on as usual, one of them far away from the server, and each action is timed.
/// </summary>
sealed class Family : IAsyncDisposable
{
    /// <summary>The IP address of these players and of the attackers.</summary>
    public static readonly IPAddress Address = new([10, 255, 0, 1]);

    /// <summary>Number of accounts that begin quick matches in turn, because no player does that all the time.</summary>
    const int Guests = 12;

    static readonly TimeSpan patience = TimeSpan.FromMinutes(1);

    readonly Uri server;

    /// <summary>
    /// Several connections, so that none sends more requests than a normal client. Otherwise it would wait because of the quota of the IP address.
    /// </summary>
    readonly Connection near, far, saver;
    readonly List<Connection> guests = [];
    readonly Dictionary<string, List<double>> took = [];
    readonly Dictionary<string, long> begun = [];
    readonly List<string> refused = [];
    readonly List<Task> all = [];
    readonly BadWords words = BadWords.Read(DataFolder.Find());
    TaskCompletionSource told = new();
    bool isOver;
    long asked;

    Family(Uri server)
    {
        this.server = server;
        near = new(server) { From = Address, Patience = patience };
        saver = new(server) { From = Address, Patience = patience };
        far = new(server)
        {
            From = Address, Patience = patience, Road = static async (_, send) =>
            {
                await Task.Delay(LongRoad.Way);
                var answer = await send();
                await Task.Delay(LongRoad.Way);
                return answer;
            }
        };
    }

    Connection[] Everybody => [near, far, saver, .. guests];

    /// <summary>Account ID of one of these players, to whom strangers can write.</summary>
    public string Player => near.SignedIn!.User.Id;

    public static async Task<Family> Enter(Uri server)
    {
        var home = new Family(server);
        for (int i = 0; i < Guests; i++) home.guests.Add(new(server) { From = Address, Patience = patience });
        foreach (var one in home.Everybody)
        {
            await one.SignIn(DeviceKey.Make(), isNew: true);
            await one.Ask(new ComeIn());
        }
        await home.Begin();
        return home;
    }

    async Task Begin()
    {
        string her = near.SignedIn!.User.Id;
        await near.Ask(new AskFriendship(far.SignedIn!.User.Id));
        await far.Ask(new AnswerFriendRequest((await far.Ask(new ListFriendRequests(0, 1))).Single().Id, FriendAnswer.Accept));
        far.Hear<FriendNotice>(notice =>
        {
            if (notice.Event == FriendEvent.Presence && notice.Who.User.Id == her) told.TrySetResult();
        });
        await far.Ask(new SetPresence(true, []));                   // only online friends are notified
        // The client does this with all texts that it shows.
        near.Hear<MessageNotice>(notice => words.AreIn(notice.Message.Text));
        await near.Ask(new OpenChat());
        string room = InRoom.NewName();
        var guest = Tricks.Guest(near);
        await near.Ask(new SeekRoom(guest, ++asked, Seeking.Create, room, Options: OfFriends));
        var key = DeviceKey.Make();
        await using (var first = new Connection(server) { From = Address, Patience = patience }) await first.SignIn(key, isNew: true);

        Live("saving", .4, _ => Save(saver));
        Live("saving from far away", .5, _ => Save(far));
        Live("notifying a friend", 1, async i =>
        {
            told = new();
            await near.Ask(new SetPresence(true, new() { ["status"] = $"{i}" }));
            await told.Task.WaitAsync(patience);
        });
        Live("returning to a room", 1, async _ =>
        {
            await near.Ask(new LeaveRoom(guest, room, ComesBack: true));
            await near.Ask(new SeekRoom(guest, ++asked, Seeking.Rejoin, room));
        });
        Live("signing in", 1, async _ =>
        {
            await using var device = new Connection(server) { From = Address, Patience = patience };
            await device.SignIn(key);
        });
        Live("beginning a quick match", 5, async i =>
        {
            var one = guests[i % Guests];
            var own = Tricks.Guest(one);
            await one.Ask(new SeekRoom(own, ++asked, Seeking.Create, InRoom.NewName(), Options: OfFriends));
            var found = await one.Ask(new SeekRoom(own, ++asked, Seeking.Match, Match: new((int)MatchModeType.Matching)));
            await one.Ask(new EnterMatch(own, found.Name));
            await one.Ask(new LeaveRoom(own, found.Name, ComesBack: false));
        });
    }

    static RoomOptions OfFriends => new(3)
    {
        IsVisible = false, PlayerTtl = 60_000, EmptyRoomTtl = 60_000,
        Properties = new() { { InRoom.Kind, InRoom.OfFriends }, { InRoom.Mode, MatchModeType.Matching } }
    };

    static Task Save(Connection who) => who.Ask(new SaveRows(new Change(Custom.Class) { First = [], Set = new Fields { ["coin"] = 1 } }));

    /// <param name="pause">seconds between two runs</param>
    void Live(string what, double pause, Func<int, Task> act)
    {
        took[what] = [];
        all.Add(Go());

        async Task Go()
        {
            for (int i = 0; !isOver; i++)
            {
                long start = begun[what] = Stopwatch.GetTimestamp();
                try
                {
                    await act(i);
                    took[what].Add(Stopwatch.GetElapsedTime(start).TotalMilliseconds);
                }
                catch (Exception fault) when (fault is CloudException or TimeoutException) { refused.Add($"{what}: {fault.Message}"); }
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
            if (begun.TryGetValue(what, out long start) && Stopwatch.GetElapsedTime(start).TotalMilliseconds is var now
                && (times.Count == 0 || now > times.Max()))
                times.Add(now);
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
