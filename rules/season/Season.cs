namespace Velmora.Rules;

/// <summary>A season of the season pass. It lasts three months, in UTC.</summary>
/// <param name="Id">from 1</param>
public readonly record struct Season(int Id, DateTime Start, DateTime End)
{
    const int Months = 3;

    static readonly DateTime firstStart = new(2024, 8, 15, 0, 0, 0, DateTimeKind.Utc);

    /// <summary>Returns the current season. A time before the first season belongs to the first season.</summary>
    public static Season At(DateTime time)
    {
        int id = 1;
        while (firstStart.AddMonths(id * Months) <= time) id++;
        return new(id, firstStart.AddMonths((id - 1) * Months), firstStart.AddMonths(id * Months));
    }

    /// <summary>Returns the season with this end, which is how players' rows identify it.</summary>
    public static Season EndingAt(DateTime end) => At(end.AddTicks(-1));

    /// <summary>Returns the week, from 1. The last days of a season can be its 13th and 14th week.</summary>
    public int WeekAt(DateTime time) => (int)(time - Start).TotalDays / 7 + 1;
}
