using System.Text.Json;

namespace Velmora.Server;

/// <summary>How long a search waits for players before bots fill the seats.</summary>
sealed class QuickMatchConfig
{
    /// <summary>The duration of each kind of wait.</summary>
    public QuickMatchTime time = new();

    /// <summary>The probability of each kind of wait. The first entry that applies to a player counts.</summary>
    public List<QuickMatchProbability> probability = [];

    static readonly JsonSerializerOptions json = new()
    {
        IncludeFields = true, ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true
    };

    public static QuickMatchConfig Read(string dataFolder) =>
        JsonSerializer.Deserialize<QuickMatchConfig>(File.ReadAllText(GetPath(dataFolder)), json)!;

    public void Write(string dataFolder) =>
        File.WriteAllText(GetPath(dataFolder), JsonSerializer.Serialize(this, json));

    static string GetPath(string dataFolder) => Path.Combine(dataFolder, "online", "searches.json");
}

/// <summary>The durations of the three kinds of wait: quick, normal and long.</summary>
sealed class QuickMatchTime
{
    /// <summary>The first entry that applies to a player counts.</summary>
    public List<QuickMatchTimeItem> quickModeTime = [], normalModeTime = [], liveModeTime = [];
}

/// <summary>How long players below either limit wait.</summary>
sealed class QuickMatchTimeItem
{
    /// <summary>Applies to players with fewer matches, or with a lower rank.</summary>
    public int maxMatchCount, maxLevel;

    /// <summary>The minimum and maximum wait, in seconds. The wait is a random time between them.</summary>
    public int minTime, maxTime;

    /// <summary>Additional seconds if one player is in the room, if two are, and so on.</summary>
    public List<int> changeTime = [];
}

/// <summary>The probabilities for players below either limit.</summary>
sealed class QuickMatchProbability
{
    /// <summary>Applies to players with fewer matches, or with a lower rank.</summary>
    public int maxMatchCount, maxLevel;

    /// <summary>The weights of the three waits, by the number of searching players.</summary>
    public List<QuickMatchInitProbability> initProbability = [];

    /// <summary>Added to the three weights for each quick start in a row.</summary>
    public List<int> changesPerGame = [];
}

/// <summary>The weights of the three waits below a certain number of searching players.</summary>
sealed class QuickMatchInitProbability
{
    /// <summary>Applies while fewer players than this are searching.</summary>
    public int maxPlayerCount;

    /// <summary>Weights of the quick, the normal and the long wait.</summary>
    public List<int> probability = [];
}
