namespace Velmora.Client;

/// <summary>What the menu has to know of its player: whether he has to wait for his next match, and is new.</summary>
public partial class MenuManager
{
    Task suspension = Task.CompletedTask;

    static async Task InitSuspensionInfo()
    {
        if (await LoginManager.Record && Player.SuspensionTime <= 0) await Store.GetSuspensionForm();
    }

    static async Task Init()
    {
        if (await LoginManager.Record) Player.isRookie = MatchLevel.IsRookie(Player.totalField);
    }
}
