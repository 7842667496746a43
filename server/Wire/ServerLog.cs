using System.Globalization;
using System.Text;

namespace Velmora.Server;

/// <summary>
/// The operator's log: what went wrong, when, and where in the code. It includes the warnings of all libraries.
/// Players' texts may appear in it and imitate an entry, so only real entries begin at the start of a line.
/// </summary>
/// <param name="isKnown">
/// Whether the log already has an entry about the outage that caused an exception, see <see cref="DependencyMonitor"/>.
/// </param>
/// <param name="shutdownToken">Cancelled when the server stops. Operations that are cancelled by this aren't
/// logged.</param>
sealed class ServerLog(Action<string> write, ServerMetrics metrics, TimeProvider clock, Func<Exception, bool> isKnown,
    CancellationToken shutdownToken) : ILoggerProvider
{
    /// <summary>
    /// Kinds of entries with separate limits: entries that players can cause as often as they like, and outages, which
    /// operators must see.
    /// </summary>
    public static readonly EventId CausedByPlayers = new(1, nameof(CausedByPlayers)), Outages = new(2, nameof(Outages));

    const int MaxLineLength = 1000, MaxLines = 60;

    /// <summary>The name of Kestrel's event.</summary>
    const string SlowHeartbeat = "HeartbeatSlow";

    /// <summary>
    /// Libraries whose entries are dropped. Hosts log exceptions that their callers handle. Orleans recommends another
    /// garbage collector at each start, and warns of a pause that is only the time before the start. If a server can't
    /// reach the others or has hung, <see cref="Silo"/> logs that once, but Orleans once for each call and each timer.
    /// On a busy machine, Orleans reports each slow call, and Kestrel a <see cref="SlowHeartbeat"/>. The command
    /// <c>status</c> shows the delays.
    /// </summary>
    static readonly (string Part, LogLevel MinLevel)[] droppedCategories =
    [
        ("Microsoft.Extensions.Hosting", LogLevel.None),
        ("Orleans.Runtime.Silo", LogLevel.None),
        ("Orleans.Runtime.Watchdog", LogLevel.Error),
        ("Orleans.Runtime.CallbackData", LogLevel.None),
        ("Orleans.Runtime.MembershipService", LogLevel.None),
        ("Orleans.Runtime.AsyncTimer", LogLevel.None),
        ("Orleans.Runtime.Scheduler", LogLevel.Error),
        ("Orleans.Runtime.Messaging", LogLevel.Error),
        ("Orleans.Messaging", LogLevel.Error)
    ];

    readonly RateLimit entryLimit = new(Limits.LogEntries, clock), stackTraceLimit = new(Limits.LogStacks, clock);

    public static ILoggerFactory Open(Action<string> write, ServerMetrics metrics, TimeProvider clock,
        Func<Exception, bool>? isKnown = null, CancellationToken shutdownToken = default)
    {
        var filter = new LoggerFilterOptions { MinLevel = LogLevel.Warning };
        foreach (var (part, minLevel) in droppedCategories) filter.Rules.Add(new(null, part, minLevel, null));
        var log = new ServerLog(write, metrics, clock, isKnown ?? (static _ => false), shutdownToken);
        return new LoggerFactory([log], filter);
    }

    public ILogger CreateLogger(string category) => new CategoryLogger(this, category);

    void Write(LogLevel level, EventId id, string category, string message, Exception? exception)
    {
        if (shutdownToken.IsCancellationRequested && exception?.GetBaseException() is OperationCanceledException)
            return;
        if (id.Name == SlowHeartbeat) return;
        bool isOwnCategory = category.StartsWith(nameof(Velmora), StringComparison.Ordinal);
        // Another server doesn't respond. Silo logs that once.
        if (!isOwnCategory && exception?.GetBaseException() is OrleansException) return;
        if (exception != null && isKnown(exception)) return;
        string kind = isOwnCategory ? id.Name ?? "" : CausedByPlayers.Name!;    // players can make libraries fail, too
        if (!entryLimit.TryAcquire(kind)) return;
        metrics.RecordError();
        var entry = new StringBuilder(clock.GetUtcNow().ToString("u", CultureInfo.InvariantCulture));
        entry.Append(level == LogLevel.Warning ? " warning " : " error ").Append(category).Append(": ")
            .Append(ToSingleLine(message));
        if (exception != null)
        {
            // The same exception at the same line needs no second stack trace.
            var root = exception.GetBaseException();
            bool isNew = stackTraceLimit.TryAcquire(root.GetType() + root.StackTrace);
            var lines = isNew ? exception.ToString().Split('\n').Take(MaxLines)
                : [$"{exception.GetType()}: {exception.Message}"];
            foreach (string line in lines) entry.Append("\n    ").Append(ToSingleLine(line));
        }
        write(entry.ToString());
    }

    static string ToSingleLine(string text) =>
        string.Create(Math.Min(text.Length, MaxLineLength), text, static (line, text) =>
    {
        for (int i = 0; i < line.Length; i++)
            line[i] = char.IsControl(text[i]) || text[i] is '\u2028' or '\u2029' ? ' ' : text[i];
    });

    public void Dispose() { }

    /// <summary>The logger of one part of the program.</summary>
    sealed class CategoryLogger(ServerLog log, string name) : ILogger
    {
        public bool IsEnabled(LogLevel level) => true;

        public IDisposable? BeginScope<T>(T state) where T : notnull => null;

        public void Log<T>(LogLevel level, EventId id, T state, Exception? exception,
            Func<T, Exception?, string> format) =>
            log.Write(level, id, name, format(state, exception), exception);
    }
}
