namespace Velmora.Client.Core;

/// <summary>Privacy settings and muted players.</summary>
public partial class TapDataStorage
{
    const int MuteHours = 2;

    public Task<PrivacySettings?> GetUserCustomPermissions(string userId) => Get<PrivacySettings>(userId);
    public Task SetUserCustomPermissions(bool hideRecord) =>
        SaveFields<PrivacySettings>(new() { [nameof(PrivacySettings.hideRecord)] = hideRecord });

    [PartnerApi] public Task<Mute?> GetChatBanned(string userId) => Get<Mute>(userId);

    /// <summary>Mutes a player for two hours from now, even if a longer mute was active.</summary>
    public async Task AddChatBanned(string bannedUserId)
    {
        if (!IsSignedIn || !CurrentUser.isChatAdministrators) return;
        var end = new Fields { [nameof(Mute.endTime)] = DateTimeUtil.GetBeiJingTime().AddHours(MuteHours) };
        await Cloud.Connection.Request(new SaveRows(new RowChange(Mute.Class, Owner: bannedUserId) { Set = end,
            InitialFields = new Fields { ["userId"] = bannedUserId } }));
    }
}
