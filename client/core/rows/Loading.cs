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
        string accountId = CurrentUser.ObjectId;
        var user = CurrentUser.CurrentUser;
        int eventCount = DataRefresher.Instance.BeginReload();
        var before = Array.ConvertAll(all, static row => row.Latest);
        Cloud.Connection.Subscribe<RowsNotice>(OnRowsChanged);
        var snapshot = await If(() => Cloud.Connection.Request(new LoadPlayer()));
        if (snapshot == null || accountId != CurrentUser.ObjectId || !ReferenceEquals(user, CurrentUser.CurrentUser))
            return false;
        DateTimeUtil.Follow(snapshot.Now);
        globalRows = [.. snapshot.Everybodys.Select(static row => new Row(row))];
        foreach (var (held, known) in all.Zip(before))
        {
            var rows = held.IsGlobal ? snapshot.Everybodys : snapshot.Own;
            var found = rows.FirstOrDefault(row => row.Class == held.Class);
            held.Apply(found != null ? new(found) : null, known);
        }
        SetTiers(GetGlobalRows(RankLevel.Class));
        await Cloud.RunAndLogErrors(() =>
            Task.WhenAll(all.Where(static row => !row.IsGlobal).Select(static row => row.UnsyncedSettings.Sync())));
        if (!ReferenceEquals(user, CurrentUser.CurrentUser)) return false;
        if (CurrentUser.SignedInAt == default) CurrentUser.SignedInAt = snapshot.Now;
        DataRefresher.Instance.CompleteReload(eventCount);
        return true;
    }

    void OnRowsChanged(RowsNotice changed)
    {
        if (changed.Player == CurrentUser.ObjectId) sent.AddRange(changed.Rows);
        Follow();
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
            string last = progress.SwitchTo(Beijing.FormatDay(now)).lastDay;
            bool wasHere = last != ""
                && string.CompareOrdinal(last, Beijing.FormatDay(Beijing.FromUtc(CurrentUser.SignedInAt))) >= 0
                && string.CompareOrdinal(last, progress.day) < 0;
            if (wasHere)
            {
                var before = DailyTasks.Read(progress, catalogue, card, now, last);
                if (before.challenges.Exists(static task => task.IsWaiting)) return before;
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
    public T GetOwn<T>() where T : class, IRow, new() => Of<T>().Held<T>();

    /// <summary>Returns the player's row as the server has sent it; null if there is none.</summary>
    public Row? GetOwn(string className) => all.First(row => row.Class == className).Latest;
}
