namespace Velmora.Client.Core;

/// <summary>What others may see, and who may speak.</summary>
public partial class TapDataStorage
{
    const int MuteHours = 2;

    public Task<Row?> GetUserCustomPermissions(string userId) => Get(userCustomPermissions, userId);
    public Task SetUserCustomPermissions(bool hideRecord) => Tell(userCustomPermissions, new() { ["hideRecord"] = hideRecord });

    /// <param name="isFresh">asks again: somebody may have muted him meanwhile</param>
    public Task<Row?> GetChatBanned(string userId, bool isFresh = false) => If(() => chatBannedData.Read(userId, isFresh));

    /// <summary>Mutes a player from now on for two hours, also when he was muted for longer.</summary>
    public async Task AddChatBanned(string bannedUserId)
    {
        if (!IsSignedIn || !Player.isChatAdministrators) return;
        var end = new Fields { ["endTime"] = DateTimeUtil.GetBeiJingTime().AddHours(MuteHours) };
        await Cloud.Alone(() => chatBannedData.InLine(() =>
            chatBannedData.Save(new("ChatBannedForm", Of: bannedUserId) { Set = end, First = new Fields { ["userId"] = bannedUserId } }, bannedUserId)));
    }
}
