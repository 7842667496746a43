using System.Collections.Concurrent;
using System.Diagnostics;
using System.Runtime.CompilerServices;
using Velmora.Running;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>
/// A client without a window at a server of its own. Time passes while something is awaited.
/// <code>
/// public void A_gift_is_taken_once() => Device.Play(async device =>        // somebody new is signed in; Device.Run: nobody yet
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
    const float Picture = .05f;

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    TestScene? screen;

    public required TestServer Server { get; init; }
    public required TimeThere Time { get; init; }
    public SignIn SignIn => field ??= new(Secrets) { Farewell = Wait.Patience };
    public Secrets Secrets => field ??= new(SecretsFile);
    string SecretsFile { get => field ??= Path.Combine(folder.FullName, "secrets.json"); set; }

    /// <summary>What he sees. A new one, with settings of its own, is another device with the same account.</summary>
    public TestScene Screen
    {
        get => screen ??= new();
        set
        {
            screen?.Dispose();
            screen = value;
        }
    }

    /// <summary>Requests that have set out, repeated ones once.</summary>
    public int Asked => asked.Count;

    readonly ConcurrentDictionary<Guid, bool> asked = [];
    int sent;

    /// <summary>The next requests get no answer.</summary>
    public bool IsCutOff;

    readonly Lock hearing = new();
    TimeSpan longest;
    long heard = Stopwatch.GetTimestamp();

    /// <summary>For how long the server has said nothing at a time. A busy machine may keep it from that.</summary>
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

    /// <summary>The first request with this word in it gets no answer.</summary>
    public string? Loses;

    /// <summary>What each request waits for before it sets out.</summary>
    public Func<Envelope, Task> Delay = static _ => Task.CompletedTask;

    /// <summary>
    /// What each answer waits for on its way back. Unlike a request it may take as long as it likes: a change that has set out isn't given
    /// up.
    /// </summary>
    public Func<Envelope, Task> Late = static _ => Task.CompletedTask;

    /// <summary>Is told of each request that has its answer.</summary>
    public Action<Envelope> Answered = static _ => { };

    /// <summary>Over which he plays, in place of the way to the relay itself.</summary>
    public MatchLine? MatchLine;

    /// <summary>The first request with this word in it arrives, but nobody waits for its answer any more: the game has ended.</summary>
    public string? EndsAt;

    /// <summary>Requests of this kind never get one.</summary>
    public string? IsDeafTo;

    /// <summary>Is told the name of each request. An answer ends the game there, before the request has set out or, when true, right after.</summary>
    public Func<string, bool?>? Ends;

    readonly Lock ending = new();

    /// <summary>The next game has its line, whatever the last one was still about to ask.</summary>
    public void BeginAnew()
    {
        lock (ending) (Ends, IsCutOff) = (null, false);
    }

    public static void Run(Func<Device, Task> play, bool isBadRoad = false) => MainLoop.Run(async () =>
    {
        var time = new TimeThere();
        await using var server = await TestServer.Start(time, limitSpeed: 1000);
        await using var device = Start(server, time, isBadRoad);
        var said = new ConcurrentQueue<string>();
        Engine.Log.Heard += (kind, text) =>
        {
            if (kind == Engine.LogKind.Error) said.Enqueue(text);
        };
        try
        {
            await play(device);
            Assert.DoesNotContain(said, static line => line.StartsWith(LocalizationUtil.Untranslated, StringComparison.Ordinal));
        }
        catch (Exception fault) when (!said.IsEmpty)
        {
            throw new Xunit.Sdk.XunitException($"{fault.Message}\nBefore that the game said:\n{string.Join('\n', said.TakeLast(5))}", fault);
        }
    });

    /// <summary>Somebody else plays at the same server, in a game of his own beside this one.</summary>
    /// <param name="isSame">he himself does, on another device</param>
    public async Task Beside(Func<Device, Task> play, bool isSame = false)
    {
        Game.Begin();
        await using var device = Start(Server, Time);
        if (isSame) device.SecretsFile = SecretsFile;
        Assert.True(await device.Enter());
        await play(device);
    }

    /// <summary>His game is killed, and he opens it again.</summary>
    /// <param name="isDeafTo">see <see cref="IsDeafTo"/></param>
    /// <param name="clock">his machine's own by then</param>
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

    /// <summary>With the account of this device, as the game does at its start. He has read the news. False: his record isn't there.</summary>
    public Task<bool> Enter()
    {
        Screen.App.Preferences.SetInt(NoticeView.Key, 1);
        return (LoginManager.Instance = new(SignIn, Screen.App.Preferences)).Start();
    }

    /// <summary>Gives the player something, and his game knows of it.</summary>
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

    /// <summary>Another player, who is a friend already.</summary>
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

    /// <summary>Taps what has this name, once it is there.</summary>
    /// <param name="times">before there can be an answer</param>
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

    /// <summary>Writes into a field, in place of what stands there, one letter after the other.</summary>
    public void Type(string id, string text)
    {
        Tap(id);
        var field = (TextField)Screen.App.Stage.Focus!;
        field.Set("");
        foreach (var letter in text.EnumerateRunes()) field.Typed(letter.ToString());
    }

    public bool IsShown(string id) => Screen.App.Scenes.All[^1].Root.Seek(id) is { IsShown: true };

    /// <summary>He has read this, if only for a moment.</summary>
    public bool HasRead(string term) => Screen.Heard.Any(text => text.Contains(LocalizationUtil.Known(term) ?? term));

    /// <summary>
    /// The server's clock goes as the device's, so a test turns both. But no more time passes there than in the game: nobody is away, and no
    /// search has ended, because a machine is slow.
    /// </summary>
    public sealed class TimeThere : TimeProvider
    {
        readonly ExecutionContext game = ExecutionContext.Capture()!;          // the server's own threads are in none

        public MatchTime Passing { get; } = new(haste: 1 / Picture);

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
        bool isMatch = MatchLine != null && envelope.Name == nameof(EnterMatch);       // on a busy machine that line may break by itself
        if (IsCutOff && !isMatch || isLost || envelope.Name == IsDeafTo) throw new CloudException(Refused.NoAnswer, "there is no way");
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

    /// <summary>What lies uppermost comes last.</summary>
    static IEnumerable<string> Texts(Node node) =>
        !node.IsShown ? [] : node.Kids.SelectMany(Texts).Prepend(node is Widget { Text: var text } ? text : "").Where(static text => text != "");

    /// <summary>Lets notices arrive, and the screen show them; what never comes fails the test.</summary>
    public Task Until(Func<bool> happened, [CallerArgumentExpression(nameof(happened))] string what = "") =>
        Until(() => Task.FromResult(happened()), what);

    /// <summary>The same for what the server has to be asked.</summary>
    public Task Until(Func<Task<bool>> happened, [CallerArgumentExpression(nameof(happened))] string what = "") => Wait.Until(() =>
    {
        screen?.Run(Picture, Picture);
        Time.Passing.Live();
        return happened();
    }, () => "He reads: " + string.Join(" | ", Texts(Screen.App.Scenes.All[^1].Root).TakeLast(20)), what);

    public async ValueTask DisposeAsync()
    {
        Time.Passing.Leave();
        screen?.Dispose();
        await Cloud.Connection.DisposeAsync();
        folder.Delete(true);
    }
}
