namespace Velmora.Tools;

/// <summary>The experiences of a player in the pet home so far.</summary>
sealed class PetLife
{
    /// <summary>The cat's level at the end of each day, as the client shows it.</summary>
    public List<int> Levels { get; init; } = [];
    public HashSet<int> Stories { get; init; } = [];
    public int Home { get; set; }
    public int Finds { get; set; }
    public int Rolls { get; set; }

    /// <summary>Number of days on which the player saw nothing new.</summary>
    public int DullDays { get; set; }

    /// <summary>Number of such days in a row, up to the last day.</summary>
    public int Dull { get; set; }

    /// <summary>Highest number of such days in a row.</summary>
    public int MaxDullTime { get; set; }

    /// <summary>Records the results of a day.</summary>
    public void Close(bool isNew, int level, int home, int finds)
    {
        Levels.Add(level);
        Home = home;
        Finds = finds;
        Dull = isNew ? 0 : Dull + 1;
        if (!isNew) DullDays++;
        MaxDullTime = Math.Max(MaxDullTime, Dull);
    }
}
