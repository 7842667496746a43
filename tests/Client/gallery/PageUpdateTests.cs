/*
 * Checks pages that are left open while the player's data and the server's prices change. For each
 * page, the test opens it, writes new values to the server's rows, loads them into the client, and
 * compares the texts of the open page with those of a newly opened one. Changed prices are
 * simulated: an interceptor rewrites the numbers in `LoadPlayer` responses on their way to the
 * client. Both kinds of change depend on a counter that grows by one per page.
 */
using System.Text.Json;
using System.Text.RegularExpressions;
using Velmora.Client.Gallery;

namespace Velmora.Client.Tests.Gallery;

public sealed partial class PageUpdateTests
{
    /// <summary>
    /// An open panel must show changes of the player's data on the server, and new prices and rewards after an update
    /// of the server. If a panel fails this test, override its <c>OnDataChanged</c>. New panels are tested
    /// automatically.
    /// </summary>
    [Fact]
    public void Open_page_follows_changes_and_shows_the_same_numbers_as_a_reopened_page() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        // `Intercept` captures this variable, so it uses the value at the time a response arrives.
        // At 0, during sign-in, amounts keep their value.
        int changeNumber = 0;
        await using var account = await SampleAccount.SignIn(test.App.Preferences, interceptor: Intercept);
        var errors = new List<string>();
        foreach (string table in PageNumbers.Pages)
        {
            var openPage = await PageNumbers.Open(test.App, table);
            // Must precede `ChangeRows`, whose load should already bring the higher prices.
            changeNumber++;
            await ChangeRows(account, changeNumber);
            await PageNumbers.WaitUntilLoaded(test.App);
            var openPageTexts = PageNumbers.ReadTexts(openPage);
            var newPageTexts = PageNumbers.ReadTexts(await PageNumbers.Open(test.App, table));
            // Only places found in both readings are compared, so a text that appears or vanishes
            // is no error.
            foreach (var (place, text) in newPageTexts)
                if (openPageTexts.TryGetValue(place, out var openPageText) && openPageText != text)
                    errors.Add($"{place}: still \"{openPageText}\" instead of \"{text}\"");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));

        async Task<Response> Intercept(Envelope envelope, Func<Task<Response>> send)
        {
            var response = await send();
            return envelope.Name == nameof(LoadPlayer) ? RaisePrices(response, changeNumber) : response;
        }
    });

    /// <summary>Raises every price and reward by <paramref name="increase"/>.</summary>
    static Response RaisePrices(Response response, int increase)
    {
        // The increase is added to what the server sent, not to the previous result: an unchanged
        // 120 arrives as 121 for the first page and 122 for the second.
        var snapshot = CloudJson.Read<PlayerSnapshot>(response.Result);
        var rows = snapshot.Everybodys.Select(row => row with
        {
            Updated = row.Updated + increase,
            Fields = row.Class == RankLevel.Class ? row.Fields
                : row.Fields.ToDictionary(static field => field.Key, field => Raise(field.Value))
        });
        return response with { Result = CloudJson.Write(snapshot with { Everybodys = [.. rows] }) };

        JsonElement Raise(JsonElement value)
        {
            string json = AmountPattern().Replace(value.GetRawText(),
                amount => $"{int.Parse(amount.Value) + increase}");
            return JsonSerializer.Deserialize<JsonElement>(json);
        }
    }

    /// <summary>
    /// Matches whole numbers of two or more digits that are the entire value or follow a property
    /// name not starting with "level". With an increase of 3, {"price":"120","level":15,"count":5}
    /// becomes {"price":"123","level":15,"count":5}. Array elements and decimals stay unchanged.
    /// </summary>
    [GeneratedRegex("""(?<=^|"(?!level)[^"]+":"?)\d{2,}(?="?[,}]|$)""")] private static partial Regex AmountPattern();

    /// <summary>Changes the player's balances, levels and heirlooms, as another device or a match might do.</summary>
    static async Task ChangeRows(SampleAccount account, int changeNumber)
    {
        string accountId = UserManager.Instance.ObjectId;
        await account.Server.OverwriteRow<Account>(accountId, row =>
        {
            // The step differs for each page: 111, then 222, then 333.
            row.coin += 111 * changeNumber;
            row.voucher += 7;
            row.cash += 13;
            row.changeNameCount = 9;
        });
        await account.Server.OverwriteRow<SeasonPass>(accountId, static season =>
            season.UpdateTo(DateTimeUtil.GetWorldTime(), Random.Shared).AddExp(SeasonPass.maxExp + 30));
        await account.Server.OverwriteRow<HeirloomInventory>(accountId, static inventory =>
        {
            inventory.keyCount += 31;
            foreach (var heirloom in inventory.infos) heirloom.debris += 3;
        });
        await account.Server.OverwriteRow<Experience>(accountId, static row => row.xpLevel++);
        await account.Server.OverwriteRow<PetInfo>(accountId, static home =>
        {
            home.diamond += 5;
            home.silverfish += 6;
        });
        // Without this load, the client would not yet have been asked to fetch the rows
        // overwritten above.
        Assert.True(await TapDataStorage.Instance.LoadAll());
    }
}
