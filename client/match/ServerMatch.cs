using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Meets others in a match at the server: whoever names the same one plays the same one.</summary>
public static class ServerMatch
{
    /// <summary>Seconds until the first tick, for those who load longer.</summary>
    const double Wait = .5;

    /// <summary>Whoever comes first brings the settings; all play by those.</summary>
    /// <param name="isKnown">he was in it: when it has ended meanwhile, no other one begins</param>
    public static async Task<Session> Open(string name, RuntimeConfig settings, int people, bool watches, bool isKnown = false)
    {
        var link = await NetworkLink.Enter(Cloud.Connection, new(name, isKnown ? null : new(settings.ToByteArray(), people, Wait), watches), new MatchRules());
        try { return new RelaySession(link, GameData.Content.NewMatch, watches ? [] : [link.Ticket.Slot]); }
        catch (InvalidDataException)
        {
            link.Dispose();
            throw;
        }
    }
}
