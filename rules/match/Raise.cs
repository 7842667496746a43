namespace Velmora.Rules;

/// <summary>Adds tickets to the pot of a ladder match. Only tickets that were paid this way count.</summary>
/// <param name="Match">the match ID</param>
public sealed record Raise([MaxSize(MaxSize.Id)] string Match, [MaxSize(1_000_000)] int Amount)
    : IChange<ActionResult<bool>>;
