using Velmora.Engine;

namespace Velmora.Client.Core;

/// <summary>The matches that run in this client: usually one, none in the menus.</summary>
public static class RunningMatches
{
    static readonly PerGame<List<Session>> running = new(static () => []);

    public static Session? Current => running.Value is [.., var last] ? last : null;

    public static void Add(Session session) => running.Value.Add(session);

    public static void Shutdown(Session session)
    {
        if (running.Value.Remove(session)) session.Dispose();
    }

    public static void ShutdownAll()
    {
        while (Current is { } session) Shutdown(session);
    }
}
