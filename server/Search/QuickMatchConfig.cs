using System.Text.Json;

namespace Velmora.Server;

/// <summary>How long a search waits for people before bots fill the seats.</summary>
sealed class QuickMatchConfig
{
    public QuickMatchTime time = new();
    public List<QuickMatchProbability> probability = [];

    static readonly JsonSerializerOptions json = new() { IncludeFields = true, ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    public static QuickMatchConfig Read(string data) => JsonSerializer.Deserialize<QuickMatchConfig>(File.ReadAllText(FileIn(data)), json)!;

    public void Write(string data) => File.WriteAllText(FileIn(data), JsonSerializer.Serialize(this, json));

    static string FileIn(string data) => Path.Combine(data, "online", "searches.json");
}

sealed class QuickMatchTime
{
    public List<QuickMatchTimeItem> quickModeTime = [], normalModeTime = [], liveModeTime = [];
}

/// <summary>Holds for players below either limit. Seconds; <see cref="changeTime"/> by how many are there already.</summary>
sealed class QuickMatchTimeItem
{
    public int maxMatchCount, maxLevel, minTime, maxTime;
    public List<int> changeTime = [];
}

sealed class QuickMatchProbability
{
    public int maxMatchCount, maxLevel;
    public List<QuickMatchInitProbability> initProbability = [];
    public List<int> changesPerGame = [];
}

sealed class QuickMatchInitProbability
{
    public int maxPlayerCount;
    public List<int> probability = [];
}
