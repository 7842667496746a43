using Velmora.Client;
using Velmora.Client.Core;

namespace Velmora.Tools;

/// <summary>What players count.</summary>
enum Currency { Coins, Vouchers, Tickets, Keys, Parts, Diamonds, Goldfish, Silverfish }

/// <summary>
/// What a player began with, and all that he was told he got or paid since. When a command of his fails he can't know whether the
/// server has carried it out: then he looks, as the game does, and notes what he finds.
/// </summary>
sealed class Tally
{
    public static readonly int Length = Enum.GetValues<Currency>().Length;

    long[] sums = [];

    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>How often he had to look.</summary>
    public int Doubts { get; private set; }

    public bool HasBegun => sums.Length > 0;

    public async Task Begin() => sums = await Read();

    public void Note(Currency what, long change) => sums[(int)what] += change;

    /// <summary>Something has failed that changes these.</summary>
    public Task Look(params Currency[] goods)
    {
        Doubts++;
        return Follow(goods);
    }

    /// <summary>They change by themselves.</summary>
    public async Task Follow(params Currency[] goods)
    {
        var now = await Read();
        foreach (var what in goods) sums[(int)what] = now[(int)what];
    }

    /// <returns>a line for each balance that the store has otherwise</returns>
    public async Task<List<string>> Close()
    {
        var now = await Read();
        return [.. Enum.GetValues<Currency>().Where(what => now[(int)what] != sums[(int)what])
            .Select(what => $"{what}: {now[(int)what]} in the store, {sums[(int)what]} in his book")];
    }

    /// <summary>From the server, not from what this program remembers.</summary>
    static async Task<long[]> Read()
    {
        await Store.Settled();
        for (; ; await Task.Delay(500))
        {
            var (account, gear, homes) =
                (await Store.GetUserData(), await Store.ReadInheritData(), await Store.GetMeowFriendCircles([UserManager.Instance.ObjectId]));
            if (account == null || gear == null || homes is not [var home]) continue;
            var (mine, pets) = (account.As<Account>(), home.As<PetInfo>());
            return
            [
                mine.coin, mine.voucher, mine.cash, gear.As<Gear>().keyCount, gear.As<Gear>().infos.Sum(static piece => (long)piece.debris),
                pets.diamond, pets.goldfish, pets.silverfish
            ];
        }
    }
}
