using System.Text.Json;
using System.Text.Json.Nodes;

namespace Velmora.Server;

/// <summary>
/// Writes the rows that are the same for all players, such as ranks, prices and rewards. They are updated from the data
/// files at each start. The lists of testers and chat administrators are only created if they are missing, because
/// operators edit them.
/// </summary>
/// <param name="hasShop">
/// whether players can buy things; if not, there is no monthly card, and players get its vouchers from another task
/// </param>
sealed class SeedRows(RowStore store, string dataFolder, Edition edition, bool hasShop)
{
    static readonly JsonDocumentOptions jsonOptions = new()
    {
        CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true
    };

    public async Task<bool> Write(Transaction transaction)
    {
        await Write(transaction, Testers.Class, edition.TestUsers, Fields.FromRow(new Testers()),
            updatesExisting: false);
        await Write(transaction, ChatModerators.Class, edition.ChatManagers, Fields.FromRow(new ChatModerators()),
            updatesExisting: false);
        await Write(transaction, BattlePassRewardConfig.Class, "season", Read("online/season.json").AsObject(),
            updatesExisting: true);
        var tasks = Read("online/tasks.json").AsObject();
        string unusedTask = hasShop ? TaskConstants.NoCard : TaskConstants.MonthlyCard;
        tasks["challenges"]!.AsArray().RemoveAll(task => (string?)task!["challengeId"] == unusedTask);
        await Write(transaction, TaskCatalogue.Class, "tasks", tasks, updatesExisting: edition.TaskAddress == "");
        foreach (var (className, rows) in Read("online/rows.json").AsObject())
            for (int i = 0; i < rows!.AsArray().Count; i++)
            {
                var row = rows[i]!.AsObject();
                if (className == Prices.Class) AddPrices(row);
                string id = i.ToString("x24");          // the row's place in the file, with 24 digits as all IDs
                await Write(transaction, className, id, row, updatesExisting: true);
            }
        return true;
    }

    /// <param name="updatesExisting">whether an existing row is updated</param>
    public Task Write(Transaction transaction, string className, string id, JsonObject row, bool updatesExisting) =>
        Write(transaction, className, id, row.Deserialize<Dictionary<string, JsonElement>>(CloudJson.Options)!,
            updatesExisting);

    async Task Write(Transaction transaction, string className, string id, Dictionary<string, JsonElement> fields,
        bool updatesExisting)
    {
        var created = await store.Insert(transaction, className, id, "", fields);
        if (created != null || !updatesExisting) return;
        var storedRow = (await store.Lock(transaction, className, id, ""))!;
        bool isCurrent = JsonElement.DeepEquals(CloudJson.Write(storedRow.Fields), CloudJson.Write(fields));
        if (!isCurrent) await store.Replace(transaction, storedRow, fields);
    }

    /// <summary>Adds all prices. Heroes without a price belong to everybody and aren't listed.</summary>
    void AddPrices(JsonObject list)
    {
        var prices = new Prices();
        foreach (var folder in Read("heroes/order.json").AsArray())
        {
            var hero = Read($"heroes/{folder}/hero.json");
            string name = hero["HeroName"]!.GetValue<string>();
            if (hero["Price"] is { } price)
            {
                prices.heroPrice[name] = (int)price["Coins"]!;
                prices.heroVoucher[name] = (int)price["Vouchers"]!;
            }
            var skins = hero["Skins"]?.AsArray().Select((skin, i) =>
                new SkinInfo($"{name}_{i + 1}", "", (int?)skin!["Coins"] ?? 0, (int)skin["Vouchers"]!));
            prices.skins.Add(new() { heroName = name, skins = [.. skins ?? []] });
        }
        foreach (var pack in EmoticonPack.ReadAll(dataFolder))
        {
            prices.emoticonPacks[pack.name] = [.. pack.emoticons.Select(static emoticon => emoticon.Key)];
            foreach (var emoticon in pack.emoticons) prices.emoticonVoucher[emoticon.Key] = emoticon.vouchers;
        }
        list[nameof(prices.emoticonPacks)] = JsonSerializer.SerializeToNode(prices.emoticonPacks, CloudJson.Options);
        list[nameof(prices.emoticonVoucher)] = JsonSerializer.SerializeToNode(prices.emoticonVoucher,
            CloudJson.Options);
        list[nameof(prices.heroPrice)] = JsonSerializer.SerializeToNode(prices.heroPrice, CloudJson.Options);
        list[nameof(prices.heroVoucher)] = JsonSerializer.SerializeToNode(prices.heroVoucher, CloudJson.Options);
        list[nameof(prices.skins)] = JsonSerializer.SerializeToNode(prices.skins, CloudJson.Options);
    }

    JsonNode Read(string file) =>
        JsonNode.Parse(File.ReadAllText(Path.Combine(dataFolder, file)), documentOptions: jsonOptions)!;
}
