using Dapper;
using Microsoft.Data.Sqlite;

namespace Velmora.Server;

/// <summary>A damaged database file that was replaced.</summary>
/// <param name="DamagedFile">Where the damaged file is now.</param>
/// <param name="BackupTime">
/// When the backup was made that has replaced the damaged file. Null if there was no backup, so the database is empty.
/// </param>
public sealed record Damage(string DamagedFile, DateTime? BackupTime);

/// <summary>A SQLite file, with a backup copy beside it in case it is damaged.</summary>
sealed class SqliteFile(string file, string connectionString)
{
    const int Corrupt = 11, NoDatabase = 26;

    static readonly TimeSpan backupInterval = TimeSpan.FromHours(6);

    string BackupPath => file + ".copy";

    /// <summary>Renames a damaged file, and puts the backup copy in its place.</summary>
    public async Task<Damage?> RestoreIfDamaged()
    {
        if (!File.Exists(file) || await IsIntact(connectionString)) return null;
        SqliteConnection.ClearAllPools();
        string backupConnectionString = new SqliteConnectionStringBuilder { DataSource = BackupPath,
            Pooling = false }.ToString();
        bool hasBackup = File.Exists(BackupPath) && await IsIntact(backupConnectionString);
        string newFile = file + ".restored";
        if (hasBackup) File.Copy(BackupPath, newFile, overwrite: true);
        string damagedFile = $"{file}.damaged-{DateTime.Now:yyyyMMdd-HHmmss}";
        foreach (string suffix in (string[])["-wal", "-shm"])
            if (File.Exists(file + suffix)) File.Move(file + suffix, damagedFile + suffix);
        if (!hasBackup)
        {
            File.Move(file, damagedFile);
            return new(damagedFile, null);
        }
        // In one step. If the server were killed without a file in this place, the next start would create an empty
        // database.
        File.Replace(newFile, file, damagedFile);
        return new(damagedFile, File.GetLastWriteTime(BackupPath));
    }

    /// <summary>Creates the file and its folder if they don't exist.</summary>
    public void Create()
    {
        Directory.CreateDirectory(Path.GetDirectoryName(file)!);
        CreatePrivate(file);
    }

    /// <summary>
    /// Creates an empty file that only its owner can read, because the database contains private messages. SQLite fills
    /// it, and gives the same permissions to the files beside it. Errors are ignored, because SQLite then reports them.
    /// </summary>
    static void CreatePrivate(string file)
    {
        if (File.Exists(file)) return;
        var options = new FileStreamOptions { Mode = FileMode.CreateNew, Access = FileAccess.Write };
        if (!OperatingSystem.IsWindows()) options.UnixCreateMode = UnixFileMode.UserRead | UnixFileMode.UserWrite;
        try { new FileStream(file, options).Dispose(); }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException) { }
    }

    static async Task<bool> IsIntact(string connectionString)
    {
        try
        {
            await using var connection = new SqliteConnection(connectionString);
            await connection.OpenAsync();
            return await connection.ExecuteScalarAsync<string>("pragma quick_check(1)") == "ok";
        }
        catch (SqliteException exception) when (exception.SqliteErrorCode is Corrupt or NoDatabase) { return false; }
    }

    /// <summary>Free bytes that must remain after a copy, because players continue to write.</summary>
    const long MinFreeBytes = 256 << 20;

    /// <summary>
    /// Makes a backup copy. If the disk has too little space or the copy fails, the earlier copy stays and the partial
    /// one is deleted.
    /// </summary>
    public async Task BackUp()
    {
        // A backup may be dated in the future if the clock was wrong, so compare the absolute age.
        if (File.Exists(BackupPath))
        {
            var age = DateTime.UtcNow - File.GetLastWriteTimeUtc(BackupPath);
            if (age.Duration() < backupInterval) return;
        }
        string next = BackupPath + ".next";
        File.Delete(next);
        long size = new[] { file, file + "-wal" }.Where(File.Exists).Sum(part => new FileInfo(part).Length);
        long needed = size + MinFreeBytes;
        long free = new DriveInfo(Path.GetDirectoryName(file)!).AvailableFreeSpace;
        if (free < needed)
            throw new IOException($"the backup needs {needed >> 20} MB, but only {free >> 20} MB are free");
        CreatePrivate(next);
        await using var connection = new SqliteConnection(connectionString);
        await connection.OpenAsync();
        try { await connection.ExecuteAsync("vacuum into @next", new { next }); }
        catch (SqliteException)                     // such as a full disk
        {
            File.Delete(next);
            throw;
        }
        File.Move(next, BackupPath, overwrite: true);
    }
}
