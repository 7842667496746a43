using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>How a player returns from a match to the team room of their friends.</summary>
/// <param name="UnreadyPlayers">the accounts that didn't confirm the match; they must leave the room</param>
/// <param name="SearchesAgain">whether the search continues, because other players weren't ready</param>
public sealed record ReturnPlan(MatchModeType Mode, string TeamRoom, string[] UnreadyPlayers, bool SearchesAgain);
