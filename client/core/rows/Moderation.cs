namespace Velmora.Client.Core;

/// <summary>Privacy settings and muted players.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the privacy settings of a player.</summary>
    public Task<PrivacySettings?> GetUserCustomPermissions(string userId) => Get<PrivacySettings>(userId);

    /// <summary>Saves whether the player's match history is hidden from other players.</summary>
    public Task SetUserCustomPermissions(bool hideRecord) =>
        SaveFields<PrivacySettings>(new() { [nameof(PrivacySettings.hideRecord)] = hideRecord });

    /// <summary>Returns how long a player is muted; null if they have never been muted.</summary>
    [PartnerApi] public Task<Mute?> GetChatBanned(string userId) => Get<Mute>(userId);

    /// <summary>Mutes a player for two hours from now, even if a longer mute was active.</summary>
    public async Task AddChatBanned(string bannedUserId)
    {
        if (!IsSignedIn || !Player.isChatAdministrators) return;
        await Cloud.Connection.Request(new MutePlayer(bannedUserId));
    }
}
