namespace Velmora.Client.Core;

/// <summary>What others may see, and who may speak.</summary>
public partial class TapDataStorage
{
    const int MuteHours = 2;

    public Task<Permissions?> GetUserCustomPermissions(string userId) => Get<Permissions>(userId);
    public Task SetUserCustomPermissions(bool hideRecord) => Tell<Permissions>(new() { [nameof(Permissions.hideRecord)] = hideRecord });

    /// <param name="isFresh">asks again: somebody may have muted him meanwhile</param>
    public Task<Mute?> GetChatBanned(string userId, bool isFresh = false) => Get<Mute>(userId, isFresh);

    /// <summary>Mutes a player from now on for two hours, also when he was muted for longer.</summary>
    public async Task AddChatBanned(string bannedUserId)
    {
        if (!IsSignedIn || !Player.isChatAdministrators) return;
        var end = new Fields { [nameof(Mute.endTime)] = DateTimeUtil.GetBeiJingTime().AddHours(MuteHours) };
        await Of<Mute>().InLine(
            () => Of<Mute>().Save(new(Mute.Class, Of: bannedUserId) { Set = end, First = new Fields { ["userId"] = bannedUserId } }, bannedUserId));
    }
}
