using Velmora.Screen.Storage;
using Velmora.Server;

namespace Velmora.Client.Core;

/// <summary>The client's connection to the server.</summary>
public static class Cloud
{
    static readonly TimeSpan closeTimeout = TimeSpan.FromSeconds(2);

    static readonly PerGame<Connection?> connection = new();
    static readonly PerGame<Task<VelmoraServer>?> ownServer = new();

    /// <summary>Whether the server runs in this process, so that only this player can use it.</summary>
    public static bool HasOwnServer => ownServer.Value != null;

    public static Connection Connection
    {
        get => connection.Value
            ?? throw new InvalidOperationException(
                "There is no connection yet: call Cloud.Open or set Cloud.Connection.");
        set => connection.Value = value;
    }

    /// <summary>The connection; null before <see cref="Open"/>.</summary>
    internal static Connection? ConnectionOrNull => connection.Value;

    static readonly PerGame<ConnectivityMonitor> connectivity = new(static () => new());

    /// <summary>Detects when the client is offline.</summary>
    public static ConnectivityMonitor Connectivity => connectivity.Value;

    /// <summary>Seconds for which requests have been waiting without any response.</summary>
    public static double UnansweredSeconds => connection.Value?.TimeWithoutResponse.TotalSeconds ?? 0;

    /// <summary>
    /// Connects to a server. If this edition has no server, one starts in this process and stores everything in a file.
    /// The method returns at once: requests wait until a server can respond.
    /// </summary>
    /// <param name="servers">the addresses of the servers; null for the servers of this edition</param>
    /// <param name="startSignal">completes when the processor has time to start a server</param>
    public static void Open(Uri[]? servers, Task startSignal)
    {
        if ((servers ?? Edition.Servers) is { } addresses)
        {
            Connection = new(addresses);
            return;
        }
        var server = StartOwnServer(startSignal);
        ownServer.Value = server;
        Connection = new(GetAddress());

        async Task<Uri[]> GetAddress() => [(await server).Address];
    }

    static async Task<VelmoraServer> StartOwnServer(Task startSignal)
    {
        await startSignal;
        return await Task.Run(static () => VelmoraServer.StartListening(new()
        {
            Database = UserFolder.Combine("velmora.db"),
            HasStandIns = Edition.HasStandIns,
            Content = static () => GameData.ContentTask
        }));
    }

    /// <summary>
    /// Waits until the last changes have been sent, but at most for <see cref="closeTimeout"/>, then disconnects.
    /// Called when the client exits.
    /// </summary>
    public static void Close()
    {
        MainLoop.Run(() =>
        {
            var delivery = Task.WhenAll(TapDataStorage.Instance.WaitForWrites(), Outbox.Instance.Deliver());
            return Task.WhenAny(delivery, Task.Delay(closeTimeout));
        });
        // On another thread, because this one waits and would never run the continuations.
        Task.Run(async () =>
        {
            await Connection.DisposeAsync();
            if (ownServer.Value is { IsCompletedSuccessfully: true }) await ownServer.Value.Result.DisposeAsync();
        }).Wait();
    }

    /// <summary>
    /// Whether the local server's database file was damaged while the client was running. The next start of the client
    /// replaces it by its backup copy.
    /// </summary>
    public static bool IsSaveDamaged =>
        ownServer.Value is { IsCompletedSuccessfully: true } server && server.Result.IsDatabaseDamaged();

    /// <summary>
    /// Returns how the local server's database file was damaged. Null if it wasn't damaged, or if an earlier call has
    /// returned the damage.
    /// </summary>
    public static async Task<Damage?> TakeUnreportedDamage()
    {
        if (ownServer.Value == null) return null;
        var server = await ownServer.Value;
        await server.Ready;
        if (isDamageReported.Value) return null;
        isDamageReported.Value = true;
        return server.Damage;
    }

    static readonly PerGame<bool> isDamageReported = new();

    static readonly PerGame<Edition> edition = new(static () => Edition.Read(DataPath.Root));

    /// <summary>The store for which this build was made, its servers and its payment method.</summary>
    public static Edition Edition { get => edition.Value; set => edition.Value = value; }

    /// <summary>
    /// Runs an action and logs its failure. For actions that a player has started, use <see cref="PressHandler"/> or
    /// the <see cref="Outbox"/> instead, which report failures to the player.
    /// </summary>
    public static async Task RunAndLogErrors(Func<Task> action)
    {
        try { await action(); }
        catch (CloudException exception) { Log(exception); }
        catch (Exception exception) { Engine.Log.Error(exception.ToString()); }
    }

    /// <summary>
    /// Sends a request. If the server refuses it or doesn't respond, logs the error and returns the default value.
    /// </summary>
    public static async Task<T?> TryRequest<T>(Func<Task<T>> request)
    {
        try { return await request(); }
        catch (CloudException exception)
        {
            Log(exception);
            return default;
        }
        // The connection was closed because the client exits.
        catch (OperationCanceledException) { return default; }
    }

    public static void Log(CloudException exception) => Engine.Log.Error($"{exception.Code}, {exception.Message}");
}
