using System.Globalization;
using System.Text;

namespace DunmoTools;                                   // the client's log files

/// <summary>
/// Writes one text file per day and deletes the oldest. File errors are ignored, because logging must never stop the
/// client.
/// </summary>
public sealed class FileLogger
{
    static readonly string bannerLine = new('*', 57);

    readonly Lock writeLock = new();

    /// <summary>File name with {0} for the day.</summary>
    readonly string filename;

    /// <summary>The folder of the files.</summary>
    readonly string filePath;
    StreamWriter? fileWriter;
    bool isClosed;

    /// <param name="pattern">file name with {0} for the day; sorting the files by name must sort them by day</param>
    public FileLogger(string path, string pattern)
    {
        filename = pattern;
        filePath = path.TrimEnd('/') + "/";
        lock (writeLock)
        {
            Open();
            Append(FormatBanner("Start"));
        }
    }

    public string CurrentLogDay { get; private set; } = "";

    public static string CurrentDay => Now.ToString("yyyyMMdd", CultureInfo.InvariantCulture);

    internal static DateTime Now => DateTimeUtil.Clock.GetLocalNow().DateTime;

    public void Write(string content)
    {
        lock (writeLock)
        {
            TimeZoneInfo.ClearCachedData();                    // the player may have travelled to another time zone
            if (!isClosed && (fileWriter == null || CurrentLogDay != CurrentDay)) Open();
            Append(content);
        }
    }

    /// <summary>Closes the file. Later calls of <see cref="Write"/> do nothing.</summary>
    public void OnDestroy()
    {
        lock (writeLock)
        {
            Append(FormatBanner("Shutdown"));
            Close();
            isClosed = true;
        }
    }

    void Open()
    {
        CurrentLogDay = CurrentDay;
        Close();
        IgnoreFileErrors(() =>
        {
            Directory.CreateDirectory(filePath);
            // Another client may write to the same file. AutoFlush writes each entry at once, because the entries just
            // before a crash matter most.
            var file = new FileStream(PathOf(Now), FileMode.Append, FileAccess.Write, FileShare.ReadWrite);
            fileWriter = new(file, new UTF8Encoding(false)) { AutoFlush = true };
            DeleteOldFile();
        });
    }

    /// <summary>Closes the file, even if the disk is full and the last entries can't be written.</summary>
    void Close()
    {
        var oldWriter = fileWriter;
        fileWriter = null;
        IgnoreFileErrors(() => oldWriter?.Dispose());
    }

    void DeleteOldFile()
    {
        string[] files = Directory.GetFiles(filePath);
        if (files.Length <= DunmoLog.SaveDays) return;
        string oldestKeptFile = PathOf(Now.AddDays(1 - DunmoLog.SaveDays));
        foreach (var file in files)
            if (string.CompareOrdinal(file, oldestKeptFile) < 0) File.Delete(file);
    }

    void Append(string content) => IgnoreFileErrors(() => fileWriter?.WriteLine(content));

    string PathOf(DateTime day) => filePath + string.Format(CultureInfo.InvariantCulture, filename, day);

    static string FormatBanner(string eventName) =>
        $"{bannerLine}\nSystem {eventName} at {Now.ToString("HH:mm:ss", CultureInfo.InvariantCulture)}\n{bannerLine}\n";

    static void IgnoreFileErrors(Action action)
    {
        try { action(); }
        catch (Exception error) when (error is IOException or UnauthorizedAccessException) { }
    }
}
