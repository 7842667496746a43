using System.Text.Json;
using System.Text.RegularExpressions;
using Velmora.Client.Gallery;

namespace Velmora.Client.Tests.Gallery;

public sealed partial class PageUpdateTests
{
    /// <summary>
    /// An open panel must show changes of the player's data on the server, and new prices and rewards after an update
    /// of the server. A panel that fails must override <c>OnDataChanged</c>. New panels are tested automatically.
    /// </summary>
    [Fact]
    public void Open_page_follows_changes_and_shows_the_same_numbers_as_a_new_one() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        int turn = 0;
        await using var account = await SampleAccount.SignIn(test.App.Preferences, interceptor: Intercept);
        var errors = new List<string>();
        foreach (string table in PageNumbers.Pages)
        {
            var open = await PageNumbers.Open(test.App, table);
            turn++;
            await Change(account, turn);
            await PageNumbers.WaitUntilLoaded(test.App);
            var stays = PageNumbers.ReadTexts(open);
            var fresh = PageNumbers.ReadTexts(await PageNumbers.Open(test.App, table));
            foreach (var (place, text) in fresh)
                if (stays.TryGetValue(place, out var old) && old != text)
                    errors.Add($"{place}: still \"{old}\" instead of \"{text}\"");
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));

        async Task<Response> Intercept(Envelope envelope, Func<Task<Response>> send)
        {
            var response = await send();
            return envelope.Name == nameof(LoadPlayer) ? Update(response, turn) : response;
        }
    });

    /// <summary>Raises every price and reward by this amount.</summary>
    static Response Update(Response response, int more)
    {
        var snapshot = CloudJson.Read<PlayerSnapshot>(response.Result);
        var rows = snapshot.Everybodys.Select(row => row with
        {
            Updated = row.Updated + more,
            Fields = row.Class == RankLevel.Class ? row.Fields
                : row.Fields.ToDictionary(static field => field.Key, field => Raise(field.Value))
        });
        return response with { Result = CloudJson.Write(snapshot with { Everybodys = [.. rows] }) };

        JsonElement Raise(JsonElement value)
        {
            string raised = Amount().Replace(value.GetRawText(), amount => $"{int.Parse(amount.Value) + more}");
            return JsonSerializer.Deserialize<JsonElement>(raised);
        }
    }

    [GeneratedRegex("""(?<=^|"(?!level)[^"]+":"?)\d{2,}(?="?[,}]|$)""")] private static partial Regex Amount();

    /// <summary>Changes the player's balances, levels and heirlooms, as another device or a match might do.</summary>
    static async Task Change(SampleAccount account, int turn)
    {
        string accountId = UserManager.Instance.ObjectId;
        await account.Server.OverwriteRow<Account>(accountId, row =>
        {
            row.coin += 111 * turn;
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
        Assert.True(await TapDataStorage.Instance.LoadAll());
    }
}
