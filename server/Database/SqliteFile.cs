using Dapper;
using Microsoft.Data.Sqlite;
using Velmora.Running;

namespace Velmora.Server;

/// <summary>A database file that was damaged or missing, and has been replaced.</summary>
/// <param name="DamagedFile">Where the damaged file is now; null if it was missing or empty.</param>
/// <param name="BackupTime">
/// When the backup was made that has replaced the file. Null if there was no backup, so the database is empty.
/// </param>
public sealed record Damage(string? DamagedFile, DateTime? BackupTime);

/// <summary>
/// A SQLite file, with a backup copy beside it in case it is damaged or lost. The copy is never replaced by a database
/// that contains less.
/// </summary>
sealed class SqliteFile(string file, string connectionString) : IDisposable
{
    const int Corrupt = 11, NoDatabase = 26;

    public static bool IsDamage(Exception exception) =>
        exception is SqliteException { SqliteErrorCode: Corrupt or NoDatabase };

    static readonly TimeSpan backupInterval = TimeSpan.FromHours(6);

    string BackupPath => file + ".copy";

    enum Content { None, Damaged, Intact }

    /// <summary>
    /// A backup copy that is newer than the database, because the operator has restored an older one. It was renamed,
    /// and can still be restored. Otherwise null.
    /// </summary>
    public string? NewerBackup { get; private set; }

    /// <summary>Puts the backup copy in the place of a database file that is damaged, missing or empty.</summary>
    /// <returns>Null if the file is intact, or if it is new.</returns>
    public async Task<Damage?> Repair()
    {
        var content = await Inspect(file, connectionString);
        string timestamp = $"{DateTime.Now:yyyyMMdd-HHmmss}";
        if (content == Content.Intact)
        {
            if (await CountBackups(BackupPath) > await CountBackups(file)) NewerBackup = SetBackupAside(timestamp);
            return null;
        }
        SqliteConnection.ClearAllPools();
        var backupContent = await Inspect(BackupPath, GetConnectionString(BackupPath));
        if (content == Content.None && backupContent == Content.None) return null;
        // A computer without a battery may have the same time after each start.
        string damagedFile = FileReplacement.FindFreeName($"{file}.damaged-{timestamp}");
        string newFile = file + ".restored";
        if (backupContent == Content.Intact) File.Copy(BackupPath, newFile, overwrite: true);
        // Experts may be able to read parts of it.
        else if (backupContent == Content.Damaged) SetBackupAside($"damaged-{timestamp}");
        foreach (string suffix in (string[])["-wal", "-shm"])
            if (File.Exists(file + suffix)) File.Move(file + suffix, damagedFile + suffix);
        CreatePrivate(file);
        // Replace the file in one step. If the server were killed while there is no file, nobody would know that it was
        // damaged.
        if (backupContent == Content.Intact) FileReplacement.Commit(newFile, file, damagedFile);
        else File.Move(file, damagedFile);
        if (content == Content.None) File.Delete(damagedFile);
        return new(content == Content.None ? null : damagedFile,
            backupContent == Content.Intact ? File.GetLastWriteTime(BackupPath) : null);
    }

    string SetBackupAside(string suffix)
    {
        string newPath = FileReplacement.FindFreeName($"{BackupPath}-{suffix}");
        File.Move(BackupPath, newPath);
        return newPath;
    }

    /// <summary>A file that the server keeps open while it uses the database.</summary>
    FileStream? reservation;

    /// <summary>Reserves the database for this server until <see cref="Dispose"/>.</summary>
    /// <returns>False if another server uses it. Operators' commands don't count.</returns>
    public bool Reserve()
    {
        string path = file + ".lock";
        try
        {
            reservation ??= new(path, GetPrivateOptions(FileMode.OpenOrCreate, FileOptions.DeleteOnClose));
            return true;
        }
        catch (IOException) { return !File.Exists(path); }                     // without the file, the disk is full
        catch (UnauthorizedAccessException) { return true; }
    }

