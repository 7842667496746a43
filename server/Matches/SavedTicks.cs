using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The ticks of a running match on the disk. Each second adds a signed piece. If the server is killed while it writes,
/// the last piece may be incomplete, but the earlier ones are valid. Tasks on other threads access the file one after
/// the other, so no match waits for the disk.
/// </summary>
/// <param name="gone">Called when this server no longer writes to the file.</param>
sealed class SavedTicks(string file, Action gone, DependencyMonitor disk)
{
    const int AtOnce = RelayPackets.TicksPerSecond, HeaderBytes = 4 + 4 + RelayPackets.SignatureBytes;

    readonly Lock turn = new();
    Task last = Task.CompletedTask;
    SignedTicks? known;
    int queuedTicks;                      // how many of the ticks have been queued for writing
    FileStream? stream;
    long end;
    bool isOver;

    /// <summary>Ticks that couldn't be written yet, and how many came before them.</summary>
    byte[] unwritten = [];
    int unwrittenFrom;

    /// <summary>Call it after each tick.</summary>
    public void Add(SignedTicks closed)
    {
        if (closed != known) (known, queuedTicks) = (closed, 0);
        if (closed.Log.Count - queuedTicks >= AtOnce) Add();
    }

    void Add()
    {
        int before = queuedTicks;
        int count = known!.Log.Count;
        queuedTicks = count;
        byte[] newTicks = known.Log.Between(before, count).ToArray();
        byte[] signature = known.Signature(count).ToArray();
        Enqueue(() => Write(before, newTicks, signature));
    }

    /// <summary>
    /// Returns whether no other server on this machine uses the file. The server that runs a match keeps its file open.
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
        byte[] all = new byte[stream!.Length];
        stream.Position = 0;
        stream.ReadExactly(all);
        known = Read(rules, key, all, out end);
        queuedTicks = known?.Log.Count ?? 0;
        return known;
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
        if (known?.Log.Count > queuedTicks) Add();
        return Enqueue(() =>
        {
            Release();
            return true;
        });
    }

    void Release()
    {
        isOver = true;
        stream?.Dispose();
        stream = null;
        gone();
    }

    Task<T?> Enqueue<T>(Func<T?> step)
    {
        lock (turn)
        {
            var next = last.ContinueWith(_ => RunStep(step), TaskScheduler.Default);
            last = next;
            return next;
        }
    }

    T? RunStep<T>(Func<T?> step)
    {
        try { return isOver ? default : step(); }
        catch (Exception exception) when (exception is IOException or UnauthorizedAccessException)
        {
            disk.ReportMissing(exception.Message + ". If this server ends, its matches are lost");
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

    bool Write(int before, byte[] newTicks, byte[] signature)
    {
        if (unwritten.Length == 0 || before == 0) (unwrittenFrom, unwritten) = (before, newTicks);
        else unwritten = [.. unwritten, .. newTicks];
        Open(FileMode.OpenOrCreate);
        byte[] piece = [.. BitConverter.GetBytes(unwrittenFrom), .. BitConverter.GetBytes(unwritten.Length),
            .. signature, .. unwritten];
        RandomAccess.Write(stream!.SafeFileHandle, piece, end);
        end += piece.Length;
        unwritten = [];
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
        SignedTicks? read = null;
        int position = 0;
        while (position + HeaderBytes <= pieces.Length)
        {
            int from = BitConverter.ToInt32(pieces[position..]);
            int length = BitConverter.ToInt32(pieces[(position + 4)..]);
            if (length < 0 || length > pieces.Length - position - HeaderBytes) break;
            var grown = from == 0 ? new(rules, key) : read;
            if (grown == null || grown.Log.Count != from) break;
            var signature = pieces.Slice(position + 8, RelayPackets.SignatureBytes);
            var ticks = pieces.Slice(position + HeaderBytes, length);
            if (!grown.Add(signature, ticks)) return Read(rules, key, pieces[..position], out end);
            read = grown;
            position += HeaderBytes + length;
        }
        end = position;
        return read;
    }
}
