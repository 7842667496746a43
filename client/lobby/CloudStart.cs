using System.Globalization;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Simulation;

namespace Velmora.Client;

/// <summary>What the menu settles when it opens: a match that the player left before its end, and whether he has to wait for the next one.</summary>
public partial class MenuManager
{
    const int ForgivenAfter = 6 * 3600;

    Task suspension = Task.CompletedTask;

    /// <summary>Who has behaved for a while after his last suspension begins anew.</summary>
    static async Task InitSuspensionInfo()
    {
        if (!await LoginManager.Record || Player.SuspensionTime > 0 || await Store.GetSuspensionForm() is not { } row) return;
        long end = long.TryParse(row.Text("endSuspensionTime"), CultureInfo.InvariantCulture, out long time) ? time : 0;
        Player.SuspensioncCount = row.Int("suspensionCount");
        Player.SuspensionTime = end <= 0 ? -1 : end - DateTimeUtil.GetBeiJingSecondsTimestamp();
        if (Player.SuspensioncCount != 0 && Player.SuspensionTime < -ForgivenAfter) _ = Store.SetSuspensionForm(0, 0);
    }

    async Task Init()
    {
        if (!await LoginManager.Record) return;
        if (Player.UserName.Length > 0) nickname = Player.UserName;
        TakeLevel();                                   // he may search before the rest is known
    }

    void TakeLevel()
    {
        matchLevel = Player.matchData.GetValueOrDefault("level", matchLevel);
        Player.isRookie = MatchLevel.IsRookie(Player.totalField);
    }
}
