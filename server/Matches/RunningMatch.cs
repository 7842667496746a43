using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// A match that is running, or has ended recently. The owner of the row is the key of the match's room.
/// </summary>
/// <param name="Machine">
/// The server that runs the match, see <see cref="Database.RunId"/>. Empty until a server has started the match.
/// </param>
/// <param name="Host">The address at which clients reach that server.</param>
/// <param name="Config">
/// The settings, as the program with which the match began writes them. Other versions may be unable to read them.
/// </param>
/// <param name="Seats">By slot.</param>
/// <param name="Rules">The fingerprint of the match's rules.</param>
/// <param name="Moves">
/// How often the match has moved to another server. A server that runs the match with a lower number closes it there.
/// </param>
/// <param name="People">The serialized players by slot, for the first tick.</param>
/// <param name="IsDecided">
/// A team has won, or the match was called off. Players may not have left the match yet.
/// </param>
/// <param name="IsLost">
/// The match can't have a result, for example because the server can't simulate it. Its players can finish it, but it
/// counts for nobody.
/// </param>
/// <param name="IsOver">All players have left.</param>
/// <param name="Room">The ID of the room in which the match began.</param>
/// <param name="Mode">Null for matches of older servers.</param>
sealed record RunningMatch(string Machine, string Host, int Port, byte[] Key, byte[] Config, MatchSeat[] Seats,
    string Rules = "", int Moves = 0,
    byte[][]? People = null, bool IsDecided = false, bool IsOver = false, bool IsLost = false,
    Guid Room = default, MatchModeType? Mode = null) : IRow
{
    public static string Class => "_Match";

    /// <summary>
    /// Returns whether the match is being played. False if it has been decided, or if its server has left the cluster.
    /// </summary>
    public bool IsRunning(Silo silo) => this is { IsOver: false, IsDecided: false } && silo.IsListed(Machine);

    public int GetSlot(string player) => Array.FindIndex(Seats, seat => seat.Player == player);
}
