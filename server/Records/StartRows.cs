/*
 * Brings the shared rows in line with the JSON files in the data folder. One Write goes through
 * the fixed classes and then those in online/rows.json, and hands each row to the other Write,
 * which inserts it or, where it follows the files, replaces a stored row that differs. Price lists
 * are first completed from the heroes' files.
 */
using System.Text.Json;
using System.Text.Json.Nodes;

namespace Velmora.Server;

/// <summary>
/// The rows that belong to everybody: ranks, prices, rewards. They follow the game's data at each start. What operators
/// write, testers and chat administrators, is only made when it is missing.
/// </summary>
sealed class StartRows(Records records, string data, Edition edition)
{
    static readonly JsonDocumentOptions comments = new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    public async Task<bool> Write(Work work)
    {
        await Write(work, "TestUserForm", edition.TestUsers, new() { ["testUsers"] = new JsonArray(), ["anchors"] = new JsonArray() }, follows: false);
        await Write(work, "ChatManageForm", edition.ChatManagers, new() { ["administrators"] = new JsonArray() }, follows: false);
        await Write(work, BattlePassRewardConfig.Class, "season", Read("online/season.json").AsObject(), follows: true);
        // If there is a task address, the file only fills a missing row, so a start doesn't
        // overwrite the tasks already stored.
        await Write(work, DailyTasks.Catalogue, "tasks", Read("online/tasks.json").AsObject(), follows: edition.TaskAddress == "");
        foreach (var (className, rows) in Read("online/rows.json").AsObject())
            for (int i = 0; i < rows!.AsArray().Count; i++)
            {
                var row = rows[i]!.AsObject();
                if (className == Prices.Class) AddPrices(row);
                // The id is the position in the file as 24 hexadecimal digits: position 10 gives
                // 23 zeros and an a. Moving a row in the file therefore changes its id, and
                // nothing here deletes rows that the file no longer has.
                await Write(work, className, i.ToString("x24"), row, follows: true);
            }
        return true;
    }

    public async Task Write(Work work, string className, string id, JsonObject row, bool follows)
    {
        var fields = row.Deserialize<Dictionary<string, JsonElement>>(CloudJson.Options)!;
        // Insert returns null if the row exists already. Only then is there something to compare.
        if (await records.Insert(work, className, id, "", fields, isOnly: false) != null || !follows) return;
        var known = (await records.Lock(work, className, id, ""))!;
        // Both sides are compared as JSON, so an unchanged row isn't written again at each start.
        if (!JsonElement.DeepEquals(CloudJson.Write(known.Fields), CloudJson.Write(fields))) await records.Replace(work, className, known, fields);
    }

    /// <summary>Heroes without a price belong to everybody and stand in no list.</summary>
    void AddPrices(JsonObject list)
    {
        JsonObject coins = [], vouchers = [];
        JsonArray skins = [];
        foreach (var folder in Read("heroes/order.json").AsArray())
        {
            var hero = Read($"heroes/{folder}/hero.json");
            string name = hero["HeroName"]!.GetValue<string>();
            // A JSON node can have only one parent, so values from the hero's file must be cloned
            // before they go into another object.
            if (hero["Price"] is { } price) (coins[name], vouchers[name]) = (price["Coins"]!.DeepClone(), price["Vouchers"]!.DeepClone());
            var looks = hero["Skins"]?.AsArray().Select((skin, i) => (JsonNode)new JsonObject
            {
                // Skins are numbered from 1 in file order, such as name_1 and name_2. Accounts
                // store unlocked skins under these names, so new skins belong at the end. Coins
                // may be missing and count as 0, but Vouchers must be there.
                ["name"] = $"{name}_{i + 1}", ["describe"] = "", ["price"] = skin!["Coins"]?.DeepClone() ?? 0, ["voucher"] = skin["Vouchers"]!.DeepClone()
            });
            skins.Add(new JsonObject { ["heroName"] = name, ["skins"] = new JsonArray([.. looks ?? []]) });
        }
        (list["heroPrice"], list["heroVoucher"], list["skins"]) = (coins, vouchers, skins);
    }

    JsonNode Read(string file) => JsonNode.Parse(File.ReadAllText(Path.Combine(data, file)), documentOptions: comments)!;
}
