using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>A match of several clients on a simulated bad network, which runs as fast as possible.</summary>
sealed class ClientMatch(Content content, MatchPlan plan, IPlayer[] players, int seed, NetworkConditions conditions)
{
    static readonly string[] languages = ["zh-CN", "es", "pt", "zh-TW"];

    readonly Relay relay = new(new MatchRules());
    int joinedCount;

    /// <summary>Status in which the run ends.</summary>
    public GamePlayStatus EndStatus { get; init; } = GamePlayStatus.Finished;

    /// <summary>Tick in which the last client restarts; 0 means never.</summary>
    public int RejoinTick { get; init; }

    public int Run(int ticks, TextWriter output, string? recordingFile = null, string? dumpFile = null)
    {
        int size = Math.Max(players.Length, 2);   // a single player is joined by a spectator
        using var clients = new ClientGroup(size, ticks, EndStatus, output);
        for (int i = 0; i < size; i++) Join(clients, i);
        while (!clients.IsOver)
        {
            relay.CloseTick();
            if (relay.Log.Count == RejoinTick) Join(clients, size - 1);
            clients.Update(1.0 / MatchPlan.TickRate);
        }
        return clients.Finish(recordingFile, dumpFile);
    }

    void Join(ClientGroup clients, int clientIndex)
    {
        var link = new SimulatedLink(relay, CreateSettings(), seed + clientIndex, conditions.Delay / 1000.0,
            conditions.Jitter / 1000.0, conditions.Loss / 100.0);
        clients.Join(clientIndex, content, link, clientIndex, clientIndex < players.Length
            ? players[clientIndex] : null);
    }

    /// <summary>
    /// Returns the match settings that a client suggests. The first client suggests the planned ones. Each further
    /// client suggests another language, match count and seed.
    /// </summary>
    byte[] CreateSettings()
    {
        var settings = RuntimeConfig.FromByteArray(plan.Config.ToByteArray());
        joinedCount++;
        if (joinedCount > 1)
        {
            settings.LanguagesCode = languages[joinedCount % languages.Length];
            settings.TotalField = settings.TotalField + joinedCount;
            settings.Seed = settings.Seed + joinedCount;
        }
        return settings.ToByteArray();
    }
}

/// <summary>Quality of the network: delay and jitter in milliseconds, packet loss in percent.</summary>
readonly record struct NetworkConditions(int Delay, int Jitter, int Loss);
