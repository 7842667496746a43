namespace Velmora.Client.Core;

/// <summary>Privacy settings and muted players.</summary>
public partial class TapDataStorage
{
    const int MuteHours = 2;

    public Task<Permissions?> GetUserCustomPermissions(string userId) => Get<Permissions>(userId);
    public Task SetUserCustomPermissions(bool hideRecord) => Tell<Permissions>(new() { [nameof(Permissions.hideRecord)] = hideRecord });

    /// <param name="isFresh">whether to reload the row, because a moderator may have muted the player</param>
    public Task<Mute?> GetChatBanned(string userId, bool isFresh = false) => Get<Mute>(userId, isFresh);

    /// <summary>Mutes a player for two hours from now, even if a longer mute was active.</summary>
    public async Task AddChatBanned(string bannedUserId)
    {
        if (!IsSignedIn || !Player.isChatAdministrators) return;
        var end = new Fields { [nameof(Mute.endTime)] = DateTimeUtil.GetBeiJingTime().AddHours(MuteHours) };
        await Of<Mute>().InLine(
            () => Of<Mute>().Save(new(Mute.Class, Of: bannedUserId) { Set = end, First = new Fields { ["userId"] = bannedUserId } }, bannedUserId));
    }
}
