using System.Collections.Concurrent;
using System.Diagnostics;
using System.Runtime.CompilerServices;
using Velmora.Running;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// A client without a window, with its own server. Time passes while the test waits for a condition.
/// <code>
/// public void Gift_can_be_claimed_once()
/// => TestDevice.Play(async device =>    // signs in a new player; TestDevice.Run signs in nobody
/// {
///     device.Show(new MainMenu());
///     device.Tap("mail");
///     await device.Until(() => device.IsShown("claimBtn"));
/// });
/// </code>
/// </summary>
sealed class TestDevice : IAsyncDisposable
{
    /// <summary>Seconds per rendered frame.</summary>
    const float FrameTime = .05f;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    TestScene? screen;

    public required TestServer Server { get; init; }
    public required ServerClock ServerTime { get; init; }
    public SignIn SignIn => field ??= new(Secrets) { SignOutTimeout = Timeout.InfiniteTimeSpan };
    public Secrets Secrets => field ??= new(SecretsFile);
    string SecretsFile { get => field ??= Path.Combine(folder.FullName, "secrets.json"); set; }

    /// <summary>
    /// The device's screen. A test can assign a new screen to simulate another device with the same account. That
    /// device has its own settings.
    /// </summary>
    public TestScene Screen
    {
        get => screen ??= new();
        set
        {
            screen?.Dispose();
            screen = value;
        }
    }

    /// <summary>The number of requests that the client has sent. Repetitions of a request don't count.</summary>
    public int RequestCount => requests.Count;

    /// <summary>The names of the requests that the client has sent.</summary>
    public IEnumerable<string> RequestNames => requests.Values;

    readonly ConcurrentDictionary<Guid, string> requests = [];
    int sentCount;

    /// <summary>Whether requests get no response.</summary>
    public bool IsOffline;

    readonly Lock heartbeatLock = new();
    TimeSpan maxSilence;
    long lastHeartbeat = Stopwatch.GetTimestamp();

    /// <summary>The longest time without a message from the server. Messages may be late on a busy machine.</summary>
    public TimeSpan MaxSilence
    {
        get
        {
            lock (heartbeatLock)
            {
                var silence = Stopwatch.GetElapsedTime(lastHeartbeat);       // real time: the delay of messages
                return silence > maxSilence ? silence : maxSilence;
            }
        }
        set => maxSilence = value;
    }

    /// <summary>Records a heartbeat. Returns false if the device is offline and mustn't get it.</summary>
    bool ReceiveHeartbeat()
    {
        lock (heartbeatLock)
        {
            if (IsOffline) return false;
            maxSilence = MaxSilence;
            lastHeartbeat = Stopwatch.GetTimestamp();
            return true;
        }
    }

    /// <summary>The current disruption of requests; null means that there is none.</summary>
    public Disruption? Disruption
    {
        get;
        set
        {
            field?.AssertRequestsAffected();
            field = value;
            value?.Device = this;
        }
    }

    /// <summary>Called for each request when its response has arrived.</summary>
    public Action<Envelope> ResponseArrived = static _ => { };

    /// <summary>If set, the connection between the client and the relay of its match goes through this proxy.</summary>
    public MatchProxy? RelayProxy;

    readonly Lock crashLock = new();

    /// <summary>Simulates a crash of the client when it sends the first matching request.</summary>
    /// <param name="isSent">whether the server gets the request before the crash</param>
    public void CrashAt(string pattern, bool isSent = true) => Disruption =
        isSent ? new(pattern, 1) { BeforeResponse = _ => Crash() } : new(pattern, 1) { BeforeRequest = _ => Crash() };

    /// <summary>
    /// Simulates a crash of the client during a disrupted request. The next run of the client isn't affected.
    /// </summary>
    public Task Crash()
    {
        lock (crashLock) IsOffline |= Disruption != null;
        throw new CloudException(CloudError.NoResponse, "the client has exited");
    }

    /// <summary>Ends the simulated crash, so that the next run of the client has a connection.</summary>
    public void RestoreConnection()
    {
        lock (crashLock) (Disruption, IsOffline) = (null, false);
    }

