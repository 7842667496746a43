namespace Velmora.Tools;

/// <summary>The experiences of a player in the pet home so far.</summary>
sealed class PetLife
{
    /// <summary>The cat's level at the end of each day, as the client shows it.</summary>
    public List<int> Levels { get; init; } = [];
    public HashSet<int> Stories { get; init; } = [];
    public int HomeLevel { get; set; }
    public int Finds { get; set; }
    public int Rolls { get; set; }

    /// <summary>Number of days on which the player saw nothing new.</summary>
    public int DullDays { get; set; }

    /// <summary>Number of such days in a row, up to the last day.</summary>
    public int DullDaysInRow { get; set; }

    /// <summary>Highest number of such days in a row.</summary>
    public int MaxDullDaysInRow { get; set; }

    /// <summary>Records the results of a day.</summary>
    public void RecordDay(bool hadNews, int level, int homeLevel, int finds)
    {
        Levels.Add(level);
        HomeLevel = homeLevel;
        Finds = finds;
        DullDaysInRow = hadNews ? 0 : DullDaysInRow + 1;
        if (!hadNews) DullDays++;
        MaxDullDaysInRow = Math.Max(MaxDullDaysInRow, DullDaysInRow);
    }
}
