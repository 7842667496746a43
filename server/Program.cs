using System.Runtime.InteropServices;
using Velmora.Running;
using Velmora.Server;
using Velmora.Simulation;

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
    await using var server = await VelmoraServer.Start(options);
    TaskScheduler.UnobservedTaskException += (_, lost) => server.Log.LogError(lost.Exception, "Something failed for whose end nobody waited");
    Console.WriteLine("Velmora's server listens at " + server.Address);
    await end.Task;
    return 0;

    void End(PosixSignalContext signal) => signal.Cancel = end.TrySetResult();
}
catch (HelpException help)
{
    Console.WriteLine(help.Message);
    return 0;
}
catch (Exception mistake) when (mistake is UsageException or FormatException or IOException or DataException or System.Data.Common.DbException)
{
    Console.Error.WriteLine(mistake.Message);
    return 2;
}
