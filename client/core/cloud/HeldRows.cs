namespace Velmora.Client.Core;

/// <summary>
/// The player's row of one class, or the one for everybody, which is kept in memory once it was read; others' rows are asked for each time.
/// It tells apart that there is no row and that nobody knows: only the first lets a new row be made.
/// </summary>
sealed class HeldRows(string className)
{
    readonly Dictionary<string, Row?> rows = [];
    readonly PlayersRows others = new(className);
    Task line = Task.CompletedTask;
    int session, changes, reads, newest;
    bool wasRead;

    public string Class => className;

    /// <summary>What is a matter of taste in the player's own row.</summary>
    public Choices Choices => field ??= new(this);

    /// <summary>How the server hears of them, where players don't write the row themselves.</summary>
    public Func<Fields, Task>? Choose { get; init; }

    /// <summary>The same for all players.</summary>
    public bool IsGlobal { get; init; }

    /// <summary>Nobody may ask for it: the player's own comes with what he does.</summary>
    public bool IsTold { get; init; }

    /// <summary>Remembers, too, who has no row.</summary>
    public bool HoldsMissing { get; init; }

    /// <summary>When two reads overlap, the first answer stays.</summary>
    public bool KeepsFirst { get; init; }

    /// <summary>Hears each new state of the player's own row.</summary>
    public Action<Row>? Changed { get; init; }

    /// <summary>The last read of the player's row got no answer: perhaps there is one.</summary>
    public bool HasFailed { get; private set; }

    string Own => IsGlobal ? "" : UserManager.Instance.ObjectId;

    public Row? Mine => rows.GetValueOrDefault(Own);

    /// <summary>Whether the player has such a row, and what stands in it.</summary>
    public bool IsKnown => wasRead || Mine != null;

    /// <summary>How often the player's own row has changed.</summary>
    public int News { get; private set; }

    (Row? Row, object Held)? own;

    /// <summary>He has chosen something, or it was refused: from now on it says so.</summary>
    public void Renew()
    {
        own = null;
        News++;
    }

    /// <summary>What the player's own row holds, and what he has chosen since. Who has no row yet has what a new one holds.</summary>
    public T Held<T>() where T : class, IRow, new()
    {
        if (own is { } known && known.Row == Mine) return (T)known.Held;
        var row = Mine?.Copy() ?? Row.Empty(className);
        Choices.Lay(row);
        own = (Mine, row.As<T>());
        return (T)own.Value.Held;
    }

    /// <summary>A read row, the held one if there is one. Null: there is none.</summary>
    /// <param name="player">none or an empty one: who is signed in</param>
    public async Task<Row?> Read(string? player = null, bool isFresh = false)
    {
        if (IsTold) return Mine;
        if (!string.IsNullOrEmpty(player) && player != Own) return await others.Find(player);               // his may be another one by now
        if (!isFresh && rows.TryGetValue(Own, out var held))
        {
            HasFailed = false;
            return held;
        }
        int asked = session, known = changes, turn = ++reads;
        Row? row;
        try { row = await ReadOwn(); }
        catch (CloudException refusal)
        {
            if (refusal.MayPass && asked == session && !HasFailed) _ = Fail();
            throw;
        }
        if (asked != session) return row;
        (HasFailed, wasRead) = (false, true);
        if (turn < newest) return Mine;                                         // a later question has its answer already
        newest = turn;
        if (known != changes && Mine is { } own && !(row?.UpdatedAt >= own.UpdatedAt)) return own;          // he has changed it meanwhile
        if (row == null && !HoldsMissing) rows.Remove(Own);
        else if (isFresh || !KeepsFirst || !rows.ContainsKey(Own)) rows[Own] = row;
        Tell(row);
        return row;
    }

    /// <summary>
    /// What is in memory from an earlier read is good again as soon as the server answers: otherwise a hero that is paid for
    /// much later wouldn't be written down. Without one, whoever needs the row has to read it.
    /// </summary>
    async Task Fail()
    {
        HasFailed = true;
        int asked = session;
        if (!wasRead) return;
        await Retry.Later(async () =>
        {
            await Read(isFresh: true);
            return true;
        }, () => HasFailed && asked == session);
    }

    async Task<Row?> ReadOwn()
    {
        var search = new Search(className) { Limit = 1 };
        var found = await Cloud.Connection.Ask(new FindRows(IsGlobal ? search : search.Where("userId", Own)));
        return found.Length > 0 ? new(found[0]) : null;
    }

    /// <summary>Writes into the own row. A missing one is made.</summary>
    public Task<Row?> Write(Fields set) => Save(new(className) { Set = set, First = [] }, Own);

    public async Task<Row?> Save(Change change, string player)
    {
        int asked = session;
        var saved = (await Cloud.Connection.Ask(new SaveRows(change)))[0];
        var row = saved == null ? null : new Row(saved);
        if (row != null && asked == session) Hold(player, row);
        return row;
    }

    /// <summary>The server has told it by itself, or that there is none. What was changed meanwhile is newer.</summary>
    public void Take(Row? row)
    {
        (HasFailed, wasRead) = (false, true);
        if (Mine is { } own && !(row?.UpdatedAt >= own.UpdatedAt)) return;
        if (row == null && !HoldsMissing) rows.Remove(Own);
        else rows[Own] = row;
        changes++;
        Tell(row);
    }

    void Tell(Row? row)
    {
        News++;
        if (row != null) Changed?.Invoke(row);
    }

    public void Hold(string player, Row? row)
    {
        rows[player] = row;
        if (player != Own) return;
        changes++;
        Tell(row);
    }

    /// <summary>All changes asked for so far are through.</summary>
    public Task Settled => line;

    /// <summary>Changes of a class run one after the other, in the order in which they were asked for.</summary>
    public async Task<T> InLine<T>(Func<Task<T>> change)
    {
        var (before, mine, who) = (line, new TaskCompletionSource(TaskCreationOptions.RunContinuationsAsynchronously), UserManager.Instance.ObjectId);
        line = mine.Task;
        try
        {
            await before;
            return who == UserManager.Instance.ObjectId ? await change() : throw new CloudException(Refused.NotSignedIn, "the player has signed out");
        }
        finally { mine.SetResult(); }
    }

    /// <summary>Forgets everything, also what is still on its way.</summary>
    public void Clear()
    {
        rows.Clear();
        others.Clear();
        Choices.Clear();
        own = null;
        HasFailed = wasRead = false;
        session++;
    }
}
