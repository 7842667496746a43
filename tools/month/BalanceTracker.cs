using Velmora.Client;
using Velmora.Client.Core;

namespace Velmora.Tools;

/// <summary>The balances that are checked.</summary>
enum Currency { Coins, Vouchers, Tickets, Keys, Parts, Diamonds, Goldfish, Silverfish }

/// <summary>
/// The balances that a player must have: those at the start, and all changes that the player was told. After a failed
/// request, nobody knows whether the server has executed it. The client then loads the data again, and this class takes
/// over the loaded balances.
/// </summary>
sealed class BalanceTracker
{
    public static readonly int Length = Enum.GetValues<Currency>().Length;

    long[] expectedBalances = [];

    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>Number of failed requests after which the balances were loaded again.</summary>
    public int ResyncCount { get; private set; }

    public bool HasBegun => expectedBalances.Length > 0;

    public async Task Begin() => expectedBalances = await Read();

    public void AddChange(Currency currency, long change) => expectedBalances[(int)currency] += change;

    /// <summary>Takes over these balances from the server after a failed request.</summary>
    public Task Resync(params Currency[] currencies)
    {
        ResyncCount++;
        return CopyFromServer(currencies);
    }

    /// <summary>Takes over these balances from the server, because they change by themselves.</summary>
    public async Task CopyFromServer(params Currency[] currencies)
    {
        var actual = await Read();
        foreach (var currency in currencies) expectedBalances[(int)currency] = actual[(int)currency];
    }

    /// <returns>one line for each balance that differs from the server's</returns>
    public async Task<List<string>> FindDifferences()
    {
        var actual = await Read();
        return [.. Enum.GetValues<Currency>()
            .Where(currency => actual[(int)currency] != expectedBalances[(int)currency])
            .Select(currency =>
                $"{currency}: {actual[(int)currency]} on the server instead of {expectedBalances[(int)currency]}")];
    }

    /// <summary>Reads the balances from the server, not from the client's cache.</summary>
    static async Task<long[]> Read()
    {
        await Store.WaitForWrites();
        for (; ; await Task.Delay(500))
        {
            var account = await LoadRow<Account>();
            var inventory = await LoadRow<HeirloomInventory>();
            var home = await LoadRow<PetInfo>();
            if (account == null || inventory == null || home == null) continue;
            return
            [
                account.coin, account.voucher, account.cash, inventory.keyCount,
                inventory.infos.Sum(static heirloom => (long)heirloom.debris),
                home.diamond, home.goldfish, home.silverfish
            ];
        }
    }

    static async Task<T?> LoadRow<T>() where T : class, IRow, new()
    {
        var request = new GetPlayersRows(T.Class, UserManager.Instance.ObjectId);
        return await Cloud.TryRequest(() => Cloud.Connection.Request(request)) is [var row]
            ? new Row(row).As<T>() : null;
    }
}
