using System.Text.Json;
using System.Text.Json.Nodes;
using Velmora.Screen.Storage;
using Velmora.Server;

namespace Velmora.Tools;

/// <summary>
/// Changes of the operator to the server's data, which take effect when the server restarts: mail to all players, and
/// an update of prices.
/// </summary>
sealed class OperatorChanges
{
    const string Online = "online", Rows = "rows.json";
    const int MailCoins = 50;

    /// <summary>Shortest time of a search in seconds, so that all searching players find each other.</summary>
    const int MinSeconds = 2;

    static readonly JsonDocumentOptions comments =
        new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    readonly JsonNode rows =
        JsonNode.Parse(File.ReadAllText(DataPath.Combine(Online, Rows)), documentOptions: comments)!;

    /// <param name="folder">gets a copy of the game's data, in which the operator changes the rows</param>
    /// <param name="speed">factor by which searches stop waiting for more players sooner</param>
    public OperatorChanges(string folder, int speed)
    {
        Data = folder;
        foreach (string entry in Directory.GetFileSystemEntries(DataPath.Root))
            if (Path.GetFileName(entry) != Online)
                File.CreateSymbolicLink(Path.Combine(folder, Path.GetFileName(entry)), entry);
        Directory.CreateDirectory(Path.Combine(folder, Online));
        foreach (string file in Directory.GetFiles(DataPath.Combine(Online)))
            File.Copy(file, Path.Combine(folder, Online, Path.GetFileName(file)));
        var searches = QuickMatchConfig.Read(folder);
        QuickMatchTimeItem[] waits =
            [.. searches.time.quickModeTime, .. searches.time.normalModeTime, .. searches.time.liveModeTime];
        foreach (var wait in waits)
        {
            wait.minTime = Math.Max(MinSeconds, wait.minTime / speed);
            wait.maxTime = Math.Max(MinSeconds, wait.maxTime / speed);
            wait.changeTime = [.. wait.changeTime.Select(time => time / speed)];
        }
        searches.Write(folder);
    }

    public string Data { get; }

    JsonArray Mails => rows[RewardForAllPlayers.Class]!.AsArray();

    /// <summary>Number of mails to all players.</summary>
    public int MailCount => Mails.Count;

    public void AddMail(string title)
    {
        Mails.Add(new JsonObject
        {
            ["title"] = title, ["describe"] = title, ["rewardType"] = 1, ["rewardContent"] = $"{MailCoins}"
        });
        Save();
    }

    /// <summary>Changes the free heroes, the discounts, and the rewards of tasks.</summary>
    public void ChangePrices()
    {
        var prices = rows["HeroPriceList"]![0]!;
        prices["limitedHeroExemption"] = new JsonObject { ["月铃"] = 1 };
        foreach (var offer in prices["discounts"]!.AsArray())
            offer!["currentPrice"] = offer["currentPrice"]!.GetValue<int>() + 10;
        Save();
        string tasks = Path.Combine(Data, Online, "tasks.json");
        string changed = File.ReadAllText(tasks).Replace("\"rewardAmount\": \"50\"", "\"rewardAmount\": \"60\"");
        File.WriteAllText(tasks, changed);
    }

    void Save() => File.WriteAllText(Path.Combine(Data, Online, Rows), rows.ToJsonString());
}
