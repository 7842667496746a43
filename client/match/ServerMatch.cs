using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Meets others in a match at the server: whoever names the same one plays the same one.</summary>
public static class ServerMatch
{
    const double LongestWait = 60;

    /// <summary>The first to come decides the mode and how many people there are; bots take the other seats.</summary>
    /// <param name="team">null: the teams fill up in turns</param>
    public static async Task<GameScene> Enter(string name, MatchModeType mode, int people, int? team, int hero, string language)
    {
        var settings = LocalMatch.Settings(mode, people, Random.Shared.Next(), language);
        var link = await NetworkLink.Enter(Cloud.Connection, new(name, new(settings.ToByteArray(), people, LongestWait)), new MatchRules());
        var session = new RelaySession(link, GameData.Content.NewMatch, link.Ticket.Slot);
        var heroes = GameData.Heroes;
        session.SendRecord(link.Ticket.Slot, LocalMatch.Player(heroes[(hero + link.Ticket.Slot) % heroes.Length], team ?? link.Ticket.Slot % 2, UserManager.Instance.UserName));
        return new(session);
    }
}
