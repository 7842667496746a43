namespace Velmora.Client.Core;

using Texts = Dictionary<string, string>;

/// <summary>What the player has set up, and how he has been doing.</summary>
public partial class TapDataStorage
{
    [ForPartners] public Task<Custom?> GetCustomData() => Get<Custom>();

    /// <summary>Writes the entries that are given, and leaves the others.</summary>
    public Task SetCustomData(Texts? preparation = null, Texts? customLayout = null, Dictionary<string, float>? internalSetting = null) =>
        Tell<Custom>(new(
        [
            .. Entries(nameof(Custom.preparation), preparation),
            .. Entries(nameof(Custom.customLayout), customLayout),
            .. Entries(nameof(Custom.internalSetting), internalSetting)
        ]));

    [ForPartners] public Task<Battles?> GetBattleData(string userId) => Get<Battles>(userId);
}
