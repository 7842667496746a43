namespace Velmora.Client.Core;

/// <summary>
/// Hands out what was paid for. The server keeps a receipt for each payment and takes it in the same save that gives the
/// goods, so it doesn't matter who asks, how often, or where the game broke off before.
/// </summary>
public sealed partial class TapCloud
{
    readonly Dictionary<string, int> handedOut = [];
    Task before = Task.CompletedTask;

    /// <summary>How many of this product have arrived since the start. Who has paid sees by it that his has come.</summary>
    public int HandedOut(string key) => handedOut.GetValueOrDefault(key);

    /// <summary>Gets everything that was paid for and hasn't arrived.</summary>
    /// <param name="bought">the product whose buyer is waiting, and what the account's book says of it</param>
    /// <returns>what is still due, such as a pack whose contents the player has to choose; null: nobody knows</returns>
    public async Task<List<string>?> CollectPaid(string bought = "", string note = "")
    {
        var (mine, earlier) = (new TaskCompletionSource(), before);
        before = mine.Task;
        try
        {
            await earlier;
            return await Cloud.OrNone(async () =>
            {
                var (who, due) = (Player.ObjectId, new List<string>());
                foreach (string key in await Cloud.Connection.Ask(new ListPaid()))
                    if (who == Player.ObjectId && await HandOut(key, key == bought ? note : "网络中断或应用退出，key:" + key)) handedOut[key] = HandedOut(key) + 1;
                    else due.Add(key);
                return due;
            });
        }
        finally { mine.SetResult(); }
    }

    async Task<bool> HandOut(string key, string note) => key switch
    {
        Products.MonthlyCard => await TapDataStorage.Instance.PurchaseMonthlyCard(),
        Products.NoviceGiftPack => await TapDataStorage.Instance.PurchaseNoviceGiftPack(),
        _ => Enum.TryParse(key, out ChangeVoucherKey product) && await ChangeVoucher(product, note) == Payment.Done
    };
}
