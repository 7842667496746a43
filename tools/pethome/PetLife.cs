namespace Velmora.Tools;

/// <summary>What a player has seen in his pet home so far.</summary>
sealed class PetLife
{
    /// <summary>His cat's, as shown, at the end of each day.</summary>
    public List<int> Levels { get; init; } = [];
    public HashSet<int> Stories { get; init; } = [];
    public int Home { get; set; }
    public int Finds { get; set; }
    public int Rolls { get; set; }

    /// <summary>Without anything new; in a row until now, and the longest.</summary>
    public int DullDays { get; set; }
    public int Dull { get; set; }
    public int LongestDull { get; set; }

    /// <summary>A day is over.</summary>
    public void Close(bool isNew, int level, int home, int finds)
    {
        Levels.Add(level);
        (Home, Finds, Dull) = (home, finds, isNew ? 0 : Dull + 1);
        if (!isNew) DullDays++;
        LongestDull = Math.Max(LongestDull, Dull);
    }
}