    /// <summary>
    /// Runs a test on a device with its own server. Nobody is signed in at the start. On a bad network, some requests
    /// and responses are lost, and others arrive twice.
    /// </summary>
    public static void Run(Func<TestDevice, Task> play, bool isNetworkBad = false) => MainLoop.Run(async () =>
    {
        var serverTime = new ServerClock();
        await using var server = await TestServer.Start(serverTime, rateLimitFactor: 1000);
        await using var device = Start(server, serverTime, isNetworkBad);
        var errors = new ConcurrentQueue<string>();
        Engine.Log.LineLogged += (kind, text) =>
        {
            if (kind == Engine.LogKind.Error) errors.Enqueue(text);
        };
        try
        {
            await device.RunToEnd(play);
            Assert.DoesNotContain(errors,
                static line => line.StartsWith(LocalizationUtil.Untranslated, StringComparison.Ordinal));
        }
        catch (Exception exception) when (!errors.IsEmpty)
        {
            string logged = string.Join('\n', errors.TakeLast(5));
            throw new Xunit.Sdk.XunitException($"{exception.Message}\nErrors logged before that:\n{logged}", exception);
        }
    });

    /// <summary>Runs the test, and waits until its last disruption has affected a request.</summary>
    async Task RunToEnd(Func<TestDevice, Task> play)
    {
        await play(this);
        if (Disruption is { } disruption) await disruption.WaitForRequest();
    }

    /// <summary>Runs another client at the same time, with another player on the same server.</summary>
    /// <param name="isSamePlayer">whether it is the same player, on another device</param>
    public async Task RunOtherClient(Func<TestDevice, Task> play, bool isSamePlayer = false)
    {
        GameInstance.StartNew();
        await using var device = Start(Server, ServerTime);
        if (isSamePlayer) device.SecretsFile = SecretsFile;
        Assert.True(await device.Enter());
        await device.RunToEnd(play);
    }

    /// <summary>Kills the client and starts it again.</summary>
    /// <param name="disruption">see <see cref="Disruption"/></param>
    /// <param name="clock">the device's clock after the restart</param>
    /// <param name="isOffline">see <see cref="IsOffline"/></param>
    public async Task Restart(Func<TestDevice, Task> play, Disruption? disruption = null, TimeProvider? clock = null,
        bool isOffline = false)
    {
        await Cloud.Connection.DisposeAsync();
        GameInstance.StartNew();
        if (clock != null) DateTimeUtil.Clock = clock;
        await using var nextDevice = Start(Server, ServerTime);
        nextDevice.SecretsFile = SecretsFile;
        nextDevice.Screen = new(Screen.PreferencesFile);
        nextDevice.Disruption = disruption;
        nextDevice.IsOffline = isOffline;
        Assert.Equal(!isOffline, await nextDevice.Enter());
        await nextDevice.RunToEnd(play);
    }

    /// <summary>Like <see cref="Run"/>, but a new player is signed in at the start.</summary>
    public static void Play(Func<TestDevice, Task> play, bool isNetworkBad = false) => Run(async device =>
    {
        Assert.True(await device.Enter());
        await play(device);
    }, isNetworkBad);

    /// <summary>
    /// Signs in with the account of this device, as the client does when it starts. Marks the news as read. Returns
    /// false if the player's rows couldn't be loaded.
    /// </summary>
    public Task<bool> Enter()
    {
        Screen.App.Preferences.SetInt(NoticeView.Key, 1);
        LoginManager.Instance = new(SignIn, Screen.App.Preferences);
        return LoginManager.Instance.Start();
    }

    /// <summary>Changes a row of the player on the server, and updates the client.</summary>
    public async Task GivePlayer(string className, Fields fields)
    {
        await Server.ChangeRow(UserManager.Instance.ObjectId, className, fields);
        Assert.True(await TapDataStorage.Instance.LoadAll());
    }

    /// <summary>Changes a row of the player on the server, and updates the client.</summary>
    public async Task GivePlayer<T>(Action<T> change) where T : class, IRow, new()
    {
        await Server.ChangeRow(UserManager.Instance.ObjectId, change);
        Assert.True(await TapDataStorage.Instance.LoadAll());
    }

    /// <summary>Signs in another player, and makes them a friend.</summary>
    public async Task<(Connection Connection, User User)> AddFriend()
    {
        var (connection, user) = await Server.Enter();
        await connection.Request(new AskFriendship(Id: UserManager.Instance.ObjectId));
        var request = (await TapFriendsAPI.Instance.QueryFriendRequestList())!.Single(r => r.From.Id == user.Id);
        TapFriendsAPI.Instance.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        await TapFriendsAPI.Instance.InitFriendInfos();
        return (connection, user);
    }

    public void Show(Scene scene)
    {
        Screen.App.Scenes.Load(scene);
        Screen.Run(.1f, .05f);
    }

    public void Tap(string id) => Screen.App.Stage.Tap(id);

    /// <summary>Taps the widget with this ID as soon as it is shown.</summary>
    /// <param name="times">how often; the taps don't wait for a response</param>
    public async Task Press(string id, int times = 1)
    {
        Node? button = null;
        await Until(() =>
        {
            button = Screen.App.Scenes.All[^1].Root.FindAll<Node>(id).FindLast(static node => node.IsShown);
            return button != null;
        }, $"{id} is shown");
        for (; times > 0; times--) Screen.App.Stage.Tap(button!);
    }

