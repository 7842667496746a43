using System.Text.Json.Nodes;
using Velmora.Screen.Storage;

namespace Velmora.Tools;

/// <summary>Letters to all players. Operators write them into the server's data, which takes them up at its next start.</summary>
sealed class MonthPost
{
    const string Online = "online", Rows = "rows.json";
    const int Gift = 50;

    static readonly System.Text.Json.JsonDocumentOptions comments = new() { CommentHandling = System.Text.Json.JsonCommentHandling.Skip, AllowTrailingCommas = true };

    readonly JsonNode rows = JsonNode.Parse(File.ReadAllText(DataPath.Of(Online, Rows)), documentOptions: comments)!;

    /// <param name="folder">for the game's data, with rows of its own</param>
    public MonthPost(string folder)
    {
        Data = folder;
        foreach (string kept in Directory.GetFileSystemEntries(DataPath.Root))
            if (Path.GetFileName(kept) != Online) File.CreateSymbolicLink(Path.Combine(folder, Path.GetFileName(kept)), kept);
        Directory.CreateDirectory(Path.Combine(folder, Online));
        foreach (string file in Directory.GetFiles(DataPath.Of(Online))) File.Copy(file, Path.Combine(folder, Online, Path.GetFileName(file)));
    }

    public string Data { get; }

    JsonArray All => rows["RewardsEveryoneForm"]!.AsArray();

    /// <summary>How many there are for everybody.</summary>
    public int Letters => All.Count;

    public void Write(string title)
    {
        All.Add(new JsonObject { ["title"] = title, ["describe"] = title, ["rewardType"] = 1, ["rewardContent"] = $"{Gift}" });
        File.WriteAllText(Path.Combine(Data, Online, Rows), rows.ToJsonString());
    }
}
