using System.Globalization;

namespace Velmora.Client;

/// <summary>What the menu has to know of its player: whether he has to wait for his next match, and is new.</summary>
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

    static async Task Init()
    {
        if (await LoginManager.Record) Player.isRookie = MatchLevel.IsRookie(Player.totalField);
    }
}
