namespace Velmora.Client.Rewards;

/// <summary>Where the day's tasks come from: a file of the game's data, or a web address.</summary>
public enum ChallengeSource { LOCALFILE, SERVERFILE }

/// <summary>How an edition keeps its players busy from day to day.</summary>
public sealed record Retention
{
    public bool useDailyChallenges { get; init; } = true;
    public ChallengeSource tabType { get; init; } = ChallengeSource.LOCALFILE;

    /// <summary>In the data's folder.</summary>
    public string jsonFile { get; init; } = "online/tasks.json";
    public string hostUrl { get; init; } = "";
}
