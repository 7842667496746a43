namespace Velmora.Client.Match;

/// <summary>One player's line in the numbers of a match that has just ended, or of one long ago.</summary>
/// <param name="IsOwn">the line belongs to whose numbers these are</param>
/// <param name="IsMate">it is one of his team</param>
/// <param name="IsWinner">his team has won</param>
public sealed record ResultLine(PlayerInfo Player, bool IsOwn, bool IsMate, bool IsWinner)
{
    /// <summary>His hero as he looked; "": as the hero usually does.</summary>
    public string Look { get; init; } = "";

    /// <summary>He can be asked to be a friend.</summary>
    public bool IsStranger { get; init; }

    /// <summary>He can be reported.</summary>
    public bool IsReportable { get; init; }

    /// <summary>What a ladder match has brought him; null: it wasn't one.</summary>
    public int? Cash { get; init; }

    /// <summary>Cut, not rounded, to one decimal.</summary>
    public string Score => Numbers.Exact(MathF.Truncate(Player.score * 10) / 10, "0.0");
}

/// <summary>The numbers of a match.</summary>
/// <param name="Left">the team on the left; as on the right, a fourth has no place</param>
/// <param name="Above">the upper line at the top left</param>
public sealed record ResultSheet(bool IsWin, string KillsLeft, string KillsRight, string Above, string Below,
    IReadOnlyList<ResultLine> Left, IReadOnlyList<ResultLine> Right);
