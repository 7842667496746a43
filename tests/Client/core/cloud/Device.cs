using System.Collections.Concurrent;
using System.Diagnostics;
using System.Runtime.CompilerServices;
using Velmora.Running;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// A client without a window, with a server of its own. Time passes while the test waits for something.
/// <code>
/// public void Gift_can_be_claimed_once() => Device.Play(async device =>        // signs in a new player; Device.Run signs in nobody
/// {
///     device.Show(new MainMenu());
///     device.Tap("mail");
///     await device.Until(() => device.IsShown("claimBtn"));
/// });
/// </code>
/// </summary>
sealed class Device : IAsyncDisposable
{
    /// <summary>Seconds.</summary>
    const float FrameTime = .05f;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    TestScene? screen;

    public required TestServer Server { get; init; }
    public required TimeThere Time { get; init; }
    public SignIn SignIn => field ??= new(Secrets) { Farewell = Wait.Patience };
    public Secrets Secrets => field ??= new(SecretsFile);
    string SecretsFile { get => field ??= Path.Combine(folder.FullName, "secrets.json"); set; }

    /// <summary>The device's screen. A new one has its own settings, and stands for another device with the same account.</summary>
    public TestScene Screen
    {
        get => screen ??= new();
        set
        {
            screen?.Dispose();
            screen = value;
        }
    }

    /// <summary>The number of requests that the client has sent, without repetitions.</summary>
    public int Asked => asked.Count;

    readonly ConcurrentDictionary<Guid, bool> asked = [];
    int sent;

    /// <summary>Whether requests get no response.</summary>
    public bool IsCutOff;

    readonly Lock hearing = new();
    TimeSpan longest;
    long heard = Stopwatch.GetTimestamp();

    /// <summary>The longest time without a message from the server. A busy machine may delay them.</summary>
    public TimeSpan LongestSilence
    {
        get
        {
            lock (hearing) return Stopwatch.GetElapsedTime(heard) is var now && now > longest ? now : longest;          // clock: see above
        }
        set => longest = value;
    }

    bool Hear()
    {
        lock (hearing)
            if (!IsCutOff) (longest, heard) = (LongestSilence, Stopwatch.GetTimestamp());
        return !IsCutOff;
    }

    /// <summary>The first request that contains this text gets no response.</summary>
    public string? Loses;

    /// <summary>Delays each request before it is sent.</summary>
    public Func<Envelope, Task> Delay = static _ => Task.CompletedTask;

    /// <summary>Delays each response. Unlike a request it may take any time, because the client doesn't give up changes that it has sent.</summary>
    public Func<Envelope, Task> Late = static _ => Task.CompletedTask;

    /// <summary>Called for each request that has got its response.</summary>
    public Action<Envelope> Answered = static _ => { };

    /// <summary>If set, the connection to the match's relay goes through it.</summary>
    public MatchLine? MatchLine;

    /// <summary>The first request that contains this text reaches the server, but the client exits before the response arrives.</summary>
    public string? EndsAt;

    /// <summary>Requests with this name never get a response.</summary>
    public string? IsDeafTo;

    /// <summary>
    /// Called with the name of each request. If it returns a value, the client exits there: before
    /// the request is sent, or right after if the value is true.
    /// </summary>
    public Func<string, bool?>? Ends;

    readonly Lock ending = new();

    /// <summary>Gives the next run of the client a connection, whatever the last one was still about to send.</summary>
    public void BeginAnew()
    {
        lock (ending) (Ends, IsCutOff) = (null, false);
    }

    public static void Run(Func<Device, Task> play, bool isBadRoad = false) => MainLoop.Run(async () =>
    {
        var time = new TimeThere();
        await using var server = await TestServer.Start(time, limitSpeed: 1000);
        await using var device = Start(server, time, isBadRoad);
        var errors = new ConcurrentQueue<string>();
        Engine.Log.Heard += (kind, text) =>
        {
            if (kind == Engine.LogKind.Error) errors.Enqueue(text);
        };
        try
        {
            await play(device);
            Assert.DoesNotContain(errors, static line => line.StartsWith(LocalizationUtil.Untranslated, StringComparison.Ordinal));
        }
        catch (Exception fault) when (!errors.IsEmpty)
        {
            throw new Xunit.Sdk.XunitException($"{fault.Message}\nErrors logged before that:\n{string.Join('\n', errors.TakeLast(5))}", fault);
        }
    });

