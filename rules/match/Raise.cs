namespace Velmora.Rules;

/// <summary>Puts more of his tickets into the pot of a ladder match. What was paid so counts there, and nothing else that anybody says.</summary>
/// <param name="Match">its id</param>
public sealed record Raise([Most(Most.Id)] string Match, [Most(1_000_000)] int Amount) : IChange<Done<bool>>;
