namespace Velmora.Rules;

/// <summary>
/// Adds tickets to the pot of a ladder match. The pot only contains tickets that players have paid with this request.
/// </summary>
/// <param name="Match">the match ID</param>
public sealed record Raise([MaxSize(MaxSize.Id)] string Match, [MaxSize(1_000_000)] int Amount)
    : IChange<ActionResult<bool>>;
