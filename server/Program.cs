using System.Runtime.InteropServices;
using Velmora.Server;
using Velmora.Simulation;

try
{
    if (args is ["help" or "--help"])
    {
        Console.WriteLine(ServerOptions.Usage);
        return 0;
    }
    string[] words = [.. args.TakeWhile(static word => !word.StartsWith("--"))];
    var options = ServerOptions.Read(args[words.Length..]);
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
catch (Exception mistake) when (mistake is FormatException or IOException or DataException or System.Data.Common.DbException)
{
    Console.Error.WriteLine(mistake.Message);
    return 2;
}
