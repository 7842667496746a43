using System.Text.Json;
using System.Text.Json.Nodes;
using Velmora.Screen.Storage;
using Velmora.Server;

namespace Velmora.Tools;

/// <summary>What operators change in the server's data, which takes it up at its next start: letters to all players, and an update.</summary>
sealed class MonthPost
{
    const string Online = "online", Rows = "rows.json";
    const int Gift = 50;

    /// <summary>Seconds in which all who search find each other.</summary>
    const int ToMeet = 2;

    static readonly JsonDocumentOptions comments = new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    readonly JsonNode rows = JsonNode.Parse(File.ReadAllText(DataPath.Of(Online, Rows)), documentOptions: comments)!;

    /// <param name="folder">for the game's data, with rows of its own</param>
    /// <param name="haste">how many times faster searches give up waiting for more people</param>
    public MonthPost(string folder, int haste)
    {
        Data = folder;
        foreach (string kept in Directory.GetFileSystemEntries(DataPath.Root))
            if (Path.GetFileName(kept) != Online) File.CreateSymbolicLink(Path.Combine(folder, Path.GetFileName(kept)), kept);
        Directory.CreateDirectory(Path.Combine(folder, Online));
        foreach (string file in Directory.GetFiles(DataPath.Of(Online))) File.Copy(file, Path.Combine(folder, Online, Path.GetFileName(file)));
        var searches = QuickMatchConfig.Read(folder);
        foreach (var wait in (QuickMatchTimeItem[])[.. searches.time.quickModeTime, .. searches.time.normalModeTime, .. searches.time.liveModeTime])
            (wait.minTime, wait.maxTime, wait.changeTime) =
                (Math.Max(ToMeet, wait.minTime / haste), Math.Max(ToMeet, wait.maxTime / haste), [.. wait.changeTime.Select(time => time / haste)]);
        searches.Write(folder);
    }

    public string Data { get; }

    JsonArray All => rows[HandoutForEverybody.Class]!.AsArray();

    /// <summary>How many there are for everybody.</summary>
    public int Letters => All.Count;

    public void Write(string title)
    {
        All.Add(new JsonObject { ["title"] = title, ["describe"] = title, ["rewardType"] = 1, ["rewardContent"] = $"{Gift}" });
        Save();
    }

    /// <summary>Other heroes are free, offers have other prices, and tasks pay more.</summary>
    public void Update()
    {
        var prices = rows["HeroPriceList"]![0]!;
        prices["limitedHeroExemption"] = new JsonObject { ["月铃"] = 1 };
        foreach (var offer in prices["discounts"]!.AsArray()) offer!["currentPrice"] = offer["currentPrice"]!.GetValue<int>() + 10;
        Save();
        string tasks = Path.Combine(Data, Online, "tasks.json");
        File.WriteAllText(tasks, File.ReadAllText(tasks).Replace("\"rewardAmount\": \"50\"", "\"rewardAmount\": \"60\""));
    }

    void Save() => File.WriteAllText(Path.Combine(Data, Online, Rows), rows.ToJsonString());
}
