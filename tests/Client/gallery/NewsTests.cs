using Velmora.Client.Gallery;

namespace Velmora.Client.Tests.Gallery;

public sealed class NewsTests
{
    /// <summary>
    /// Whoever adds a panel is tested here without a word: what it shows of the player is what the server holds, also when that
    /// changes while it is open. A panel that doesn't follow overrides <c>OnNews</c>.
    /// </summary>
    [Fact, Trait("Needs", "server")]
    public void A_page_that_stays_open_shows_the_numbers_that_a_new_one_shows() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var faults = new List<string>();
        int turn = 0;
        foreach (string table in PageNumbers.Pages)
        {
            var open = await PageNumbers.Open(test.App, table);
            await Change(account, ++turn);
            await PageNumbers.Settle(test.App);
            var (stays, fresh) = (PageNumbers.Of(open), PageNumbers.Of(await PageNumbers.Open(test.App, table)));
            foreach (var (place, text) in fresh)
                if (stays.TryGetValue(place, out var old) && old != text) faults.Add($"{place}: \"{old}\" stays, and \"{text}\" holds");
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    });

    /// <summary>Something of everything, as another device or a match may bring it.</summary>
    static async Task Change(SampleAccount account, int turn)
    {
        string who = UserManager.Instance.ObjectId;
        await account.Server.Give<Account>(who,
            own => (own.coin, own.voucher, own.cash, own.changeNameCount) = (own.coin + 111 * turn, own.voucher + 7, own.cash + 13, 9));
        await account.Server.Give<SeasonPass>(who, static season => season.At(DateTimeUtil.GetWorldTime(), Random.Shared).AddExp(SeasonPass.maxExp + 30));
        await account.Server.Give<Gear>(who, static gear =>
        {
            gear.keyCount += 31;
            foreach (var piece in gear.infos) piece.debris += 3;
        });
        await account.Server.Give<Experience>(who, static own => own.xpLevel++);
        await account.Server.Give<PetInfo>(who, static home => (home.diamond, home.silverfish) = (home.diamond + 5, home.silverfish + 6));
        Assert.True(await TapDataStorage.Instance.ComeIn());
    }
}
