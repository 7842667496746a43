using System.Diagnostics;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Checks all data of the game.</summary>
static class CheckCommand
{
    public static int Run(Options options)
    {
        options.End();
        try
        {
            var watch = Stopwatch.StartNew();
            var content = Content.Load();
            Console.WriteLine($"{content.Heroes.Length} heroes and everything around them are in order ({watch.ElapsedMilliseconds} ms)");
            return 0;
        }
        catch (DataException faults)
        {
            Console.Error.WriteLine(faults.Message);
            return 1;
        }
    }
}
