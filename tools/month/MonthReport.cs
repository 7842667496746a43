namespace Velmora.Tools;

/// <summary>The experiences of a player in a month.</summary>
sealed class MonthReport
{
    // ---- habits

    /// <summary>Matches per day.</summary>
    public int Matches { get; set; }

    /// <summary>Whether the player buys vouchers.</summary>
    public bool BuysVouchers { get; set; }

    // ---- progress

    /// <summary>Number of days on which the player was online.</summary>
    public int Days { get; set; }

    /// <summary>Coins from playing, without those from mail and purchases.</summary>
    public long Coins { get; set; }

    /// <summary>Day on which the player bought the first hero; 0 for none.</summary>
    public int FirstHeroDay { get; set; }
    public int HeroesAfterWeek { get; set; }
    public int Heroes { get; set; }

    /// <summary>Number of skins bought for coins.</summary>
    public int Skins { get; set; }
    public int SeasonLevel { get; set; }
    public int PlayerLevel { get; set; }
    public int Chests { get; set; }
    public PetLife Pet { get; set; } = new();

    // ---- other players

    /// <summary>Number of matches.</summary>
    public int MatchesPlayed { get; set; }

    /// <summary>Number of other players in all these matches, without bots.</summary>
    public int OtherPlayersMet { get; set; }

    /// <summary>Number of mails with coins that the player has claimed.</summary>
    public int ClaimedMails { get; set; }

    /// <summary>Messages to friends, each with its conversation and number.</summary>
    public HashSet<string> SentMessages { get; set; } = [];

    /// <summary>Messages from friends, each with its conversation and number.</summary>
    public HashSet<string> ReceivedMessages { get; set; } = [];

    /// <summary>Count of numbers on the player's screens that were compared with the server's data.</summary>
    public int ComparedNumbers { get; set; }

    /// <summary>Number of matches during which a day or a season ended.</summary>
    public int MatchesPastMidnight { get; set; }

    // ---- problems

    /// <summary>Number of requests and responses that were lost.</summary>
    public int LostMessages { get; set; }

    /// <summary>How often the player couldn't know whether the server had executed a request.</summary>
    public int UnknownOutcomes { get; set; }

    /// <summary>Actions that the player had to try again, such as a search for a match.</summary>
    public List<string> RepeatedActions { get; set; } = [];

    /// <summary>Differences between what the player was told and the server's data.</summary>
    public List<string> Errors { get; set; } = [];
}