    /// <summary>Runs another client at the same time, with another player on the same server.</summary>
    /// <param name="isSame">whether it is the same player, on another device</param>
    public async Task Beside(Func<Device, Task> play, bool isSame = false)
    {
        Game.Begin();
        await using var device = Start(Server, Time);
        if (isSame) device.SecretsFile = SecretsFile;
        Assert.True(await device.Enter());
        await play(device);
    }

    /// <summary>Kills the client and starts it again.</summary>
    /// <param name="isDeafTo">see <see cref="IsDeafTo"/></param>
    /// <param name="clock">the device's clock by then</param>
    /// <param name="isCutOff">see <see cref="IsCutOff"/></param>
    public async Task Again(Func<Device, Task> play, string? isDeafTo = null, TimeProvider? clock = null, bool isCutOff = false)
    {
        await Cloud.Connection.DisposeAsync();
        Game.Begin();
        if (clock != null) DateTimeUtil.Clock = clock;
        await using var next = Start(Server, Time);
        (next.SecretsFile, next.Screen, next.IsDeafTo) = (SecretsFile, new(Screen.Remembered), isDeafTo);
        next.IsCutOff = isCutOff;
        Assert.Equal(!isCutOff, await next.Enter());
        await play(next);
    }

    public static void Play(Func<Device, Task> play, bool isBadRoad = false) => Run(async device =>
    {
        Assert.True(await device.Enter());
        await play(device);
    }, isBadRoad);

    /// <summary>
    /// Signs in with the account of this device, as the client does at its start. The news has
    /// been read. Returns false if the records couldn't be loaded.
    /// </summary>
    public Task<bool> Enter()
    {
        Screen.App.Preferences.SetInt(NoticeView.Key, 1);
        return (LoginManager.Instance = new(SignIn, Screen.App.Preferences)).Start();
    }

    /// <summary>Gives the player something, and updates the client.</summary>
    public async Task Have(string className, Fields fields)
    {
        await Server.Give(UserManager.Instance.ObjectId, className, fields);
        Assert.True(await TapDataStorage.Instance.ComeIn());
    }

    public async Task Have<T>(Action<T> change) where T : class, IRow, new()
    {
        await Server.Give(UserManager.Instance.ObjectId, change);
        Assert.True(await TapDataStorage.Instance.ComeIn());
    }

    /// <summary>Signs in another player, and makes them a friend.</summary>
    public async Task<(Connection Road, User User)> Befriend()
    {
        var (road, user) = await Server.Enter();
        await road.Ask(new AskFriendship(Id: UserManager.Instance.ObjectId));
        var request = (await TapFriendsAPI.Instance.QueryFriendRequestList())!.Single(r => r.From.Id == user.Id);
        TapFriendsAPI.Instance.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        await TapFriendsAPI.Instance.InitFriendInfos();
        return (road, user);
    }

    public void Show(Scene scene)
    {
        Screen.App.Scenes.Load(scene);
        Screen.Run(.1f, .05f);
    }

    public void Tap(string id) => Screen.App.Stage.Tap(id);

    /// <summary>Taps the widget with this ID as soon as it is shown.</summary>
    /// <param name="times">how often, before there can be a response</param>
    public async Task Press(string id, int times = 1)
    {
        Node? button = null;
        await Until(() => (button = Screen.App.Scenes.All[^1].Root.FindAll<Node>(id).FindLast(static node => node.IsShown)) != null);
        for (; times > 0; times--) Screen.App.Stage.Tap(button!);
    }

    public void Press(Key key)
    {
        Screen.App.Keys.Down(key);
        Screen.Run(.1f, .05f);
        Screen.App.Keys.Up(key);
        Screen.Run(.1f, .05f);
    }

    /// <summary>Replaces the text of a field, letter by letter.</summary>
    public void Type(string id, string text)
    {
        Tap(id);
        var field = (TextField)Screen.App.Stage.Focus!;
        field.Set("");
        foreach (var letter in text.EnumerateRunes()) field.Typed(letter.ToString());
    }

    public bool IsShown(string id) => Screen.App.Scenes.All[^1].Root.Seek(id) is { IsShown: true };

