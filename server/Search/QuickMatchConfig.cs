using System.Text.Json;

namespace Velmora.Server;

/// <summary>How long a search waits for people before bots fill the seats.</summary>
sealed class QuickMatchConfig
{
    /// <summary>How long each way to begin takes.</summary>
    public QuickMatchTime time = new();

    /// <summary>Which way it is; the first one that fits counts.</summary>
    public List<QuickMatchProbability> probability = [];

    static readonly JsonSerializerOptions json = new() { IncludeFields = true, ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };

    public static QuickMatchConfig Read(string data) => JsonSerializer.Deserialize<QuickMatchConfig>(File.ReadAllText(FileIn(data)), json)!;

    public void Write(string data) => File.WriteAllText(FileIn(data), JsonSerializer.Serialize(this, json));

    static string FileIn(string data) => Path.Combine(data, "online", "searches.json");
}

/// <summary>Seconds that a search waits, for each of the three ways in which it may begin.</summary>
sealed class QuickMatchTime
{
    /// <summary>For whom it holds is said by each; the first one that fits counts.</summary>
    public List<QuickMatchTimeItem> quickModeTime = [], normalModeTime = [], liveModeTime = [];
}

/// <summary>How long players below either limit wait.</summary>
sealed class QuickMatchTimeItem
{
    /// <summary>It holds for who has played fewer matches, or has a lower rank.</summary>
    public int maxMatchCount, maxLevel;

    /// <summary>Seconds; chance draws between them.</summary>
    public int minTime, maxTime;

    /// <summary>Seconds more with one player there, with two, and so on.</summary>
    public List<int> changeTime = [];
}

/// <summary>How a search begins for players below either limit.</summary>
sealed class QuickMatchProbability
{
    /// <summary>It holds for who has played fewer matches, or has a lower rank.</summary>
    public int maxMatchCount, maxLevel;

    /// <summary>By how many players there are.</summary>
    public List<QuickMatchInitProbability> initProbability = [];

    /// <summary>What each quick start in a row adds to the three ways' shares.</summary>
    public List<int> changesPerGame = [];
}

/// <summary>How a search begins while few are there.</summary>
sealed class QuickMatchInitProbability
{
    /// <summary>It holds while fewer players are in the lobby.</summary>
    public int maxPlayerCount;

    /// <summary>Shares of the quick, the usual and the long wait.</summary>
    public List<int> probability = [];
}