    public void Dispose() => reservation?.Dispose();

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
        try { new FileStream(file, GetPrivateOptions(FileMode.CreateNew)).Dispose(); }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException) { }
    }

    /// <summary>Returns options for a file that only this user can read, and only this program can open.</summary>
    static FileStreamOptions GetPrivateOptions(FileMode mode, FileOptions options = FileOptions.None)
    {
        var streamOptions = new FileStreamOptions
        {
            Mode = mode, Access = FileAccess.Write, Share = FileShare.None, Options = options
        };
        if (!OperatingSystem.IsWindows()) streamOptions.UnixCreateMode = UnixFileMode.UserRead | UnixFileMode.UserWrite;
        return streamOptions;
    }

    static string GetConnectionString(string path) => new SqliteConnectionStringBuilder
    {
        DataSource = path, Mode = SqliteOpenMode.ReadWrite, Pooling = false
    }.ToString();

    static async Task<Content> Inspect(string path, string connectionString)
    {
        // Don't let SQLite open an empty file, because it would delete the changes that are stored beside it.
        if (!File.Exists(path) || new FileInfo(path).Length == 0) return Content.None;
        ReadAhead(path);
        try
        {
            await using var connection = new SqliteConnection(connectionString);
            await connection.OpenAsync();
            if (!await IsIntact(connection)) return Content.Damaged;
            return await connection.ExecuteScalarAsync<int>("select count(*) from sqlite_master") == 0
                ? Content.None : Content.Intact;
        }
        catch (SqliteException exception) when (IsDamage(exception)) { return Content.Damaged; }
    }

    static async Task<bool> IsIntact(SqliteConnection connection) =>
        await connection.ExecuteScalarAsync<string>("pragma quick_check(1)") == "ok";

    /// <summary>
    /// Reads a file once from its beginning to its end, if it fits into memory. The check reads it in another order,
    /// which takes ten times as long if the file isn't in memory, for example after a reboot.
    /// </summary>
    static void ReadAhead(string path)
    {
        if (new FileInfo(path).Length > GC.GetGCMemoryInfo().TotalAvailableMemoryBytes / 2) return;
        try
        {
            using var stream = new FileStream(path, FileMode.Open, FileAccess.Read,
                FileShare.ReadWrite | FileShare.Delete, bufferSize: 1 << 20, FileOptions.SequentialScan);
            stream.CopyTo(Stream.Null, 1 << 20);
        }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException)
        {
            // SQLite reports the error.
        }
    }

    /// <summary>
    /// Returns how many backups of a database had been made when this file was current. Of two files of the same
    /// database, the one with more is newer. Returns 0 if the file can't be read, because the server works without a
    /// backup copy. The copy may belong to another user who once started the server.
    /// </summary>
    static async Task<long> CountBackups(string path)
    {
        if (!File.Exists(path)) return 0;
        try
        {
            await using var connection = new SqliteConnection(GetConnectionString(path));
            await connection.OpenAsync();
            return await connection.ExecuteScalarAsync<long>("pragma user_version");
        }
        catch (SqliteException) { return 0; }
    }

    /// <summary>
    /// Returns how many free bytes must remain after a copy, because players continue to write. The small database of a
    /// single player needs little.
    /// </summary>
    static long GetReservedBytes(long databaseSize) => Math.Min(10 * databaseSize, 256 << 20);

    /// <summary>
    /// Makes a backup copy. If the disk has too little space or the copy fails, the earlier copy stays and the partial
    /// one is deleted.
    /// </summary>
    public async Task BackUp()
    {
        // Another server that uses the database makes the copy. Both would write to the same temporary file.
        if (!Reserve()) return;
        // A backup may be dated in the future if the clock was wrong, so compare the absolute age.
        if (File.Exists(BackupPath))
        {
            var age = DateTime.UtcNow - File.GetLastWriteTimeUtc(BackupPath);
            if (age.Duration() < backupInterval) return;
        }
        string next = BackupPath + ".next";
        File.Delete(next);
        long size = new[] { file, file + "-wal" }.Where(File.Exists).Sum(part => new FileInfo(part).Length);
        long needed = size + GetReservedBytes(size);
        long free = new DriveInfo(Path.GetDirectoryName(file)!).AvailableFreeSpace;
        if (free < needed)
            throw new IOException($"the backup needs {needed >> 20} MB, but only {free >> 20} MB are free");
        CreatePrivate(next);
        await using var connection = new SqliteConnection(connectionString);
        await connection.OpenAsync();
        if (!await IsIntact(connection)) throw new SqliteException("the file is damaged", Corrupt);
        long backupCount = await connection.ExecuteScalarAsync<long>("pragma user_version");
        await connection.ExecuteAsync($"pragma user_version = {backupCount + 1}");
        try { await connection.ExecuteAsync("vacuum into @next", new { next }); }
        catch (SqliteException)                     // such as a full disk
        {
            File.Delete(next);
            throw;
        }
        FileReplacement.Commit(next, BackupPath);
    }
}
