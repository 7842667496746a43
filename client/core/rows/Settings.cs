namespace Velmora.Client.Core;

using Texts = Dictionary<string, string>;

/// <summary>The player's settings and match statistics.</summary>
public partial class TapDataStorage
{
    [ForPartners] public Task<Custom?> GetCustomData() => Get<Custom>();

    /// <summary>Saves the given entries and leaves all others unchanged.</summary>
    public Task SetCustomData(Texts? preparation = null, Texts? customLayout = null, Dictionary<string, float>? internalSetting = null) =>
        Tell<Custom>(new(
        [
            .. Entries(nameof(Custom.preparation), preparation),
            .. Entries(nameof(Custom.customLayout), customLayout),
            .. Entries(nameof(Custom.internalSetting), internalSetting)
        ]));

    [ForPartners] public Task<Battles?> GetBattleData(string userId) => Get<Battles>(userId);
}
