namespace Velmora.Client.Core;

/// <summary>
/// The player's row of one class, or the one that all players share. The server sends it when the player comes in and whenever it changes; the
/// newest version is held here.
/// </summary>
sealed class HeldRow(string className)
{
    Task line = Task.CompletedTask;
    (Row? Row, object Held)? own;

    public string Class => className;

    /// <summary>Other players' rows of this class. They are requested each time, because they aren't sent.</summary>
    public PlayersRows Others { get; } = new(className);

    /// <summary>The player's choices in matters of taste.</summary>
    public UnsyncedFields Choices => field ??= new(this);

    /// <summary>Sends the choices where players don't write the row themselves.</summary>
    public Func<Fields, Task>? Choose { get; init; }

    /// <summary>All players share this row.</summary>
    public bool IsGlobal { get; init; }

    /// <summary>Runs with each new version.</summary>
    public Action<Row>? Changed { get; init; }

    /// <summary>Null: the player has none, or <see cref="IsKnown"/> is false.</summary>
    public Row? Mine { get; private set; }

    /// <summary>The server has said whether the player has such a row.</summary>
    public bool IsKnown { get; private set; }

    /// <summary>How often the row has changed.</summary>
    public int News { get; private set; }

    /// <summary>A choice was made or refused: the next <see cref="Held{T}"/> shows it.</summary>
    public void Renew()
    {
        own = null;
        News++;
    }

    /// <summary>The row with the player's latest choices. If there is none, the values of a new one.</summary>
    public T Held<T>() where T : class, IRow, new()
    {
        if (own is { } known && known.Row == Mine) return (T)known.Held;
        var row = Mine?.Copy() ?? Row.Empty(className);
        Choices.ApplyTo(row);
        own = (Mine, row.As<T>());
        return (T)own.Value.Held;
    }

    /// <summary>Takes a version that the server has sent. An older one changes nothing.</summary>
    public void Take(Row row)
    {
        if (Mine is not { } held || row.UpdatedAt > held.UpdatedAt) Put(row);
    }

    /// <summary>
    /// Takes the response to a request for this row. It holds even if it is older, as after a restored backup, unless another version has come since
    /// the request.
    /// </summary>
    /// <param name="before">the version that was held at the request</param>
    public void Take(Row? row, Row? before)
    {
        if (Mine == before) Put(row);
        else if (row != null) Take(row);
    }

    /// <summary>Replaces the held version.</summary>
    public void Put(Row? row)
    {
        (Mine, IsKnown) = (row, true);
        News++;
        if (row != null) Changed?.Invoke(row);
    }

    /// <summary>Requests the row. That is only necessary before the player has come in, and after a sign that something was missed.</summary>
    public async Task<Row?> Ask()
    {
        var (player, before) = (UserManager.Instance.CurrentUser, Mine);
        var search = new RowQuery(className) { Limit = 1 };
        var found = await Cloud.Connection.Request(new FindRows(IsGlobal ? search : search.Where("userId", UserManager.Instance.ObjectId)));
        if (ReferenceEquals(player, UserManager.Instance.CurrentUser)) Take(found.Length > 0 ? new(found[0]) : null, before);
        return Mine;
    }

    /// <summary>Writes into the player's row, or creates it.</summary>
    public async Task<Row?> Write(Fields set)
    {
        var player = UserManager.Instance.CurrentUser;
        var saved = await Cloud.Connection.Request(new SaveRows(new RowChange(className) { Set = set, InitialFields = [] }));
        if (saved[0] is { } row && ReferenceEquals(player, UserManager.Instance.CurrentUser)) Take(new(row));
        return Mine;
    }

    /// <summary>Completes when all changes requested so far have their responses.</summary>
    public Task Settled => line;

    /// <summary>Runs the changes of a class one after the other, in the order of the calls.</summary>
    public async Task<T> InLine<T>(Func<Task<T>> change)
    {
        var (before, mine, player) = (line, new TaskCompletionSource(TaskCreationOptions.RunContinuationsAsynchronously), UserManager.Instance.ObjectId);
        line = mine.Task;
        try
        {
            await before;
            return player == UserManager.Instance.ObjectId ? await change() : throw new CloudException(CloudError.NotSignedIn, "the player has signed out");
        }
        finally { mine.SetResult(); }
    }

    /// <summary>Forgets the player.</summary>
    public void Clear()
    {
        (Mine, IsKnown, own) = (null, false, null);
        Others.Clear();
        Choices.Clear();
    }
}
