using System.Globalization;
using System.Runtime.CompilerServices;
using System.Text.Json;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.History;

/// <summary>Saves matches on this device as replays, each in a folder that is named after the time.</summary>
public static class ReplayDataManager
{
    public const string Replay = "replay", Db = "db", Checksum = "checksum", Extension = ".json";

    /// <summary>For each running match, a checksum per second, by tick.</summary>
    static readonly PerGame<ConditionalWeakTable<Session, SortedDictionary<int, ulong>>> checksumsByMatch =
        new(static () => []);

    static readonly PerGame<string> ownFolderPath = new(static () => UserFolder.Combine("Replay"));

    /// <summary>The folder that contains the folders of all replays.</summary>
    public static string folderPath { get => ownFolderPath.Value; set => ownFolderPath.Value = value; }

    static readonly PerGame<bool> ownSupportReplay = new();

    /// <summary>Whether matches are saved as replays.</summary>
    public static bool supportReplay { get => ownSupportReplay.Value; set => ownSupportReplay.Value = value; }

    /// <summary>Starts collecting checksums when a match begins.</summary>
    public static void CollectChecksums(Session game)
    {
        if (!supportReplay || game is ReplaySession) return;
        var checksums = new SortedDictionary<int, ulong>();
        checksumsByMatch.Value.Add(game, checksums);
        game.TickVerified += frame =>
        {
            if (frame.Tick % game.Setup.TickRate == 0) checksums[frame.Tick] = frame.Checksum();
        };
    }

    /// <summary>
    /// Prevents a match from being saved, because something has changed it that its recording doesn't contain.
    /// </summary>
    public static void Discard(Session game) => checksumsByMatch.Value.Remove(game);

    /// <summary>Maximum number of replays. If the disk is full, fewer are kept.</summary>
    public const int MaxReplays = 50;

    /// <summary>Digits of a Unix time in seconds, with which the name of a replay's folder begins.</summary>
    const int SecondsDigits = 10;

    /// <summary>The folders of all replays, newest first. Their names are times of equal length.</summary>
    public static string[] Replays
    {
        get
        {
            if (!Directory.Exists(folderPath)) return [];
            var replays = Directory.GetDirectories(folderPath).Where(static folder => GetSaveTime(folder) != null);
            return [.. replays.OrderDescending(StringComparer.Ordinal)];
        }
    }

    /// <summary>Returns the local time at which a replay was saved; null if the folder isn't a replay.</summary>
    public static DateTime? GetSaveTime(string folder)
    {
        string name = Path.GetFileName(folder);
        if (name.Length <= SecondsDigits) return null;
        if (!long.TryParse(name, NumberStyles.None, CultureInfo.InvariantCulture, out _)) return null;
        long seconds = long.Parse(name.AsSpan(0, SecondsDigits), CultureInfo.InvariantCulture);
        return DateTimeUtil.ToLocalTime(DateTimeOffset.FromUnixTimeSeconds(seconds).UtcDateTime);
    }

    /// <summary>
    /// Saves a match as a replay when the player leaves it. Does nothing if it was saved before, or has never begun.
    /// </summary>
    public static void ExportDialogReplayAndDB(Session game, string extension = Extension)
    {
        if (!supportReplay || game.Verified.Global.Status < GamePlayStatus.Game) return;
        if (!checksumsByMatch.Value.TryGetValue(game, out var checksums)) return;
        checksumsByMatch.Value.Remove(game);
        try
        {
            while (!TrySave(game, checksums, extension)) Directory.Delete(Replays[^1], recursive: true);
            foreach (string oldReplay in Replays.Skip(MaxReplays)) Directory.Delete(oldReplay, recursive: true);
        }
        catch (Exception error) when (error is IOException or UnauthorizedAccessException)
        {
            Log.Error("Saving the replay failed: " + error.Message);
        }
    }

    /// <summary>The disk counts as full below this number of free bytes.</summary>
    const long MinFreeBytes = 8 << 20;

    /// <returns>false if an older replay must be deleted first</returns>
    static bool TrySave(Session game, SortedDictionary<int, ulong> checksums, string extension)
    {
        long time = DateTimeUtil.GetTimestamp();
        // If the clock was set back, this replay would otherwise seem to be the oldest, and would be deleted.
        if (Replays is [var newestReplay, ..])
            time = Math.Max(time, long.Parse(Path.GetFileName(newestReplay), CultureInfo.InvariantCulture) + 1);
        string folder = Path.Combine(folderPath, time.ToString(CultureInfo.InvariantCulture));
        string temporaryFolder = folder + ".new";
        try
        {
            Directory.CreateDirectory(temporaryFolder);
            using (var file = File.Create(FileOf(Replay)))
                game.Recording.Save(file, ((RuntimeConfig)game.Setup.Config).ToByteArray());
            File.WriteAllText(FileOf(Db), PackedData);
            if (checksums.Count > 0) File.WriteAllText(FileOf(Checksum), JsonSerializer.Serialize(checksums));
            // Otherwise a power cut could leave a replay with empty files.
            foreach (string file in Directory.GetFiles(temporaryFolder)) FileReplacement.Flush(file);
            Directory.Move(temporaryFolder, folder);
            Log.Message("save replay file success. File path:" + Path.GetDirectoryName(folderPath));
            return true;
        }
        catch (IOException)
        {
            if (Directory.Exists(temporaryFolder)) Directory.Delete(temporaryFolder, recursive: true);
            if (Replays.Length > 0 && new DriveInfo(folderPath).AvailableFreeSpace < MinFreeBytes) return false;
            throw;
        }

        string FileOf(string name) => Path.Combine(temporaryFolder, name + extension);
    }

    static readonly Lazy<string> packedData =
        new(static () => JsonSerializer.Serialize(GameData.Content.GetSharedFiles()));

    /// <summary>The game data of this version. Each replay contains them, because later versions may differ.</summary>
    internal static string PackedData => packedData.Value;
}
