/*
 * Passes the engine's log lines and the process's unhandled exceptions to a daily file. Both event
 * handlers end in the public LogMessage, which drops warnings and formats the rest. After Dispose,
 * LogMessage writes nothing.
 */
using System.Globalization;
using Velmora.Engine;

namespace DunmoTools;                                   // the client's log files

/// <summary>Writes the client's log to files on this device, for support. Warnings are left out.</summary>
public sealed class DunmoLog : IDisposable
{
    /// <summary>Days for which log files are kept.</summary>
    public const int SaveDays = 30;
    /// <summary>
    /// Year, month and day are zero-padded, so _09_30 sorts before _10_01. FileLogger compares
    /// names to find the files to delete.
    /// </summary>
    const string LogFileName = "Log{0:_yyyy_MM_dd}.txt";
    const string LogContent = "--------------------------{0}--------------------------\n{1}\n{2}";

    public DunmoLog(string? path = null)
    {
        FileLogger = new(path ?? UserFolder.Combine("LogFile"), LogFileName);
        Log.LineLogged += LogMessage;
        AppDomain.CurrentDomain.UnhandledException += LogUnhandledException;
    }

    public FileLogger? FileLogger { get; private set; }

    static string Time => FileLogger.Now.ToString("[HH:mm:ss.ffffff]", CultureInfo.InvariantCulture);

    public void LogMessage(string text, string stackTrace, LogKind type)
    {
        if (type == LogKind.Warning) return;
        FileLogger?.Write(string.Format(CultureInfo.InvariantCulture, LogContent, Time, text, stackTrace));
    }

    void LogMessage(LogKind type, string text) =>
        LogMessage(text, type == LogKind.Error ? Environment.StackTrace : "", type);

    /// <summary>
    /// The exception's text normally includes its stack trace, so none is passed separately.
    /// </summary>
    void LogUnhandledException(object sender, UnhandledExceptionEventArgs args) =>
        LogMessage(args.ExceptionObject.ToString()!, "", LogKind.Error);

    public void Dispose()
    {
        // Unsubscribes before closing, because the static events would otherwise keep this object
        // alive and calling it.
        Log.LineLogged -= LogMessage;
        AppDomain.CurrentDomain.UnhandledException -= LogUnhandledException;
        FileLogger?.OnDestroy();
        FileLogger = null;
    }
}
