/*
 * Creates, reads and overwrites the player's season pass row. Init and update both build their
 * fields in Pass, so they write the same set. Both reads go through If and need somebody to be
 * signed in.
 */
namespace Velmora.Client.Core;

/// <summary>The season pass, always written as a whole.</summary>
public partial class TapDataStorage
{
    public Task InitBattlePassData(int level, int exp, bool isBuyElite, string seasonName, string signinDate, DateTime startTime, DateTime endTime,
        List<int> receivedLevels, List<int> eliteReceivedLevels, List<WeeklyBattlePassTask> tasks) =>
        Init(battlePassData, Pass(level, exp, isBuyElite, seasonName, signinDate, startTime, endTime, receivedLevels, eliteReceivedLevels, tasks));

    /// <summary>
    /// Null doesn't prove that the player has no pass: a refused read gives null, too.
    /// </summary>
    public Task<Row?> GetBattlePassData() => Get(battlePassData);

    /// <summary>Anew, after all that is being written.</summary>
    public Task<Row?> ReadBattlePassData() => If(() => battlePassData.InLine(() => battlePassData.Read(isFresh: true)));

    /// <summary>
    /// The lists are written as they are given, so receivedLevels has to hold all levels claimed so
    /// far, not just the newest.
    /// </summary>
    public Task UpdateBattlePassData(int level, int exp, bool isBuyElite, string seasonName, string signinDate, DateTime startTime, DateTime endTime,
        List<int> receivedLevels, List<int> eliteReceivedLevels, List<WeeklyBattlePassTask> tasks) =>
        Set(battlePassData, Pass(level, exp, isBuyElite, seasonName, signinDate, startTime, endTime, receivedLevels, eliteReceivedLevels, tasks), []);

    /// <summary>
    /// Starts from the entries of Named and sets the pass's own over them. A field added here
    /// reaches both the first write and the later ones.
    /// </summary>
    static Fields Pass(int level, int exp, bool isBuyElite, string seasonName, string signinDate, DateTime startTime, DateTime endTime,
        List<int> receivedLevels, List<int> eliteReceivedLevels, List<WeeklyBattlePassTask> tasks) => new(Named)
    {
        ["level"] = level, ["exp"] = exp, ["isBuyElite"] = isBuyElite, ["seasonName"] = seasonName, ["signinDate"] = signinDate,
        ["seasonStartTime"] = startTime, ["seasonEndTime"] = endTime, ["receivedLevels"] = receivedLevels,
        ["eliteReceivedLevels"] = eliteReceivedLevels, ["tasks"] = tasks
    };
}
