namespace Velmora.Client.Core;

/// <summary>
/// The player's records on the server. Get methods read a row and cache it. Set, Update and Save methods write single
/// entries of settings. Only <see cref="Execute{T}(PlayerAction{T})"/> changes what the player owns.
/// </summary>
public sealed partial class TapDataStorage
{
    static readonly PerGame<TapDataStorage> instance = new(static () => new());

    /// <summary>The classes whose rows have special behaviour.</summary>
    static RowCache[] SpecialRows =>
    [
        new(Account.Class) { Changed = static _ => ShowBalances() },
        new(Experience.Class) { Changed = static _ => PlayerLevel.OnRecordChanged() },
        new(HeirloomInventory.Class) { SendSettings = static pages => Instance.SetPages(pages) },
        new(SeasonPass.Class) { Changed = static _ => Player.Season.UpdateTo(DateTimeUtil.GetWorldTime(),
            Random.Shared) },
        new(SignInRewards.Class) { IsGlobal = true },
        new(Prices.Class) { IsGlobal = true }
    ];

    /// <summary>The names of all kinds of rows in the rules.</summary>
    static readonly string[] classNames = [.. typeof(Account).Assembly.GetTypes()
        .Where(static type => type.IsAssignableTo(typeof(IRow)) && !type.IsAbstract)
        .Select(static type => (string)type.GetProperty(nameof(IRow.Class))!.GetValue(null)!).Distinct()];

    /// <summary>The player's rows, one for each class.</summary>
    internal readonly RowCache[] rowCaches =
        [.. SpecialRows.UnionBy(classNames.Select(static name => new RowCache(name)), static row => row.Class)];

    /// <summary>Rows that the server has sent, but that <see cref="ApplyReceivedRows"/> hasn't applied yet.</summary>
    readonly List<RowData> unappliedRows = [];

    public static TapDataStorage Instance => instance.Value;

    static UserManager Player => UserManager.Instance;
    static bool IsSignedIn => Player.ObjectId.Length > 0;

    /// <summary>Returns whether the client knows the player's row of this class, or knows that there is none.</summary>
    public bool IsKnown<T>() where T : IRow => GetCache<T>().IsKnown;

    /// <summary>Increases whenever one of the player's rows or the prices change.</summary>
    public int ChangeCount => rowCaches.Sum(static row => row.ChangeCount);

    /// <summary>
    /// Clears everything that belongs to the player. The ranks stay, because they are the same for all players.
    /// </summary>
    public void ClearMemoryData()
    {
        foreach (var row in rowCaches) row.Clear();
        unappliedRows.Clear();
    }

    /// <summary>Whether the player has changed settings that the server hasn't received.</summary>
    internal bool HasUnsentChanges => Array.Exists(rowCaches, static row => row.UnsyncedSettings.HasFields);

    /// <summary>Completes when all changes requested so far have their responses, or have failed.</summary>
    public Task WaitForWrites() => Task.WhenAll([pendingResults, .. rowCaches.Select(static row => row.LastChange)]);

    /// <summary>
    /// Applies rows that another device or the server has changed. Does nothing while this device waits for a response,
    /// and during a match, so that the result page shows the rewards first.
    /// </summary>
    internal void ApplyReceivedRows()
    {
        if (unappliedRows.Count == 0 || !IsKnown<Account>() || RunningMatches.Current != null
            || !Array.TrueForAll(rowCaches, static row => row.LastChange.IsCompleted)) return;
        RowData[] versions = [.. unappliedRows];
        unappliedRows.Clear();
        ApplyVersions(versions);
    }

    // ---- internals

    void ApplyVersions(IEnumerable<RowData?> versions)
    {
        foreach (var row in versions)
            if (row != null) Array.Find(rowCaches, cache => cache.Class == row.Class)?.Apply(new(row));
    }

    RowCache GetCache<T>() where T : IRow => rowCaches.First(static row => row.Class == T.Class);

    /// <param name="player">null or empty for the signed-in player</param>
    async Task<Row?> Read<T>(string? player) where T : IRow
    {
        if (!string.IsNullOrEmpty(player) && player != Player.ObjectId)
            return await GetCache<T>().OtherPlayersRows.Find(player);
        ApplyReceivedRows();
        return GetCache<T>() is { IsKnown: true } cache ? cache.Latest : await GetCache<T>().Request();
    }

    async Task<T?> Get<T>(string? player = null) where T : class, IRow, new() =>
        (await TryRequestIfSignedIn(() => Read<T>(player)))?.As<T>();

    /// <summary>Returns the response; the default value if nobody is signed in or the server refuses.</summary>
    static async Task<T?> TryRequestIfSignedIn<T>(Func<Task<T>> request) =>
        IsSignedIn ? await Cloud.TryRequest(request) : default;

    /// <summary>
    /// Saves settings in the player's row. They apply at once, even before the sign-in is complete.
    /// </summary>
    /// <param name="app">
    /// shows a message if the server rejects the change; null for none. Without a response, the change is sent again
    /// </param>
    public Task SaveFields<T>(Fields fields, App? app = null) where T : IRow
    {
        if (!IsSignedIn && LoginManager.Instance is not { HasPlayer: true }) return Task.CompletedTask;
        return Cloud.RunAndLogErrors(async () =>
        {
            try { await GetCache<T>().UnsyncedSettings.Set(fields); }
            catch (CloudException exception) when (app != null && !exception.IsTransient)
            {
                MessagesUI.ShowToast(app, ErrorTexts.GetMessage(exception.Code));
                throw;
            }
        });
    }

    /// <summary>Creates fields that change single entries of a map. All other entries stay as they are.</summary>
    static Fields Entries<T>(string map, Dictionary<string, T>? entries) =>
        new((entries ?? []).Select(entry => KeyValuePair.Create($"{map}/{entry.Key}", CloudJson.Write(entry.Value))));

    static async Task<Row?> Find(string className, string id) =>
        await Cloud.Connection.Request(new GetRow(className, id)) is { } row ? new(row) : null;

    /// <summary>Requests one page after the other, until all rows or the maximum number of rows have arrived.</summary>
    /// <param name="request">creates the request for the page after the row with this ID, or for the first page</param>
    static async Task<List<Row>> ListAll(Func<string?, IRequest<RowData[]>> request, int maxRows = int.MaxValue)
    {
        var rows = new List<Row>();
        RowData[] page;
        do
        {
            page = await Cloud.Connection.Request(request(rows.LastOrDefault()?.Id));
            rows.AddRange(page.Select(static row => new Row(row)));
        } while (page.Length == RowPage.Length && rows.Count < maxRows);
        return [.. rows.Take(maxRows)];
    }
}
