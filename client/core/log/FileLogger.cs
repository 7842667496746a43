using System.Globalization;
using System.Text;

namespace DunmoTools;

/// <summary>Writes one text file a day and keeps the newest. What goes wrong here never stops the game.</summary>
public sealed class FileLogger
{
    static readonly string line = new('*', 57);

    readonly Lock writing = new();
    readonly string filename, filePath;
    StreamWriter? fileWriter;

    /// <param name="pattern">the files' names, with the day as {0}; in the order of their names they are in the order of days</param>
    public FileLogger(string path, string pattern)
    {
        (filename, filePath) = (pattern, path.TrimEnd('/') + "/");
        lock (writing)
        {
            Open();
            Put(Banner("Start"));
        }
    }

    public string CurrentLogDay { get; private set; } = "";

    public static string CurrentDay => Now.ToString("yyyyMMdd", CultureInfo.InvariantCulture);

    internal static DateTime Now => DateTimeUtil.Clock.GetLocalNow().DateTime;

    public void Write(string content)
    {
        lock (writing)
        {
            TimeZoneInfo.ClearCachedData();                    // somebody may travel
            if (fileWriter != null && CurrentLogDay != CurrentDay) Open();
            Put(content);
        }
    }

    public void OnDestroy()
    {
        lock (writing)
        {
            Put(Banner("Shutdown"));
            Close();
        }
    }

    void Open()
    {
        CurrentLogDay = CurrentDay;
        Close();
        Safely(() =>
        {
            Directory.CreateDirectory(filePath);
            // Another window may write there, too. Each entry is on disk at once: those before a crash are the ones that matter.
            fileWriter = new(new FileStream(Of(Now), FileMode.Append, FileAccess.Write, FileShare.ReadWrite), new UTF8Encoding(false)) { AutoFlush = true };
            DeleteOldFile();
        });
    }

    /// <summary>A full disk may refuse the rest. The file is closed all the same.</summary>
    void Close()
    {
        var last = fileWriter;
        fileWriter = null;
        Safely(() => last?.Dispose());
    }

    void DeleteOldFile()
    {
        string[] files = Directory.GetFiles(filePath);
        if (files.Length <= DunmoLog.SaveDays) return;
        string first = Of(Now.AddDays(1 - DunmoLog.SaveDays));
        foreach (var file in files)
            if (string.CompareOrdinal(file, first) < 0) File.Delete(file);
    }

    void Put(string content) => Safely(() => fileWriter?.WriteLine(content));

    string Of(DateTime day) => filePath + string.Format(CultureInfo.InvariantCulture, filename, day);

    static string Banner(string what) => $"{line}\nSystem {what} at {Now.ToString("HH:mm:ss", CultureInfo.InvariantCulture)}\n{line}\n";

    static void Safely(Action work)
    {
        try { work(); }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException) { }
    }
}
