using Dapper;
using Microsoft.Data.Sqlite;

namespace Velmora.Server;

/// <summary>What a damaged file was replaced with.</summary>
/// <param name="Aside">where it lies now</param>
/// <param name="From">when the copy was made that serves now; null: there was none, and everybody starts anew</param>
public sealed record Damage(string Aside, DateTime? From);

/// <summary>A file with all that players have, and a copy beside it for the day on which it can't be read any more.</summary>
sealed class SavedFile(string file, string address)
{
    const int Corrupt = 11, NoDatabase = 26;

    static readonly TimeSpan copyAfter = TimeSpan.FromHours(6);

    string Copied => file + ".copy";

    /// <summary>Puts a damaged file aside and the copy in its place.</summary>
    public async Task<Damage?> Mend()
    {
        if (!File.Exists(file) || await IsWhole(address)) return null;
        SqliteConnection.ClearAllPools();
        string aside = $"{file}.damaged-{DateTime.Now:yyyyMMdd-HHmmss}";
        File.Move(file, aside);
        foreach (string rest in (string[])["-wal", "-shm"])
            if (File.Exists(file + rest)) File.Move(file + rest, aside + rest);
        if (!File.Exists(Copied) || !await IsWhole(new SqliteConnectionStringBuilder { DataSource = Copied, Pooling = false }.ToString()))
            return new(aside, null);
        var from = File.GetLastWriteTime(Copied);
        File.Copy(Copied, file);
        return new(aside, from);
    }

    static async Task<bool> IsWhole(string address)
    {
        try
        {
            await using var connection = new SqliteConnection(address);
            await connection.OpenAsync();
            return await connection.ExecuteScalarAsync<string>("pragma quick_check(1)") == "ok";
        }
        catch (SqliteException fault) when (fault.SqliteErrorCode is Corrupt or NoDatabase) { return false; }
    }

    /// <summary>Bytes that a copy leaves free: players write on.</summary>
    const long Spare = 256 << 20;

    /// <summary>A copy that doesn't fit, or breaks off, leaves the earlier one and nothing else.</summary>
    public async Task Copy()
    {
        // One from the future was made while the clock was wrong.
        if (File.Exists(Copied) && (DateTime.UtcNow - File.GetLastWriteTimeUtc(Copied)).Duration() < copyAfter) return;
        string next = Copied + ".next";
        File.Delete(next);
        long size = new[] { file, file + "-wal" }.Where(File.Exists).Sum(part => new FileInfo(part).Length),
            free = new DriveInfo(Path.GetDirectoryName(file)!).AvailableFreeSpace;
        if (free < size + Spare) throw new IOException($"it needs {size >> 20} MB, and of {free >> 20} MB that are free {Spare >> 20} MB stay so");
        await using var connection = new SqliteConnection(address);
        await connection.OpenAsync();
        try { await connection.ExecuteAsync("vacuum into @next", new { next }); }
        catch (SqliteException)                     // others have filled the disk meanwhile
        {
            File.Delete(next);
            throw;
        }
        File.Move(next, Copied, overwrite: true);
    }
}
