using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>From a match back to those with whom the player came.</summary>
/// <param name="LineUp">all who searched together</param>
/// <param name="Late">those of them who didn't confirm the match: they may not stay in the room</param>
/// <param name="SearchesAgain">strangers weren't ready: the search goes on</param>
public sealed record WayBack(MatchModeType Mode, string TeamRoom, string[] LineUp, string[] Late, bool SearchesAgain);
