using System.Runtime.InteropServices;
using Velmora.Running;
using Velmora.Server;
using Velmora.Engine;

// A database that hangs would hear its goodbye much later, and containers get ten seconds to end.
var farewell = TimeSpan.FromSeconds(8);
try
{
    var (options, words) = ServerOptions.Read(args is ["help"] ? ["--help"] : args);
    if (words.Length > 0)
    {
        Console.WriteLine(await Operator.Run(words, options.Database));
        return 0;
    }
    var end = new TaskCompletionSource();
    using var interrupted = PosixSignalRegistration.Create(PosixSignal.SIGINT, End);
    using var terminated = PosixSignalRegistration.Create(PosixSignal.SIGTERM, End);
    var start = VelmoraServer.Start(options);
    if (await Task.WhenAny(start, end.Task) != start) return 0;         // nobody plays here yet, and what it waits for may never come
    var server = await start;
    TaskScheduler.UnobservedTaskException += (_, lost) =>
    {
        // That another server is gone is said once, and not for each word that was on its way there.
        if (lost.Exception.GetBaseException() is not Orleans.Runtime.SiloUnavailableException)
            server.Log.LogError(lost.Exception, "Something failed for whose end nobody waited");
    };
    Console.WriteLine("Velmora's server listens at " + server.Address);
    Console.WriteLine(server.Keeps);
    await end.Task;
    await Task.WhenAny(server.DisposeAsync().AsTask(), Task.Delay(farewell));
    return 0;

    void End(PosixSignalContext signal) => signal.Cancel = end.TrySetResult();
}
catch (HelpException help)
{
    Console.WriteLine(help.Message);
    return 0;
}
catch (Exception mistake) when (mistake is UsageException or FormatException or DataException or IOException or UnauthorizedAccessException
    or System.Data.Common.DbException)
{
    Console.Error.WriteLine(mistake.Message);
    return 2;
}
