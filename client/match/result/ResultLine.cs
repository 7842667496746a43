namespace Velmora.Client.Match;

/// <summary>A player's row in the results of a match.</summary>
/// <param name="IsOwn">whether this is the player whose results are shown</param>
/// <param name="IsTeamMate">whether the player is on the same team as that player</param>
/// <param name="IsWinner">whether the player's team has won</param>
public sealed record ResultLine(PlayerInfo Player, bool IsOwn, bool IsTeamMate, bool IsWinner)
{
    /// <summary>Drawing of the hero in its skin; "" for the hero without a skin.</summary>
    public string Look { get; init; } = "";

    /// <summary>Whether the player can be added as a friend.</summary>
    public bool IsStranger { get; init; }

    /// <summary>Whether the player can be reported.</summary>
    public bool IsReportable { get; init; }

    /// <summary>Tickets that the player has won or lost in a ladder match; null for other matches.</summary>
    public int? Tickets { get; init; }

    /// <summary>The player's score, truncated to one decimal.</summary>
    public string Score => Numbers.FormatDecimal(MathF.Truncate(Player.score * 10) / 10, "0.0");
}

/// <summary>The results of a match.</summary>
/// <param name="Left">the team on the left; a fourth player on either side isn't shown</param>
/// <param name="UpperText">
/// the upper text at the top left: when the match was played or, in the history, its mode and duration
/// </param>
/// <param name="LowerText">
/// the lower text at the top left: the duration or, in the history, when the match was played
/// </param>
public sealed record ResultSheet(bool IsWin, string KillsLeft, string KillsRight, string UpperText, string LowerText,
    IReadOnlyList<ResultLine> Left, IReadOnlyList<ResultLine> Right);
