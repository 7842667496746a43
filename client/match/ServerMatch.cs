using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Meets others in a match at the server: whoever names the same one plays the same one.</summary>
public static class ServerMatch
{
    const double LongestWait = 60, ShortWait = .5;

    /// <summary>The first to come decides the mode and how many people there are; bots take the other seats.</summary>
    /// <param name="team">null: the teams fill up in turns</param>
    public static async Task<GameScene> Enter(string name, MatchModeType mode, int people, int? team, int hero, string language)
    {
        var session = await Open(name, LocalMatch.Settings(mode, people, Random.Shared.Next(), language), people, watches: false, LongestWait);
        int slot = session.LocalSlots[0];
        var heroes = GameData.Heroes;
        session.SendRecord(slot, LocalMatch.Player(heroes[(hero + slot) % heroes.Length], team ?? slot % 2, UserManager.Instance.UserName));
        return new(session);
    }

    /// <summary>Whoever comes first brings the settings; all play by those.</summary>
    /// <param name="wait">seconds until the first tick, for people who aren't there yet</param>
    /// <param name="isKnown">he was in it: when it has ended meanwhile, no other one begins</param>
    public static async Task<Session> Open(string name, RuntimeConfig settings, int people, bool watches, double wait = ShortWait, bool isKnown = false)
    {
        var link = await NetworkLink.Enter(Cloud.Connection, new(name, isKnown ? null : new(settings.ToByteArray(), people, wait), watches), new MatchRules());
        try { return new RelaySession(link, GameData.Content.NewMatch, watches ? [] : [link.Ticket.Slot]); }
        catch (InvalidDataException)
        {
            link.Dispose();
            throw;
        }
    }
}