    /// <summary>Returns whether this text has been shown, if only for a moment.</summary>
    public bool HasRead(string term) => Screen.Heard.Any(text => text.Contains(LocalizationUtil.Known(term) ?? term));

    /// <summary>
    /// The server's clock, which follows the device's, so a test changes both. No more time passes for it than for the client. A slow machine
    /// therefore makes no player look disconnected, and ends no search.
    /// </summary>
    public sealed class TimeThere : TimeProvider
    {
        readonly ExecutionContext game = ExecutionContext.Capture()!;          // the server's own threads belong to no game instance

        public MatchTime Passing { get; } = new(haste: 1 / FrameTime);

        public override long GetTimestamp() => Passing.GetTimestamp();

        readonly long begun = Stopwatch.GetTimestamp();

        public override DateTimeOffset GetUtcNow()
        {
            TimeProvider? clock = null;
            ExecutionContext.Run(game, _ => clock = DateTimeUtil.Clock, null);
            var ahead = Stopwatch.GetElapsedTime(begun) - GetElapsedTime(0);             // clock: see above
            return clock!.GetUtcNow() - (clock is DateTimeTests.Fixed ? TimeSpan.Zero : ahead);
        }
    }

    static Device Start(TestServer server, TimeThere time, bool isBadRoad = false)
    {
        var device = new Device { Server = server, Time = time };
        time.Passing.Come();
        Cloud.Connection = new Connection(device.Server.Address)
        {
            Patience = Wait.Patience,
            HasPulse = device.Hear,
            Road = async (envelope, send) =>
            {
                var answer = await device.Travel(envelope, send, isBadRoad);
                await device.Late(envelope);
                device.Answered(envelope);
                return envelope.Name == nameof(EnterMatch) && device.MatchLine is { } line ? line.Lead(answer) : answer;
            }
        };
        return device;
    }

    async Task<Answer> Travel(Envelope envelope, Func<Task<Answer>> send, bool isBad)
    {
        int number = Interlocked.Increment(ref sent);
        asked[envelope.Number] = true;
        await Delay(envelope);
        bool isLost = Loses != null && (envelope.Name + envelope.Body.GetRawText()).Contains(Loses);
        if (isLost) Loses = null;
        bool isMatch = MatchLine != null && envelope.Name == nameof(EnterMatch);       // on a busy machine, the match may have to reconnect by itself
        if (IsCutOff && !isMatch || isLost || envelope.Name == IsDeafTo) throw new CloudException(Refused.NoAnswer, "the connection is cut");
        bool? end;
        lock (ending)
            if ((end = Ends?.Invoke(envelope.Name)) != null) IsCutOff = true;
        if (end is { } hasSetOut)
        {
            if (hasSetOut) await send();
            throw new CloudException(Refused.NoAnswer, "the game has ended");
        }
        if (EndsAt != null && envelope.Body.GetRawText().Contains(EndsAt))
        {
            await send();
            EndsAt = null;
            throw new CloudException(Refused.NoAnswer, "the game has ended");
        }
        return await (isBad ? BadRoad.Travel(number, oneIn: 3, send) : send());
    }

    /// <summary>Returns the visible texts, the topmost last.</summary>
    static IEnumerable<string> Texts(Node node) =>
        !node.IsShown ? [] : node.Kids.SelectMany(Texts).Prepend(node is Widget { Text: var text } ? text : "").Where(static text => text != "");

    /// <summary>Waits until the condition is true. Meanwhile notifications arrive and the screen is drawn. If it never is, the test fails.</summary>
    public Task Until(Func<bool> happened, [CallerArgumentExpression(nameof(happened))] string what = "") =>
        Until(() => Task.FromResult(happened()), what);

    /// <summary>The same for a condition that needs the server.</summary>
    public Task Until(Func<Task<bool>> happened, [CallerArgumentExpression(nameof(happened))] string what = "") => Wait.Until(() =>
    {
        screen?.Run(FrameTime, FrameTime);
        Time.Passing.Live();
        return happened();
    }, () => "The screen shows: " + string.Join(" | ", Texts(Screen.App.Scenes.All[^1].Root).TakeLast(20)), what);

    public async ValueTask DisposeAsync()
    {
        Time.Passing.Leave();
        screen?.Dispose();
        await Cloud.Connection.DisposeAsync();
        folder.Delete(true);
    }
}
