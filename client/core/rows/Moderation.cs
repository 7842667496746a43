namespace Velmora.Client.Core;

/// <summary>Privacy settings and muted players.</summary>
public partial class TapDataStorage
{
    const int MuteHours = 2;

    public Task<Permissions?> GetUserCustomPermissions(string userId) => Get<Permissions>(userId);
    public Task SetUserCustomPermissions(bool hideRecord) => Tell<Permissions>(new() { [nameof(Permissions.hideRecord)] = hideRecord });

    [ForPartners] public Task<Mute?> GetChatBanned(string userId) => Get<Mute>(userId);

    /// <summary>Mutes a player for two hours from now, even if a longer mute was active.</summary>
    public async Task AddChatBanned(string bannedUserId)
    {
        if (!IsSignedIn || !Player.isChatAdministrators) return;
        var end = new Fields { [nameof(Mute.endTime)] = DateTimeUtil.GetBeiJingTime().AddHours(MuteHours) };
        await Cloud.Connection.Ask(new SaveRows(new Change(Mute.Class, Of: bannedUserId) { Set = end, First = new Fields { ["userId"] = bannedUserId } }));
    }
}
