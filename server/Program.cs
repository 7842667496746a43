using System.Runtime.InteropServices;
using Velmora.Running;
using Velmora.Server;
using Velmora.Engine;

// Shutdown doesn't wait longer for a database that hangs, because containers get ten seconds to end.
var shutdownTimeout = TimeSpan.FromSeconds(8);
try
{
    var (options, command) = ServerOptions.Read(args is ["help"] ? ["--help"] : args);
    if (command.Length > 0)
    {
        Console.WriteLine(await OperatorCommands.Run(command, options.Database));
        return 0;
    }
    var shutdownRequest = new TaskCompletionSource();
    using var interrupted = PosixSignalRegistration.Create(PosixSignal.SIGINT, RequestShutdown);
    using var terminated = PosixSignalRegistration.Create(PosixSignal.SIGTERM, RequestShutdown);
    var start = VelmoraServer.Start(options);
    // If the operator stops the server before it is ready, don't wait for the start, which may take forever.
    if (await Task.WhenAny(start, shutdownRequest.Task) != start) return 0;
    var server = await start;
    TaskScheduler.UnobservedTaskException += (_, failure) =>
    {
        if (!IsLostServer(failure.Exception.GetBaseException()))
            server.Log.LogError(failure.Exception, "Unobserved exception in a background task");
    };
    Console.WriteLine($"Velmora's server listens on port {server.Address.Port} (TCP and UDP)");
    string localAddresses = string.Join(" or ", ServerAddress.FindLocal(server.Address.Port));
    if (localAddresses.Length > 0) Console.WriteLine("Players in your network connect to " + localAddresses);
    Console.WriteLine(server.DescribeDatabase());
    await shutdownRequest.Task;
    await Task.WhenAny(server.DisposeAsync().AsTask(), Task.Delay(shutdownTimeout));
    return 0;

    // Calls and connections to a server that has stopped or hangs fail. They aren't logged, because Silo logs that
    // once.
    static bool IsLostServer(Exception exception) => exception is Orleans.Runtime.OrleansMessageRejectionException
        || exception is TimeoutException && exception.StackTrace?.Contains(nameof(Orleans)) == true
        || exception is ObjectDisposedException && exception.StackTrace?.Contains(nameof(Velmora)) != true;

    void RequestShutdown(PosixSignalContext signal) => signal.Cancel = shutdownRequest.TrySetResult();
}
catch (HelpException exception)
{
    Console.WriteLine(exception.Message);
    return 0;
}
catch (Exception exception) when (exception is UsageException or FormatException or DataException or IOException
    or UnauthorizedAccessException or System.Data.Common.DbException)
{
    Console.Error.WriteLine(exception.Message);
    return 2;
}
