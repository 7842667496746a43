namespace Velmora.Online;

/// <summary>The board from its top.</summary>
public sealed record ReadBoard([Most(1_000_000)] int Skip, [Most(1_000_000)] int Limit) : IRequest<RankingRow[]>
{
    /// <summary>So many an answer has at most, and so many are listed.</summary>
    public const int Top = 200;
}

/// <summary>Only these players, ranked among themselves.</summary>
public sealed record ReadGroup([Most(500, Each = Most.Id)] string[] Players) : IRequest<RankingRow[]>;

/// <summary>One player's place on the whole board; nothing when he has none.</summary>
public sealed record ReadPlace([Most(Most.Id)] string Player) : IRequest<RankingRow[]>;

/// <param name="Rank">0 is the first</param>
public sealed record RankingRow(int Rank, User User, double Value, Dictionary<string, double> Statistics);
