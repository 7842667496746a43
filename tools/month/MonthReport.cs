namespace Velmora.Tools;

/// <summary>What a month was like for one player.</summary>
sealed class MonthReport
{
    /// <summary>A day.</summary>
    public int Matches { get; set; }

    /// <summary>On which he was there.</summary>
    public int Days { get; set; }
    public long Coins { get; set; }

    /// <summary>0: none yet.</summary>
    public int FirstHero { get; set; }
    public int HeroesAfterWeek { get; set; }
    public int Heroes { get; set; }
    public int Skins { get; set; }
    public int Season { get; set; }
    public int Level { get; set; }
    public int Chests { get; set; }

    /// <summary>His cat's level at the end of each day.</summary>
    public List<int> Cat { get; set; } = [];
    public int Home { get; set; }
    public int Stories { get; set; }
    public int Finds { get; set; }
    public int Rolls { get; set; }

    /// <summary>How often he couldn't know whether a command was carried out.</summary>
    public int Doubts { get; set; }

    /// <summary>Balances that aren't what he was told.</summary>
    public List<string> Faults { get; set; } = [];
}
