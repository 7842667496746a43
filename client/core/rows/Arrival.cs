namespace Velmora.Client.Core;

/// <summary>Loads all of the player's rows, and those shared by all players, in a single request after sign-in.</summary>
public partial class TapDataStorage
{
    List<Row> globalRows = [];

    /// <returns>false if there was no response, or if another player has signed in meanwhile</returns>
    public async Task<bool> LoadAll()
    {
        string accountId = Player.ObjectId;
        var (user, asked, before) = (Player.CurrentUser, DataRefresher.Instance.BeginReload(), Array.ConvertAll(all, static row => row.Mine));
        Cloud.Connection.Subscribe<RowsNotice>(OnRowsChanged);
        if (await If(() => Cloud.Connection.Request(new ComeIn())) is not { } here || accountId != Player.ObjectId
            || !ReferenceEquals(user, Player.CurrentUser))
            return false;
        DateTimeUtil.Follow(here.Now);
        globalRows = [.. here.Everybodys.Select(static row => new Row(row))];
        foreach (var (held, known) in all.Zip(before))
            held.Take((held.IsGlobal ? here.Everybodys : here.Own).FirstOrDefault(row => row.Class == held.Class) is { } row ? new(row) : null, known);
        Tiers = [.. GetGlobalRows(RankLevel.Class).Select(static row => row.As<RankLevel>()).OrderBy(static tier => tier.level)];
        await Cloud.RunAndLogErrors(() => Task.WhenAll(all.Where(static row => !row.IsGlobal).Select(static row => row.Choices.Sync())));
        if (!ReferenceEquals(user, Player.CurrentUser)) return false;
        if (Player.SignedInAt == default) Player.SignedInAt = here.Now;
        DataRefresher.Instance.CompleteReload(asked);
        return true;
    }

    void OnRowsChanged(RowsNotice changed)
    {
        if (changed.Player == Player.ObjectId) sent.AddRange(changed.Rows);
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
            if (GetGlobalRows(TaskCatalogue.Class).FirstOrDefault()?.As<TaskCatalogue>() is not { } catalogue) return null;
            var (own, card, now) = (GetOwn<DailyTaskProgress>(), GetOwn<MonthlyCard>(), DateTimeUtil.GetBeiJingTime());
            string last = own.SwitchTo(Beijing.FormatDay(now)).lastDay;
            bool wasHere = last != "" && string.CompareOrdinal(last, Beijing.FormatDay(Beijing.FromUtc(Player.SignedInAt))) >= 0
                && string.CompareOrdinal(last, own.day) < 0;
            return wasHere && DailyTasks.Read(own, catalogue, card, now, last) is var before && before.challenges.Exists(static task => task.IsWaiting)
                ? before : DailyTasks.Read(own, catalogue, card, now);
        }
    }

    /// <summary>Returns rows that are shared by all players, such as prices. Empty until the player's data have loaded.</summary>
    public IEnumerable<Row> GetGlobalRows(string className) => globalRows.Where(row => row.Class == className);

    /// <summary>Returns the player's record of this type, including changes that the server hasn't confirmed yet.</summary>
    public T GetOwn<T>() where T : class, IRow, new() => Of<T>().Held<T>();

    /// <summary>Returns the player's row as the server has sent it; null if there is none.</summary>
    public Row? GetOwn(string className) => all.First(row => row.Class == className).Mine;
}
