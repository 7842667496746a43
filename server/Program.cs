using System.Runtime.InteropServices;
using Velmora.Running;
using Velmora.Server;
using Velmora.Engine;

// Shutdown doesn't wait longer for a database that hangs, because containers get ten seconds to end.
var farewell = TimeSpan.FromSeconds(8);
try
{
    var (options, words) = ServerOptions.Read(args is ["help"] ? ["--help"] : args);
    if (words.Length > 0)
    {
        Console.WriteLine(await OperatorCommands.Run(words, options.Database));
        return 0;
    }
    var end = new TaskCompletionSource();
    using var interrupted = PosixSignalRegistration.Create(PosixSignal.SIGINT, End);
    using var terminated = PosixSignalRegistration.Create(PosixSignal.SIGTERM, End);
    var start = VelmoraServer.Start(options);
    // The operator has stopped the server before it was ready. The start may take forever.
    if (await Task.WhenAny(start, end.Task) != start) return 0;
    var server = await start;
    TaskScheduler.UnobservedTaskException += (_, lost) =>
    {
        // Another class logs once that a server is gone, so failed calls to that server aren't logged.
        if (lost.Exception.GetBaseException() is not Orleans.Runtime.SiloUnavailableException)
            server.Log.LogError(lost.Exception, "Unobserved exception in a background task");
    };
    Console.WriteLine("Velmora's server listens at " + server.Address);
    Console.WriteLine(server.DatabaseDescription);
    await end.Task;
    await Task.WhenAny(server.DisposeAsync().AsTask(), Task.Delay(farewell));
    return 0;

    void End(PosixSignalContext signal) => signal.Cancel = end.TrySetResult();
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
