namespace Velmora.Client.Core;

/// <summary>The player has come in: the server has made his rows, and tells all of them at once, with what belongs to everybody.</summary>
public partial class TapDataStorage
{
    List<Row> everybodys = [];

    /// <returns>false: there was no answer, or somebody else is here by now</returns>
    public async Task<bool> ComeIn()
    {
        string who = Player.ObjectId;
        var (user, asked) = (Player.CurrentUser, Almanac.Instance.Ask());
        if (await If(() => Cloud.Connection.Ask(new ComeIn())) is not { } here || who != Player.ObjectId || !ReferenceEquals(user, Player.CurrentUser))
            return false;
        DateTimeUtil.Follow(here.Now);
        everybodys = [.. here.Everybodys.Select(static row => new Row(row))];
        foreach (var rows in all)
            rows.Take((rows.IsGlobal ? here.Everybodys : here.Own).FirstOrDefault(row => row.Class == rows.Class) is { } row ? new(row) : null);
        Tiers = [.. Everybodys(Tier.Class).Select(static row => row.As<Tier>()).OrderBy(static tier => tier.level)];
        await Cloud.Alone(() => Task.WhenAll(all.Where(static rows => !rows.IsGlobal).Select(static rows => rows.Choices.CatchUp(rows.Mine))));
        if (!ReferenceEquals(user, Player.CurrentUser)) return false;
        if (Player.Begun == default) Player.Begun = here.Now;
        Almanac.Instance.Begin(asked);
        return true;
    }

    /// <summary>
    /// The day's, as they are now. One that has ended since he signed in stays until he has taken what it had for him. Null: nobody knows
    /// them yet.
    /// </summary>
    public DC? Tasks
    {
        get
        {
            if (Everybodys(TaskCatalogue.Class).FirstOrDefault()?.As<TaskCatalogue>() is not { } catalogue) return null;
            var (own, card, now) = (Own<TodaysTasks>(), Own<MonthlyCard>(), DateTimeUtil.GetBeiJingTime());
            string last = own.At(Beijing.Day(now)).lastDay;
            bool wasHere = last != "" && string.CompareOrdinal(last, Beijing.Day(Beijing.Time(Player.Begun))) >= 0 && string.CompareOrdinal(last, own.day) < 0;
            return wasHere && DailyTasks.Read(own, catalogue, card, now, last) is var before && before.challenges.Exists(static task => task.IsWaiting)
                ? before : DailyTasks.Read(own, catalogue, card, now);
        }
    }

    /// <summary>Rows that belong to everybody, such as prices. None before the player has come in.</summary>
    public IEnumerable<Row> Everybodys(string className) => everybodys.Where(row => row.Class == className);

    /// <summary>What the player has of a kind, and what he has chosen since.</summary>
    public T Own<T>() where T : class, IRow, new() => Of<T>().Held<T>();

    /// <summary>The player's own row, as far as this device knows; null: he has none.</summary>
    public Row? Own(string className) => all.First(rows => rows.Class == className).Mine;
}
