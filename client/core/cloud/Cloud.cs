using Velmora.Screen.Storage;
using Velmora.Server;

namespace Velmora.Client.Core;

/// <summary>The way to the server, wherever that runs.</summary>
public static class Cloud
{
    static readonly TimeSpan lastWait = TimeSpan.FromSeconds(2);

    static readonly PerGame<Connection?> connection = new();
    static readonly PerGame<Task<VelmoraServer>?> own = new();

    /// <summary>The game plays at a server of its own, in here.</summary>
    public static bool IsAlone => own.Value != null;

    public static Connection Connection
    {
        get => connection.Value ?? throw new InvalidOperationException("The way to the server isn't open yet: set Cloud.Connection.");
        set => connection.Value = value;
    }

    /// <summary>Null before it is open.</summary>
    internal static Connection? Road => connection.Value;

    static readonly PerGame<ServerLine> line = new(static () => new());

    /// <summary>Whether there is one.</summary>
    public static ServerLine Line => line.Value;

    /// <summary>For how many seconds somebody has waited for an answer, and nothing has come.</summary>
    public static double Silence => connection.Value?.Silence.TotalSeconds ?? 0;

    /// <summary>
    /// Connects to a server; without an address, to that of this edition, or to one of our own that starts in here and keeps everything in
    /// a file. Comes back at once: whoever asks something waits until there is somebody to answer.
    /// </summary>
    /// <param name="quiet">when the processor has time for a server</param>
    public static void Open(Uri[]? servers, Task quiet)
    {
        var found = new TaskCompletionSource<Uri[]>(TaskCreationOptions.RunContinuationsAsynchronously);
        if ((servers ?? Edition.Servers) is { } known) found.SetResult(known);
        else own.Value = StartOwn(quiet, found);
        Connection = new(found.Task);
    }

    static async Task<VelmoraServer> StartOwn(Task quiet, TaskCompletionSource<Uri[]> found)
    {
        await quiet;
        try
        {
            return await Task.Run(() => VelmoraServer.Start(new()
            {
                Database = HomePath.Of("velmora.db"), HasStandIns = Edition.HasStandIns, Content = static () => GameData.Reading,
                Opened = address => found.SetResult([address])
            }));
        }
        catch (Exception fault)
        {
            found.TrySetException(fault);
            throw;
        }
    }

    /// <summary>The program ends. What was changed last still arrives, if it can; then nobody hears any more.</summary>
    public static void Close()
    {
        MainLoop.Run(() => Task.WhenAny(Task.WhenAll(TapDataStorage.Instance.Settled(), Outbox.Instance.Deliver()), Task.Delay(lastWait)));
        Task.Run(async () =>
        {
            await Connection.DisposeAsync();
            if (own.Value is { IsCompletedSuccessfully: true }) await own.Value.Result.DisposeAsync();
        }).Wait();
    }

    /// <summary>What was wrong with the file of our own server, told once.</summary>
    public static async Task<Damage?> Damage()
    {
        if (own.Value == null || isToldOfDamage.Value) return null;
        var damage = (await own.Value).Damage;
        isToldOfDamage.Value = true;
        return damage;
    }

    static readonly PerGame<bool> isToldOfDamage = new();

    static readonly PerGame<Edition> edition = new(static () => Edition.Read(DataPath.Root));

    /// <summary>Where and how this build is sold.</summary>
    public static Edition Edition { get => edition.Value; set => edition.Value = value; }

    /// <summary>For what nobody has pressed: its failure goes to the log. Presses have <see cref="Press"/> and the <see cref="Outbox"/>.</summary>
    public static async Task Alone(Func<Task> change)
    {
        try { await change(); }
        catch (CloudException refusal) { Log(refusal); }
        catch (Exception fault) { Engine.Log.Error(fault.ToString()); }
    }

    /// <summary>What the server refuses goes to the log, and the answer is an empty one: whoever asks says what that means.</summary>
    public static async Task<T?> OrNone<T>(Func<Task<T>> question)
    {
        try { return await question(); }
        catch (CloudException refusal)
        {
            Log(refusal);
            return default;
        }
        catch (OperationCanceledException) { return default; }          // the connection has been given up: the game ends
    }

    public static void Log(CloudException refusal) => Engine.Log.Error($"{refusal.Code}, {refusal.Message}");
}
