using System.Text.Json;
using System.Text.RegularExpressions;
using Velmora.Client.Gallery;

namespace Velmora.Client.Tests.Gallery;

public sealed partial class NewsTests
{
    /// <summary>
    /// Whoever adds a panel is tested here without a word: what it shows of the player is what the server holds, also when that
    /// changes while it is open, and so are prices and presents when the server is updated meanwhile. A panel that doesn't follow overrides <c>OnNews</c>.
    /// </summary>
    [Fact]
    public void A_page_that_stays_open_shows_the_numbers_that_a_new_one_shows() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        int turn = 0;
        await using var account = await SampleAccount.SignIn(test.App.Preferences,
            road: async (envelope, send) => await send() is var answer && envelope.Name == nameof(ComeIn) ? Update(answer, turn) : answer);
        var faults = new List<string>();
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

    /// <summary>Whatever costs or gives something does so by some more.</summary>
    static Answer Update(Answer answer, int more)
    {
        var here = CloudJson.Read<Arrival>(answer.Result);
        return answer with { Result = CloudJson.Write(here with { Everybodys = [.. here.Everybodys.Select(row => row with
        {
            Updated = row.Updated + more,
            Fields = row.Fields.ToDictionary(static field => field.Key,
                field => row.Class == Tier.Class ? field.Value : JsonSerializer.Deserialize<JsonElement>(
                    Amount().Replace(field.Value.GetRawText(), amount => $"{int.Parse(amount.Value) + more}")))
        })] }) };
    }

    [GeneratedRegex("""(?<=^|"(?!level)[^"]+":"?)\d{2,}(?="?[,}]|$)""")] private static partial Regex Amount();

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
