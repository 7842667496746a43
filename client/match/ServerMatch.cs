using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Meets others in a match at the server: all who were in its room play the same one.</summary>
public static class ServerMatch
{
    /// <summary>By which its result is found; empty: it is played on this machine alone.</summary>
    public static string IdOf(Session? session) => session is RelaySession { Link: NetworkLink link } ? link.Ticket.Match : "";

    public static async Task<Session> Open(EnterMatch match)
    {
        var link = await NetworkLink.Enter(Cloud.Connection, match, new MatchRules());
        try { return new RelaySession(link, GameData.Content.NewMatch, link.Ticket.Slot < 0 ? [] : [link.Ticket.Slot]); }
        catch (InvalidDataException)
        {
            link.Dispose();
            throw;
        }
    }
}
