namespace Velmora.Client.Core;

/// <summary>The player has come in: the server has made his rows, and tells all of them at once, with what belongs to everybody.</summary>
public partial class TapDataStorage
{
    List<Row> everybodys = [];

    /// <returns>false: there was no answer, or somebody else is here by now</returns>
    public async Task<bool> ComeIn()
    {
        string who = Player.ObjectId;
        var user = Player.CurrentUser;
        if (await If(() => Cloud.Connection.Ask(new ComeIn())) is not { } here || who != Player.ObjectId || !ReferenceEquals(user, Player.CurrentUser))
            return false;
        DateTimeUtil.Follow(here.Now);
        everybodys = [.. here.Everybodys.Select(static row => new Row(row))];
        foreach (var rows in all)
            rows.Take((rows.IsGlobal ? here.Everybodys : here.Own).FirstOrDefault(row => row.Class == rows.Class) is { } row ? new(row) : null);
        Tiers = [.. Everybodys(Tier.Class).Select(static row => row.As<Tier>()).OrderBy(static tier => tier.level)];
        await Cloud.Alone(() => Task.WhenAll(all.Where(static rows => !rows.IsGlobal).Select(static rows => rows.Choices.CatchUp(rows.Mine))));
        if (!ReferenceEquals(user, Player.CurrentUser)) return false;
        if (Player.SeasonAtStart == 0) Player.SeasonAtStart = Player.Season.seasonId;
        Almanac.Instance.Begin();
        return true;
    }

    /// <summary>The day's, as they are now; null: nobody knows them yet.</summary>
    public DC? Tasks => Everybodys(TaskCatalogue.Class).FirstOrDefault() is { } catalogue
        ? DailyTasks.Read(Own<TodaysTasks>(), catalogue.As<TaskCatalogue>(), Own<MonthlyCard>(), DateTimeUtil.GetBeiJingTime()) : null;

    /// <summary>Rows that belong to everybody, such as prices. None before the player has come in.</summary>
    public IEnumerable<Row> Everybodys(string className) => everybodys.Where(row => row.Class == className);

    /// <summary>What the player has of a kind, and what he has chosen since.</summary>
    public T Own<T>() where T : class, IRow, new() => Of<T>().Held<T>();

    /// <summary>The player's own row, as far as this device knows; null: he has none.</summary>
    public Row? Own(string className) => all.First(rows => rows.Class == className).Mine;
}
