using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The ticks of a running match on the disk. Each second adds a signed piece. If the server is killed while it writes,
/// the last piece may be incomplete, but the earlier ones are valid. Tasks on other threads access the file one after
/// the other, so no match waits for the disk.
/// </summary>
/// <param name="onReleased">Called when this server no longer writes to the file.</param>
sealed class SavedTicks(string file, Action onReleased, DependencyMonitor disk)
{
    const int TicksPerPiece = RelayPackets.TicksPerSecond, HeaderBytes = 4 + 4 + RelayPackets.SignatureBytes;

    readonly Lock queueLock = new();
    Task lastTask = Task.CompletedTask;
    SignedTicks? signedTicks;
    int queuedTicks;                      // how many of the ticks have been queued for writing
    FileStream? stream;
    long fileEnd;
    bool isReleased;

    /// <summary>Ticks that couldn't be written yet, and how many came before them.</summary>
    byte[] unwrittenTicks = [];
    int firstUnwrittenTick;

    /// <summary>Call it after each tick.</summary>
    public void Add(SignedTicks ticks)
    {
        // The match has just begun, or has continued from ticks that a player had. Then all ticks are written again.
        if (ticks != signedTicks)
        {
            signedTicks = ticks;
            queuedTicks = 0;
        }
        if (ticks.Log.Count - queuedTicks >= TicksPerPiece) QueueNewTicks();
    }

    void QueueNewTicks()
    {
        int firstTick = queuedTicks;
        int count = signedTicks!.Log.Count;
        queuedTicks = count;
        byte[] newTicks = signedTicks.Log.Between(firstTick, count).ToArray();
        byte[] signature = signedTicks.GetSignature(count).ToArray();
        Enqueue(() => Write(firstTick, newTicks, signature));
    }

    /// <summary>
    /// Returns whether the file exists and no other server on this machine uses it. The server that runs a match keeps
    /// its file open.
    /// </summary>
    public Task<bool> IsFree() => Enqueue(() =>
    {
        try { return Open(FileMode.Open); }
        catch (IOException) { return false; }
    });

    /// <summary>Returns the valid ticks, or null if nothing of this match is saved.</summary>
    public Task<SignedTicks?> Read(GameRules rules, byte[] key) => Enqueue(() =>
    {
        if (!Open(FileMode.Open)) return null;
        byte[] bytes = new byte[stream!.Length];
        stream.Position = 0;
        stream.ReadExactly(bytes);
        signedTicks = Read(rules, key, bytes, out fileEnd);
        queuedTicks = signedTicks?.Log.Count ?? 0;
        return signedTicks;
    });

    /// <summary>Deletes the file, because the match has a result or continues on another server.</summary>
    public void Delete() => Enqueue(() =>
    {
        Release();
        // A match that players refused at once has no file, and perhaps no folder.
        if (File.Exists(file)) File.Delete(file);
        return true;
    });

    /// <summary>
    /// Saves the remaining ticks and closes the file. The server that continues the match may need them, because
    /// players who have seen the end may have left. Nothing can be saved afterwards.
    /// </summary>
    public Task Close()
    {
        if (signedTicks?.Log.Count > queuedTicks) QueueNewTicks();
        return Enqueue(() =>
        {
            Release();
            return true;
        });
    }

    void Release()
    {
        isReleased = true;
        stream?.Dispose();
        stream = null;
        onReleased();
    }

    Task<T?> Enqueue<T>(Func<T?> action)
    {
        lock (queueLock)
        {
            var task = lastTask.ContinueWith(_ => RunOrReport(action), TaskScheduler.Default);
            lastTask = task;
            return task;
        }
    }

    T? RunOrReport<T>(Func<T?> action)
    {
        try { return isReleased ? default : action(); }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException)
        {
            disk.ReportFailure(exception.Message + ". If this server ends, its matches are lost");
            return default;
        }
    }

    bool Open(FileMode mode)
    {
        if (stream != null) return true;
        if (mode == FileMode.Open && !File.Exists(file)) return false;
        Directory.CreateDirectory(Path.GetDirectoryName(file)!);
        stream = new(file, mode, FileAccess.ReadWrite, FileShare.None, bufferSize: 0);
        return true;
    }

    bool Write(int firstTick, byte[] newTicks, byte[] signature)
    {
        if (unwrittenTicks.Length == 0 || firstTick == 0) (firstUnwrittenTick, unwrittenTicks) = (firstTick, newTicks);
        else unwrittenTicks = [.. unwrittenTicks, .. newTicks];
        Open(FileMode.OpenOrCreate);
        byte[] piece = [.. BitConverter.GetBytes(firstUnwrittenTick), .. BitConverter.GetBytes(unwrittenTicks.Length),
            .. signature, .. unwrittenTicks];
        RandomAccess.Write(stream!.SafeFileHandle, piece, fileEnd);
        fileEnd += piece.Length;
        unwrittenTicks = [];
        disk.ReportAvailable();
        return true;
    }

    /// <summary>
    /// Reads the valid pieces. A piece that begins with the first tick replaces all earlier pieces, because the match
    /// has then continued from ticks that players had.
    /// </summary>
    /// <param name="end">The end of the valid pieces.</param>
    static SignedTicks? Read(GameRules rules, byte[] key, ReadOnlySpan<byte> pieces, out long end)
    {
        SignedTicks? validTicks = null;
        int position = 0;
        while (position + HeaderBytes <= pieces.Length)
        {
            int firstTick = BitConverter.ToInt32(pieces[position..]);
            int length = BitConverter.ToInt32(pieces[(position + 4)..]);
            if (length < 0 || length > pieces.Length - position - HeaderBytes) break;
            var extendedTicks = firstTick == 0 ? new(rules, key) : validTicks;
            if (extendedTicks == null || extendedTicks.Log.Count != firstTick) break;
            var signature = pieces.Slice(position + 8, RelayPackets.SignatureBytes);
            var ticks = pieces.Slice(position + HeaderBytes, length);
            // The invalid piece is already in extendedTicks. Read again without it.
            if (!extendedTicks.Add(signature, ticks)) return Read(rules, key, pieces[..position], out end);
            validTicks = extendedTicks;
            position += HeaderBytes + length;
        }
        end = position;
        return validTicks;
    }
}
