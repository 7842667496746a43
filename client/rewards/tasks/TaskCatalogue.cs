using System.Globalization;
using System.Text;
using System.Text.Json;
using System.Text.Json.Nodes;
using Velmora.Screen.Storage;

namespace Velmora.Client.Rewards;

/// <summary>What tasks there are, as files of this device and of the data have it.</summary>
static class TaskCatalogue
{
    const int dailyChallangesCount = 3, Day = 86400;

    static readonly JsonSerializerOptions json = new() { IncludeFields = true };
    static readonly JsonDocumentOptions comments = new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    /// <summary>The whole text of a file; empty when there is none.</summary>
    public static string Fetch(string path) => File.Exists(path) ? File.ReadAllText(path) : "";

    /// <summary>Replaces a file, or leaves it whole when the game ends meanwhile.</summary>
    public static void Save(string text, string path)
    {
        try
        {
            Directory.CreateDirectory(Path.GetDirectoryName(path)!);
            File.WriteAllText(path + ".new", text + "\n", new UTF8Encoding(false));
            File.Move(path + ".new", path, overwrite: true);
        }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException) { Simulation.Log.Error("The tasks can't be kept: " + fault.Message); }
    }

    public static string Write(DC tasks) => JsonSerializer.Serialize(tasks, json);

    /// <summary>Null: there are none, or nobody can read them.</summary>
    public static DC? Read(string text)
    {
        try { return text.Length == 0 ? null : JsonSerializer.Deserialize<DC>(text, json); }
        catch (JsonException) { return null; }
    }

    public static JsonElement Shipped(string jsonFile) => JsonDocument.Parse(File.ReadAllText(DataPath.Of(jsonFile)), comments).RootElement;

    /// <summary>New tasks of a catalogue, whose values are all texts. One that today has already is left out.</summary>
    /// <exception cref="FormatException">A value can't be read; or a <see cref="KeyNotFoundException"/>, an <see cref="InvalidOperationException"/>.</exception>
    public static DC Convert(JsonElement catalogue, DC? today)
    {
        long startDate = long.Parse(Text(catalogue, "startDate"), CultureInfo.InvariantCulture);
        var fresh = new DC();
        foreach (var entry in catalogue.GetProperty("challenges").EnumerateArray())
        {
            var task = new DailyChallenge
            {
                challengeId = Text(entry, "challengeId"), name = Text(entry, "name"), actionId = Text(entry, "actionId"), rewardId = Text(entry, "rewardId"), startDate = startDate,
                maxProgress = float.Parse(Text(entry, "maxProgress"), CultureInfo.InvariantCulture), rewardAmount = int.Parse(Text(entry, "rewardAmount"), CultureInfo.InvariantCulture)
            };
            if (today?.challenges.Exists(known => (known.startDate, known.challengeId, known.actionId, known.maxProgress) == (task.startDate, task.challengeId, task.actionId, task.maxProgress)) != true)
                fresh.challenges.Add(task);
        }
        return fresh;
    }

    static string Text(JsonElement entry, string name) => entry.GetProperty(name).GetString() ?? "";

    /// <summary>What a server of tasks would say: some of the catalogue's by chance, others after a day. For trying out without one.</summary>
    public static JsonObject UpdateAndGetSimServerFile(string jsonFile, string path, Random random)
    {
        string text = Fetch(path);
        var held = text.Length == 0 ? [] : JsonNode.Parse(text)!.AsObject();
        long start = held["startDate"] is { } date ? long.Parse(date.GetValue<string>(), CultureInfo.InvariantCulture) : 0;
        long now = DateTimeUtil.Clock.GetLocalNow().DateTime.Ticks / TimeSpan.TicksPerSecond;
        if (now - start < Day) return held;
        var all = Shipped(jsonFile).GetProperty("challenges").EnumerateArray().ToArray();
        if (all.Length < dailyChallangesCount)
        {
            Simulation.Log.Error($"Challenges must be more than {dailyChallangesCount}");
            return held;
        }
        random.Shuffle(all);
        held["startDate"] = (text.Length > 0 ? start + Day : now).ToString(CultureInfo.InvariantCulture);
        held["challenges"] = new JsonArray([.. all[..dailyChallangesCount].Select(entry => JsonNode.Parse(entry.GetRawText()))]);
        Save(held.ToJsonString(), path);
        return held;
    }
}
