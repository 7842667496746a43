/*
 * Lists the replay folders that ReplayDataManager finds on disk, and lets the player watch or
 * delete them. UpdateList copies their paths to folders each time the page is shown and after a
 * deletion, and the rows and taps use an index into that array. isReading is shared by OnReplay
 * and OnDelete, so that only one of them works on the folders at a time.
 */
using System.Globalization;

namespace Velmora.Client.History;

/// <summary>The matches that were saved on this device, newest first. Players can watch or delete them.</summary>
public sealed class ReplayView() : Panel("replays", opens: static sounds => sounds.PlayCommonButtonClick())
{
    [Id] readonly ScrollList content = null!;
    [Id] readonly Node empty = null!;
    string[] folders = [];
    bool isReading;

    protected override void OnCreate()
    {
        content.Bind = (row, i) =>
        {
            // Can't be null here, because Replays leaves out folders without a save time.
            var time = ReplayDataManager.GetSaveTime(folders[i])!.Value;
            row.Find<Widget>("nameTxt").Text = time.ToString("MM-dd HH:mm", CultureInfo.InvariantCulture);
        };
        content.OnTapAsync(i => OnReplay(folders[i]), "replayBtn");
        content.OnTap(i => OnDelete(folders[i]), "deleteBtn");
    }

    protected override void OnShow() => UpdateList();

    void UpdateList()
    {
        folders = ReplayDataManager.Replays;
        content.Count = folders.Length;
        empty.Visible = folders.Length == 0;
        content.Refresh();
    }

    /// <summary>Loads a replay and plays it, unless the player closes the page first.</summary>
    async Task OnReplay(string folder)
    {
        if (isReading) return;
        isReading = true;
        try
        {
            var replay = await LoadingOverlay.ShowWhile(Node, Task.Run(() => LocalReplay.Read(folder)));
            if (!IsDestroyed && IsOpen) replay.Play(App);
        }
        catch (InvalidDataException error)
        {
            Engine.Log.Error($"Replay {folder} can't be played: {error.Message}");
            ShowToast("这段录像打不开了");
        }
        finally { isReading = false; }
    }

    void OnDelete(string folder)
    {
        // A replay that is still being read must keep its files.
        if (isReading) return;
        try
        {
            Directory.Delete(folder, recursive: true);
        }
        catch (Exception error) when (error is IOException or UnauthorizedAccessException)
        {
            Engine.Log.Error(error.Message);
        }
        // Also runs after a failed deletion, which may have removed some of the files, so the rows
        // match the disk again.
        UpdateList();
    }
}
