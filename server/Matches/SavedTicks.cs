using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// The ticks of a running match on the disk: each second adds a piece, which is signed. A kill may cut off the last one, and
/// then the others hold. Whatever touches the file happens in one line, beside the relays.
/// </summary>
/// <param name="gone">nobody here writes there any more</param>
sealed class SavedTicks(string file, Action gone, Need disk)
{
    const int AtOnce = RelayPackets.TicksPerSecond, Head = 4 + 4 + RelayPackets.SignatureBytes;

    readonly Lock turn = new();
    Task last = Task.CompletedTask;
    SignedTicks? known;
    int given;                      // of those that are known
    FileStream? stream;
    long end;
    bool isOver;

    /// <summary>What the disk hasn't taken, and the tick after which that begins.</summary>
    byte[] rest = [];
    int from;

    /// <summary>Call it after each tick.</summary>
    public void Add(SignedTicks closed)
    {
        if (closed != known) (known, given) = (closed, 0);
        if (closed.Log.Count - given >= AtOnce) Add();
    }

    void Add()
    {
        int count = known!.Log.Count, before = given;
        given = count;
        byte[] news = known.Log.Between(before, count).ToArray(), signature = known.Signature(count).ToArray();
        Then(() => Write(before, news, signature));
    }

    /// <summary>Whoever has the file open runs the match: that may be another server on this machine.</summary>
    public Task<bool> IsFree() => Then(() =>
    {
        try { return Open(FileMode.Open); }
        catch (IOException) { return false; }
    });

    /// <summary>As far as it holds. Null: nothing of this match lies here.</summary>
    public Task<SignedTicks?> Read(GameRules rules, byte[] key) => Then(() =>
    {
        if (!Open(FileMode.Open)) return null;
        byte[] all = new byte[stream!.Length];
        stream.Position = 0;
        stream.ReadExactly(all);
        known = Read(rules, key, all, out end);
        given = known?.Log.Count ?? 0;
        return known;
    });

    /// <summary>It is judged, or goes on elsewhere.</summary>
    public void Delete() => Then(() =>
    {
        Leave();
        if (File.Exists(file)) File.Delete(file);               // one that was declined at once has none, nor a folder
        return true;
    });

    /// <summary>It waits for the next server, with its last tick: who has seen in it that he has won may have gone home. No more may come.</summary>
    public Task Close()
    {
        if (known?.Log.Count > given) Add();
        return Then(() =>
        {
            Leave();
            return true;
        });
    }

    void Leave()
    {
        isOver = true;
        stream?.Dispose();
        stream = null;
        gone();
    }

    Task<T?> Then<T>(Func<T?> step)
    {
        lock (turn)
        {
            var next = last.ContinueWith(_ => Try(step), TaskScheduler.Default);
            last = next;
            return next;
        }
    }

    T? Try<T>(Func<T?> step)
    {
        try { return isOver ? default : step(); }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException)
        {
            disk.Misses(fault.Message + ". Matches wouldn't outlive this server");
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

    bool Write(int before, byte[] news, byte[] signature)
    {
        if (rest.Length == 0 || before == 0) (from, rest) = (before, news);
        else rest = [.. rest, .. news];
        Open(FileMode.OpenOrCreate);
        byte[] piece = [.. BitConverter.GetBytes(from), .. BitConverter.GetBytes(rest.Length), .. signature, .. rest];
        RandomAccess.Write(stream!.SafeFileHandle, piece, end);
        end += piece.Length;
        rest = [];
        disk.Has();
        return true;
    }

    /// <summary>A piece that begins with the first tick takes the place of all before it: the match has gone on from what others knew.</summary>
    /// <param name="end">of what holds</param>
    static SignedTicks? Read(GameRules rules, byte[] key, ReadOnlySpan<byte> pieces, out long end)
    {
        SignedTicks? read = null;
        int at = 0;
        for (int next; at + Head <= pieces.Length; at = next)
        {
            int from = BitConverter.ToInt32(pieces[at..]), length = BitConverter.ToInt32(pieces[(at + 4)..]);
            if (length < 0 || length > pieces.Length - at - Head) break;
            next = at + Head + length;
            var grown = from == 0 ? new(rules, key) : read;
            if (grown == null || grown.Log.Count != from) break;
            if (!grown.Add(pieces.Slice(at + 8, RelayPackets.SignatureBytes), pieces[(at + Head)..next])) return Read(rules, key, pieces[..at], out end);
            read = grown;
        }
        end = at;
        return read;
    }
}
