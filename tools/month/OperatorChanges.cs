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
    const string OnlineFolder = "online", RowsFile = "rows.json";
    const int MailCoins = 50;

    /// <summary>Shortest time of a search in seconds, so that all searching players find each other.</summary>
    const int MinSearchSeconds = 2;

    static readonly JsonDocumentOptions jsonOptions =
        new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    readonly JsonNode rows =
        JsonNode.Parse(File.ReadAllText(DataPath.Combine(OnlineFolder, RowsFile)), documentOptions: jsonOptions)!;

    /// <param name="folder">gets a copy of the game's data, in which the operator changes the rows</param>
    /// <param name="speed">factor by which searches stop waiting for more players sooner</param>
    public OperatorChanges(string folder, int speed)
    {
        DataFolder = folder;
        foreach (string entry in Directory.GetFileSystemEntries(DataPath.Root))
            if (Path.GetFileName(entry) != OnlineFolder)
                File.CreateSymbolicLink(Path.Combine(folder, Path.GetFileName(entry)), entry);
        Directory.CreateDirectory(Path.Combine(folder, OnlineFolder));
        foreach (string file in Directory.GetFiles(DataPath.Combine(OnlineFolder)))
            File.Copy(file, Path.Combine(folder, OnlineFolder, Path.GetFileName(file)));
        var searches = QuickMatchConfig.Read(folder);
        QuickMatchTimeItem[] waits =
            [.. searches.time.quickModeTime, .. searches.time.normalModeTime, .. searches.time.liveModeTime];
        foreach (var wait in waits)
        {
            wait.minTime = Math.Max(MinSearchSeconds, wait.minTime / speed);
            wait.maxTime = Math.Max(MinSearchSeconds, wait.maxTime / speed);
            wait.changeTime = [.. wait.changeTime.Select(time => time / speed)];
        }
        searches.Write(folder);
    }

    public string DataFolder { get; }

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
        string tasks = Path.Combine(DataFolder, OnlineFolder, "tasks.json");
        string newTasks = File.ReadAllText(tasks).Replace("\"rewardAmount\": \"50\"", "\"rewardAmount\": \"60\"");
        File.WriteAllText(tasks, newTasks);
    }

    void Save() => File.WriteAllText(Path.Combine(DataFolder, OnlineFolder, RowsFile), rows.ToJsonString());
}
