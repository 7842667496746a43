using System.Globalization;

namespace Velmora.Client.History;

/// <summary>Matches that were kept on this device, the newest first: to see them again, or to throw them away.</summary>
public sealed class ReplayView() : Panel("replays", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const int Seconds = 10;

    [Id] readonly Rows content = null!;
    [Id] readonly Node empty = null!;
    string[] folders = [];
    bool isReading;

    protected override void OnCreate()
    {
        content.Bind = (row, i) => row.Find<Widget>("nameTxt").Text = TimeOf(folders[i])!.Value.ToString("MM-dd HH:mm", CultureInfo.InvariantCulture);
        content.OnPress(i => OnReplay(folders[i]), "replayBtn");
        content.OnTap(i => OnDelete(folders[i]), "deleteBtn");
    }

    protected override void OnShow() => UpdateList();

    void UpdateList()
    {
        // Names are times of equal length.
        folders = !Directory.Exists(ReplayDataManager.folderPath) ? []
            : [.. Directory.GetDirectories(ReplayDataManager.folderPath).Where(static folder => TimeOf(folder) != null)
                .OrderDescending(StringComparer.Ordinal)];
        (content.Count, empty.Visible) = (folders.Length, folders.Length == 0);
        content.Refresh();
    }

    /// <summary>By this device's clock; null for a folder that is no replay.</summary>
    static DateTime? TimeOf(string folder) =>
        Path.GetFileName(folder) is { Length: > Seconds } name && long.TryParse(name, NumberStyles.None, CultureInfo.InvariantCulture, out _)
            ? DateTimeOffset.FromUnixTimeSeconds(long.Parse(name.AsSpan(0, Seconds), CultureInfo.InvariantCulture)).LocalDateTime : null;

    /// <summary>Whoever has gone elsewhere meanwhile doesn't want to see it any more.</summary>
    async Task OnReplay(string folder)
    {
        if (isReading) return;
        isReading = true;
        try
        {
            var replay = await Waiting.For(Node, Task.Run(() => LocalReplay.Read(folder)));
            if (!IsDestroyed && IsOpen) replay.Play(App);
        }
        catch (InvalidDataException fault)
        {
            Engine.Log.Error($"{folder} can't be played: {fault.Message}");
            Say("这段录像打不开了");
        }
        finally { isReading = false; }
    }

    void OnDelete(string folder)
    {
        if (isReading) return;
        try { Directory.Delete(folder, recursive: true); }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException) { Engine.Log.Error(fault.Message); }
        UpdateList();
    }
}
