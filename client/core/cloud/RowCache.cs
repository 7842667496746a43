namespace Velmora.Client.Core;

/// <summary>
/// Holds the newest version of one of the player's rows, or of a row that all players share. The server sends the row
/// after sign-in and whenever it changes.
/// </summary>
sealed class RowCache(string className)
{
    Task lastChange = Task.CompletedTask;
    (Row? Row, object Data)? cached;

    public string Class => className;

    /// <summary>Other players' rows of this class. The server sends them only on request.</summary>
    public OtherPlayersRows OtherPlayersRows { get; } = new(className);

    /// <summary>Settings that the player has changed and the server hasn't received yet.</summary>
    public UnsyncedFields UnsyncedSettings => field ??= new(this);

    /// <summary>
    /// Sends changed settings by a special request; null if clients may write rows of this class directly.
    /// </summary>
    public Func<Fields, Task>? SendSettings { get; init; }

    /// <summary>Whether all players share this row.</summary>
    public bool IsGlobal { get; init; }

    /// <summary>Called with each new version.</summary>
    public Action<Row>? Changed { get; init; }

    /// <summary>The newest version; null if the player has no such row, or if <see cref="IsKnown"/> is false.</summary>
    public Row? Latest { get; private set; }

    /// <summary>Whether the server has sent the row, or has said that there is none.</summary>
    public bool IsKnown { get; private set; }

    /// <summary>The number of changes so far.</summary>
    public int ChangeCount { get; private set; }

    /// <summary>Makes <see cref="GetData{T}"/> return a new object, because a setting was changed or refused.</summary>
    public void InvalidateData()
    {
        cached = null;
        ChangeCount++;
    }

    /// <summary>Returns the row with the player's latest settings, or the default values if there is no row.</summary>
    public T GetData<T>() where T : class, IRow, new()
    {
        if (cached is { } cachedRow && cachedRow.Row == Latest) return (T)cachedRow.Data;
        var row = Latest?.Copy() ?? Row.Empty(className);
        UnsyncedSettings.ApplyTo(row);
        cached = (Latest, row.As<T>());
        return (T)cached.Value.Data;
    }

    /// <summary>Applies a version that the server has sent, unless it is older than the current one.</summary>
    public void Apply(Row row)
    {
        if (Latest is not { } latestRow || row.UpdatedAt > latestRow.UpdatedAt) Replace(row);
    }

    /// <summary>
    /// Applies the response to a request for this row, unless another version has arrived since the request. The
    /// response may be older than the current version if the server's database was restored from a backup.
    /// </summary>
    /// <param name="rowAtRequest">the newest version at the time of the request</param>
    public void Apply(Row? row, Row? rowAtRequest)
    {
        if (Latest == rowAtRequest) Replace(row);
        else if (row != null) Apply(row);
    }

    /// <summary>Replaces <see cref="Latest"/>, even if the given version is older.</summary>
    public void Replace(Row? row)
    {
        Latest = row;
        IsKnown = true;
        ChangeCount++;
        if (row != null) Changed?.Invoke(row);
    }

    /// <summary>
    /// Requests the row. Only necessary before all rows have been loaded, or if the client may have missed a change.
    /// </summary>
    public async Task<Row?> Request()
    {
        var player = UserManager.Instance.CurrentUser;
        var rowAtRequest = Latest;
        string owner = IsGlobal ? GetPlayersRows.SharedByAll : UserManager.Instance.ObjectId;
        var rows = await Cloud.Connection.Request(new GetPlayersRows(className, owner));
        if (ReferenceEquals(player, UserManager.Instance.CurrentUser))
            Apply(rows.Length > 0 ? new(rows[0]) : null, rowAtRequest);
        return Latest;
    }

    /// <summary>Saves settings in the player's row, and creates the row if there is none.</summary>
    public async Task<Row?> Write(Fields settings)
    {
        var player = UserManager.Instance.CurrentUser;
        var saved = await Cloud.Connection.Request(new SaveSettings(className, settings));
        if (ReferenceEquals(player, UserManager.Instance.CurrentUser)) Apply(new(saved));
        return Latest;
    }

    /// <summary>Completes when all changes requested so far have their responses.</summary>
    public Task LastChange => lastChange;

    /// <summary>Runs changes of this row one after the other, in the order of the calls.</summary>
    public async Task<T> RunInOrder<T>(Func<Task<T>> change)
    {
        var previousChange = lastChange;
        string accountId = UserManager.Instance.ObjectId;
        var completion = new TaskCompletionSource(TaskCreationOptions.RunContinuationsAsynchronously);
        lastChange = completion.Task;
        try
        {
            await previousChange;
            if (accountId != UserManager.Instance.ObjectId)
                throw new CloudException(CloudError.NotSignedIn, "the player has signed out");
            return await change();
        }
        finally { completion.SetResult(); }
    }

    /// <summary>Clears the row, because the player has signed out.</summary>
    public void Clear()
    {
        Latest = null;
        IsKnown = false;
        cached = null;
        OtherPlayersRows.Clear();
        UnsyncedSettings.Clear();
    }
}
