namespace Velmora.Client.Core;

using Texts = Dictionary<string, string>;

/// <summary>The player's settings and match statistics.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the player's settings.</summary>
    [PartnerApi] public Task<PlayerSettings?> GetCustomData() => Get<PlayerSettings>();

    /// <summary>Saves the given entries and leaves all others unchanged.</summary>
    public Task SetCustomData(Texts? preparation = null, Texts? customLayout = null,
        Dictionary<string, float>? internalSetting = null) =>
        SaveFields<PlayerSettings>(new(
        [
            .. Entries(nameof(PlayerSettings.preparation), preparation),
            .. Entries(nameof(PlayerSettings.customLayout), customLayout),
            .. Entries(nameof(PlayerSettings.internalSetting), internalSetting)
        ]));

    /// <summary>Returns the match statistics of a player.</summary>
    [PartnerApi] public Task<MatchStatistics?> GetBattleData(string userId) => Get<MatchStatistics>(userId);
}
