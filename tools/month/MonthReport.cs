namespace Velmora.Tools;

/// <summary>What a month was like for one player.</summary>
sealed class MonthReport
{
    // ---- how he lives

    /// <summary>A day.</summary>
    public int Matches { get; set; }

    /// <summary>Buys vouchers.</summary>
    public bool Pays { get; set; }

    // ---- what he got

    /// <summary>On which he was there.</summary>
    public int Days { get; set; }

    /// <summary>Without those in letters, and those that he paid for.</summary>
    public long Coins { get; set; }

    /// <summary>0: none yet.</summary>
    public int FirstHero { get; set; }
    public int HeroesAfterWeek { get; set; }
    public int Heroes { get; set; }

    /// <summary>Bought for coins.</summary>
    public int Skins { get; set; }
    public int Season { get; set; }
    public int Level { get; set; }
    public int Chests { get; set; }
    public PetLife Pet { get; set; } = new();

    // ---- others

    /// <summary>Matches, and the people whom he met there.</summary>
    public int Played { get; set; }
    public int Met { get; set; }

    /// <summary>With coins in them, which he took.</summary>
    public int Letters { get; set; }

    /// <summary>What he said to friends, and what they said to him, each with its conversation and number there.</summary>
    public HashSet<string> Written { get; set; } = [];
    public HashSet<string> Heard { get; set; } = [];

    /// <summary>Numbers on his pages that were held against the server's books, and days that ended while he played.</summary>
    public int Compared { get; set; }
    public int Midnights { get; set; }

    // ---- what went wrong

    /// <summary>Requests that never arrived, and answers that didn't.</summary>
    public int Astray { get; set; }

    /// <summary>How often he couldn't know whether a command was carried out.</summary>
    public int Doubts { get; set; }

    /// <summary>What he had to try again, such as a search for a match.</summary>
    public List<string> Lost { get; set; } = [];

    /// <summary>Balances that aren't what he was told.</summary>
    public List<string> Faults { get; set; } = [];
}
