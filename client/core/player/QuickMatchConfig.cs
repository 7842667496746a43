namespace Velmora.Client.Core;

/// <summary>How long a search waits for people before bots fill the seats.</summary>
public sealed class QuickMatchConfig
{
    public int lobbyPlayerCount;
    public QuickMatchTime time = new();
    public List<QuickMatchProbability> probability = [];
}

public sealed class QuickMatchTime
{
    public List<QuickMatchTimeItem> quickModeTime = [], normalModeTime = [], liveModeTime = [];
}

/// <summary>Holds for players below either limit. Seconds; <see cref="changeTime"/> by how many are there already.</summary>
public sealed class QuickMatchTimeItem
{
    public int maxMatchCount, maxLevel, minTime, maxTime;
    public List<int> changeTime = [];
}

public sealed class QuickMatchProbability
{
    public int maxMatchCount, maxLevel;
    public List<QuickMatchInitProbability> initProbability = [];
    public List<int> changesPerGame = [];
}

public sealed class QuickMatchInitProbability
{
    public int maxPlayerCount;
    public List<int> probability = [];
}