    public void Press(Key key)
    {
        Screen.App.Keys.PressKey(key);
        Screen.Run(.1f, .05f);
        Screen.App.Keys.ReleaseKey(key);
        Screen.Run(.1f, .05f);
    }

    /// <summary>Replaces the text of a field, letter by letter.</summary>
    public void Type(string id, string text)
    {
        Tap(id);
        var field = (TextField)Screen.App.Stage.Focus!;
        field.Set("");
        foreach (var letter in text.EnumerateRunes()) field.OnTextTyped(letter.ToString());
    }

    public bool IsShown(string id) => Screen.App.Scenes.All[^1].Root.FindOrNull(id) is { IsShown: true };

    /// <summary>Returns whether this text has been shown, if only for a moment.</summary>
    public bool HasShown(string term) =>
        Screen.ShownMessages.Any(text => text.Contains(LocalizationUtil.FindTranslation(term) ?? term));

    /// <summary>
    /// The server's clock. It shows the time of the device's clock, and runs only while the client runs. So on a slow
    /// machine, no player seems to be disconnected, and no search ends too early.
    /// </summary>
    public sealed class ServerClock : TimeProvider
    {
        // The server's own threads belong to no game instance.
        readonly ExecutionContext gameContext = ExecutionContext.Capture()!;

        public MatchClock MatchTime { get; } = new(speed: 1 / FrameTime);

        public override long GetTimestamp() => MatchTime.GetTimestamp();

        readonly long startTime = Stopwatch.GetTimestamp();

        public override DateTimeOffset GetUtcNow()
        {
            TimeProvider? clock = null;
            ExecutionContext.Run(gameContext, _ => clock = DateTimeUtil.Clock, null);
            var offset = Stopwatch.GetElapsedTime(startTime) - GetElapsedTime(0);   // real time: since the start
            return clock!.GetUtcNow() - (clock is DateTimeTests.FixedClock ? TimeSpan.Zero : offset);
        }
    }

    static TestDevice Start(TestServer server, ServerClock serverTime, bool isNetworkBad = false)
    {
        var device = new TestDevice { Server = server, ServerTime = serverTime };
        serverTime.MatchTime.AddPlayer();
        Cloud.Connection = new Connection(device.Server.Address)
        {
            RequestTimeout = TimeSpan.FromMinutes(5),                   // longer than a busy machine needs
            ReceivesHeartbeats = device.ReceiveHeartbeat,
            Interceptor = async (envelope, send) =>
            {
                var response = await device.Intercept(envelope, send, isNetworkBad);
                device.ResponseArrived(envelope);
                return envelope.Name == nameof(EnterMatch) && device.RelayProxy is { } proxy
                    ? proxy.Redirect(response) : response;
            }
        };
        return device;
    }

    async Task<Response> Intercept(Envelope envelope, Func<Task<Response>> send, bool isNetworkBad)
    {
        int requestNumber = Interlocked.Increment(ref sentCount);
        requests[envelope.Number] = envelope.Name;
        return await (Disruption?.Apply(envelope, Send) ?? Send());

        Task<Response> Send()
        {
            // On a busy machine, a match may lose its connection. If it uses the proxy, it can reconnect even while the
            // device is offline.
            bool isMatch = RelayProxy != null && envelope.Name == nameof(EnterMatch);
            if (IsOffline && !isMatch) throw new CloudException(CloudError.NoResponse, "the connection is cut");
            return isNetworkBad ? UnreliableNetwork.Send(requestNumber, oneIn: 3, send) : send();
        }
    }

    /// <summary>Runs the client until a condition is true. Fails the test if that takes too long.</summary>
    public Task Until(Func<bool> condition, [CallerArgumentExpression(nameof(condition))] string description = "") =>
        Until(() => Task.FromResult(condition()), description);

    /// <summary>Runs the client until a condition is true. The condition may send requests to the server.</summary>
    public Task Until(Func<Task<bool>> condition,
        [CallerArgumentExpression(nameof(condition))] string description = "")
    {
        return Wait.Until(Check, () => TestScene.Describe(Screen.App), description);

        Task<bool> Check()
        {
            screen?.Run(FrameTime, FrameTime);
            ServerTime.MatchTime.KeepRunning();
            return condition();
        }
    }

    public async ValueTask DisposeAsync()
    {
        ServerTime.MatchTime.RemovePlayer();
        screen?.Dispose();
        await Cloud.Connection.DisposeAsync();
        folder.Delete(true);
    }
}
