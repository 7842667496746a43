/*
 * Creates, reads and updates the player's account row, and looks up the rows of other players. The
 * player's own row goes through userData, whose Mine is the held copy, while other players' rows
 * come from Find or accounts. The save methods put only the fields to change into a set and hand
 * it to Tell or Set. Known carries a row's values over to Player and then refreshes the balances
 * in the menu.
 */
namespace Velmora.Client.Core;

/// <summary>The account: name, balances, what is unlocked, what was received.</summary>
public partial class TapDataStorage
{
    /// <summary>Other players change theirs at any time, so these aren't held.</summary>
    readonly PlayersRows accounts = new("UserForm");

    /// <summary>Makes the account's row. Nothing when the player has one already.</summary>
    public async Task<Row?> InitUserData()
    {
        // Null is also the result when a row exists already, so it doesn't tell the caller which
        // of the two happened.
        if (!IsSignedIn) return null;
        return await Cloud.OrNone(() => userData.InLine(async () =>
        {
            if (await userData.Read(isFresh: true) != null) return null;
            // Name, avatar and ID are taken from Player, so they must be set before this call.
            return await userData.Write(null, new()
            {
                ["coin"] = Player.isTestUsers ? 100000 : 0, ["voucher"] = 0, ["userName"] = Player.UserName, ["userAvatar"] = Player.Avatar,
                ["userId"] = Player.ObjectId, ["recordId"] = "", ["receivedRewardIds"] = "", ["isCompletedNoviceGuidance"] = false
            });
        }));
    }

    /// <summary>An account's row. Without arguments, or with empty ones, the player's own is asked for anew; with his id the held one serves.</summary>
    public async Task<Row?> GetUserData(string? objectId = null, string? userId = null, Action<bool, Row?>? onCompleted = null)
    {
        bool isRead = false;
        Row? row = null;
        // Yielding first means that onCompleted isn't called before the caller has its task back.
        if (!IsSignedIn) await Task.Yield();
        else
            try
            {
                if (objectId == "") objectId = null;
                if (userId == "") userId = null;
                // No arguments gives isFresh, and so does the ID of the player's own row. The
                // player's userId alone gives only isOwn, which accepts the held row.
                bool isOwn = userId == Player.ObjectId, isFresh = objectId == null ? userId == null : objectId == Player.userDataObjectId;
                row = isOwn && userData.Mine != null ? await userData.Read()
                    : isOwn || isFresh ? await userData.Read(isFresh: true)
                    : objectId != null ? await Find("UserForm", objectId) : await accounts.Find(userId!);
                // True with a null row means that the lookup worked but found nothing; after a
                // CloudException it stays false.
                isRead = true;
            }
            catch (CloudException) { }
        onCompleted?.Invoke(isRead, row);
        return row;
    }

    public Task SaveUserData(string? name = null, string? recordId = null)
    {
        // A null argument leaves its field out, whereas an empty string is written.
        var fields = new Fields();
        if (name != null) fields["userName"] = name;
        if (recordId != null) fields["recordId"] = recordId;
        return Tell(userData, fields);
    }

    public Task SaveAvatar() => Tell(userData, new() { ["userAvatar"] = Player.Avatar });
    public Task SaveChangeNameCount(int changeNameCount) => Set(userData, new() { ["changeNameCount"] = changeNameCount });
    /// <summary>
    /// The dictionary is passed on whole as the field's value; nothing here merges it with the
    /// current one.
    /// </summary>
    public Task UpdateUnLockHero(Dictionary<string, bool> unlockHero) => Set(userData, new() { ["unlockHero"] = unlockHero });
    public Task UpdateUnLockEmoticon(Dictionary<string, bool> unlockEmoticon) => Set(userData, new() { ["unlockEmoticon"] = unlockEmoticon });
    public Task UpdateUnLockSkins(Dictionary<string, bool> unlockSkins) => Set(userData, new() { ["unlockSkins"] = unlockSkins });
    public Task UpdateSkinsIndex(Dictionary<string, int> skinsIndex) => Set(userData, new() { ["skinsIndex"] = skinsIndex });
    public Task UpdateSignInData(int signinDay, string time) => Set(userData, new() { ["signInDay"] = signinDay, ["signInTime"] = time });

    /// <summary>
    /// The day has its own field, but signInTime is the one that UpdateSignInData writes too.
    /// </summary>
    public Task UpdateFirstWeekRewardsSignInData(bool isfirstWeekRewards, int signinDay, string time) =>
        Set(userData, new() { ["isfirstWeekRewards"] = isfirstWeekRewards, ["firstWeekRewardsSignInDay"] = signinDay, ["signInTime"] = time });

    public Task CompletedNoviceGuidance() => Tell(userData, new() { ["isCompletedNoviceGuidance"] = true });
    public Task SetReceivedRewardIds(string receivedRewardIds) => Set(userData, new() { ["receivedRewardIds"] = receivedRewardIds });

    public async Task<int> GetVoucher()
    {
        // The returned row is ignored, because the balance is taken from Player afterwards.
        await userData.Read(isFresh: true);
        return Player.Voucher;
    }

    /// <summary>
    /// False when signed out, without asking the server. The search is by name only, so the
    /// player's own row counts as well.
    /// </summary>
    public async Task<bool> IsDuplicateName(string name) =>
        IsSignedIn && await Cloud.Connection.Ask(new CountRows(new Search("UserForm").Where("userName", name))) > 0;

    /// <summary>What the server says he has is what he has: nobody else writes these.</summary>
    static void Known(Row row)
    {
        (Player.userData, Player.userDataObjectId) = (row, row.Id);
        (Player.Coin, Player.Cash, Player.Voucher) = (row.Int("coin"), row.Int("cash"), row.Int("voucher"));
        // A row without this field leaves the current dictionary in place.
        Player.unlockHero = row.As<Dictionary<string, bool>>("unlockHero") ?? Player.unlockHero;
        Player.unlockSkin = row.As<Dictionary<string, bool>>("unlockSkins") ?? Player.unlockSkin;
        Player.unlockEmoticon = row.As<Dictionary<string, bool>>("unlockEmoticon") ?? Player.unlockEmoticon;
        // The menu may not exist yet. The balances are assigned first because UpdateCoin gets its
        // number from Player.
        MenuManager.Instance?.UpdateCoin(Player.Coin);
        MenuManager.Instance?.UpdateVoucher();
    }
}
