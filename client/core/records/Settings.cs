namespace Velmora.Client.Core;

using Counts = Dictionary<string, int>;
using Texts = Dictionary<string, string>;

/// <summary>What the player has set up, and how he has been doing.</summary>
public partial class TapDataStorage
{
    public Task<Row?> GetCustomData() => Get(customData);

    /// <summary>Writes the entries that are given, and leaves the others.</summary>
    public Task SetCustomData(Texts? preparation = null, Texts? customLayout = null, Dictionary<string, float>? internalSetting = null) =>
        Tell(customData, new([.. Entries("preparation", preparation), .. Entries("customLayout", customLayout), .. Entries("internalSetting", internalSetting)]));

    public Task<Row?> GetBattleData(string userId) => Get(battleData, userId);

    /// <summary>By these numbers players of like experience meet.</summary>
    static void Fought(Row row)
    {
        Player.matchData = row.As<Counts>("matchData") ?? [];
        Player.totalField = Player.matchData.GetValueOrDefault("totalField");
        Player.isRookie = MatchLevel.IsRookie(Player.totalField);
    }
}
