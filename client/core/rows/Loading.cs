namespace Velmora.Client.Core;

/// <summary>
/// Loads all of the player's rows, and those shared by all players, in a single request after sign-in.
/// </summary>
public partial class TapDataStorage
{
    List<Row> globalRows = [];

    /// <returns>false if there was no response, or if another player has signed in since the request</returns>
    public async Task<bool> LoadAll()
    {
        string accountId = Player.ObjectId;
        var user = Player.CurrentUser;
        int reconnectCount = DataRefresher.Instance.BeginReload();
        var previousRows = Array.ConvertAll(rowCaches, static row => row.Latest);
        Cloud.Connection.Subscribe<RowsNotice>(OnRowsChanged);
        var snapshot = await TryRequestIfSignedIn(() => Cloud.Connection.Request(new LoadPlayer()));
        if (snapshot == null || accountId != Player.ObjectId || !ReferenceEquals(user, Player.CurrentUser))
            return false;
        DateTimeUtil.UseServerTime(snapshot.Now);
        globalRows = [.. snapshot.Everybodys.Select(static row => new Row(row))];
        foreach (var (cache, previousRow) in rowCaches.Zip(previousRows))
        {
            var rows = cache.IsGlobal ? snapshot.Everybodys : snapshot.Own;
            var newRow = rows.FirstOrDefault(row => row.Class == cache.Class);
            cache.Apply(newRow != null ? new(newRow) : null, previousRow);
        }
        SetTiers(GetGlobalRows(RankLevel.Class));
        await Cloud.RunAndLogErrors(() =>
            Task.WhenAll(rowCaches.Where(static row => !row.IsGlobal)
                .Select(static row => row.UnsyncedSettings.Sync())));
        if (!ReferenceEquals(user, Player.CurrentUser)) return false;
        if (Player.SignedInAt == default) Player.SignedInAt = snapshot.Now;
        DataRefresher.Instance.CompleteReload(reconnectCount);
        return true;
    }

    void OnRowsChanged(RowsNotice notice)
    {
        if (notice.Player == Player.ObjectId) unappliedRows.AddRange(notice.Rows);
        ApplyReceivedRows();
    }

    /// <summary>
    /// Today's tasks. Tasks of a day that has ended since the player signed in stay until their
    /// rewards are claimed. Null until the tasks have loaded.
    /// </summary>
    public DC? Tasks
    {
        get
        {
            if (GetGlobalRows(TaskCatalogue.Class).FirstOrDefault()?.As<TaskCatalogue>() is not { } catalogue)
                return null;
            var progress = GetOwn<DailyTaskProgress>();
            var card = GetOwn<MonthlyCard>();
            var now = DateTimeUtil.GetBeiJingTime();
            string lastDay = progress.SwitchTo(Beijing.FormatDay(now)).lastDay;
            bool isLastDayClaimable = lastDay != ""
                && string.CompareOrdinal(lastDay, Beijing.FormatDay(Beijing.FromUtc(Player.SignedInAt))) >= 0
                && string.CompareOrdinal(lastDay, progress.day) < 0;
            if (isLastDayClaimable)
            {
                var lastDayTasks = DailyTasks.Read(progress, catalogue, card, now, lastDay);
                if (lastDayTasks.challenges.Exists(static task => task.IsWaiting)) return lastDayTasks;
            }
            return DailyTasks.Read(progress, catalogue, card, now);
        }
    }

    /// <summary>
    /// Returns rows that are shared by all players, such as prices. Empty until the player's data have been loaded.
    /// </summary>
    public IEnumerable<Row> GetGlobalRows(string className) => globalRows.Where(row => row.Class == className);

    /// <summary>
    /// Returns the player's record of this type, including changes that the server hasn't confirmed yet.
    /// </summary>
    public T GetOwn<T>() where T : class, IRow, new() => GetCache<T>().GetData<T>();

    /// <summary>Returns the player's row as the server has sent it; null if there is none.</summary>
    public Row? GetOwn(string className) => rowCaches.First(row => row.Class == className).Latest;
}
