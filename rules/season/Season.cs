namespace Velmora.Rules;

/// <summary>A season of the pass: three months, by world time.</summary>
/// <param name="Id">from 1</param>
public readonly record struct Season(int Id, DateTime Start, DateTime End)
{
    const int Months = 3;

    static readonly DateTime first = new(2024, 8, 15, 0, 0, 0, DateTimeKind.Utc);

    /// <summary>Before the first season it is the first already.</summary>
    public static Season At(DateTime now)
    {
        int id = 1;
        while (first.AddMonths(id * Months) <= now) id++;
        return new(id, first.AddMonths((id - 1) * Months), first.AddMonths(id * Months));
    }

    /// <summary>By when it ends: what records keep.</summary>
    public static Season Ending(DateTime end) => At(end.AddTicks(-1));

    /// <summary>From 1. The last days of a season are its thirteenth and fourteenth week.</summary>
    public int WeekAt(DateTime now) => (int)(now - Start).TotalDays / 7 + 1;
}
