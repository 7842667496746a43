namespace Velmora.Server;

/// <summary>A match that runs, or has run lately. It belongs to its room.</summary>
/// <param name="Seats">by their slots</param>
/// <param name="Rules">the fingerprint of those that it is played by</param>
/// <param name="Moves">How often it has gone on elsewhere: who hears of it late knows what is newer.</param>
/// <param name="People">who sits there, by slots: the first tick says so</param>
/// <param name="IsDecided">somebody has won; the players may still look at that</param>
/// <param name="IsLost">nobody can judge it: it is played to its end, and counts for nobody</param>
/// <param name="IsOver">nobody is there any more</param>
/// <param name="Room">the id of the one in which it has begun</param>
sealed record RunningMatch(string Machine, string Host, int Port, byte[] Key, byte[] Config, MatchSeat[] Seats, string Rules = "", int Moves = 0,
    byte[][]? People = null, bool IsDecided = false, bool IsOver = false, bool IsLost = false, Guid Room = default) : IRow
{
    public static string Class => "_Match";

    public int SlotOf(string player) => Array.FindIndex(Seats, seat => seat.Player == player);
}
