using Velmora.Simulation;

namespace Velmora.Client.Core;

/// <summary>The matches that run on this machine: usually one, none in the menus.</summary>
public static class RunningMatches
{
    static readonly List<Session> running = [];

    public static Session? Current => running.Count > 0 ? running[^1] : null;

    public static void Add(Session session) => running.Add(session);

    public static void Shutdown(Session session)
    {
        if (running.Remove(session)) session.Dispose();
    }

    public static void ShutdownAll()
    {
        while (Current is { } session) Shutdown(session);
    }
}
