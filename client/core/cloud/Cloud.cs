using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>The way to the server, wherever that runs.</summary>
public static class Cloud
{
    static Connection? connection;

    public static Connection Connection
    {
        get => connection ?? throw new InvalidOperationException("The way to the server isn't open yet: set Cloud.Connection.");
        set => connection = value;
    }

    /// <summary>Where and how this build is sold.</summary>
    public static Edition Edition { get; } = Edition.Read(DataPath.Root);

    /// <summary>Lets a change run that nobody waits for. Its failure goes to the log.</summary>
    public static async Task Alone(Func<Task> change)
    {
        try { await change(); }
        catch (CloudException refusal) { Log(refusal); }
        catch (Exception fault) { Simulation.Log.Error(fault.ToString()); }
    }

    /// <summary>What the server refuses goes to the log, and the answer is an empty one.</summary>
    public static async Task<T?> OrNone<T>(Func<Task<T>> question)
    {
        try { return await question(); }
        catch (CloudException refusal)
        {
            Log(refusal);
            return default;
        }
    }

    public static void Log(CloudException refusal) => Simulation.Log.Error($"{refusal.Code}, {refusal.Message}");
}
