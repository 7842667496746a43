using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>How a player returns from a match to the team room of their friends.</summary>
/// <param name="UnreadyPlayers">the account IDs of friends who didn't confirm the match and must leave the room</param>
/// <param name="SearchesAgain">whether the friends search again, because only other players didn't confirm</param>
public sealed record ReturnPlan(MatchModeType Mode, string TeamRoom, string[] UnreadyPlayers, bool SearchesAgain);
