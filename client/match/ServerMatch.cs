using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Joins a match on the server. All players of a room join the same match.</summary>
public static class ServerMatch
{
    /// <summary>
    /// Returns the ID by which the server stores the match's result; empty for matches on this device.
    /// </summary>
    public static string IdOf(Session? session) =>
        session is RelaySession { Link: NetworkLink link } ? link.Ticket.Match : "";

    /// <summary>Connects to a match that the player may enter.</summary>
    public static async Task<Session> Open(EnterMatch match)
    {
        var link = await NetworkLink.Enter(Cloud.Connection, match, new MatchRules());
        int[] localSlots = link.Ticket.Slot < 0 ? [] : [link.Ticket.Slot];
        try
        {
            return new RelaySession(link, GameData.Content.NewMatch, localSlots);
        }
        catch (InvalidDataException)
        {
            link.Dispose();
            throw;
        }
    }
}
