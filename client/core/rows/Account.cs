namespace Velmora.Client.Core;

/// <summary>The account: name, balances, unlocked items.</summary>
public partial class TapDataStorage
{
    /// <summary>Other players' accounts aren't cached, because they can change at any time.</summary>
    readonly PlayersRows accounts = new(Account.Class);

    /// <summary>
    /// Returns the row of an account. Without arguments, or with empty ones, the player's own is
    /// reloaded; with the player's ID the cached one is enough.
    /// </summary>
    public async Task<Row?> GetUserData(string? objectId = null, string? userId = null, Action<bool, Row?>? onCompleted = null)
    {
        bool isRead = false;
        Row? row = null;
        if (!IsSignedIn) await Task.Yield();
        else
            try
            {
                if (objectId == "") objectId = null;
                if (userId == "") userId = null;
                bool isOwn = userId == Player.ObjectId, isFresh = objectId == null ? userId == null : objectId == Player.userDataObjectId;
                row = isOwn && Of<Account>().Mine != null ? await Of<Account>().Read()
                    : isOwn || isFresh ? await Of<Account>().Read(isFresh: true)
                    : objectId != null ? await Find(Account.Class, objectId) : await accounts.Find(userId!);
                isRead = true;
            }
            catch (CloudException) { }
        onCompleted?.Invoke(isRead, row);
        return row;
    }

    public Task SaveAvatar() => Tell<Account>(new() { [nameof(Account.userAvatar)] = Player.Avatar });

    /// <param name="skinsIndex">the skins to change, by hero; other heroes keep theirs</param>
    public Task UpdateSkinsIndex(Dictionary<string, int> skinsIndex) => Tell<Account>(Entries(nameof(Account.skinsIndex), skinsIndex));

    /// <summary>Reloads the account, which may have changed on another device.</summary>
    public Task ReadAccount() => Of<Account>().InLine(() => Of<Account>().Read(isFresh: true));

    public async Task<int> GetVoucher()
    {
        await ReadAccount();
        return Player.Voucher;
    }

    public async Task<bool> IsDuplicateName(string name) => IsSignedIn && await Cloud.Connection.Ask(new IsNameTaken(name));

    /// <summary>Updates the balances on the screen after the server has sent the account.</summary>
    static void ShowBalances()
    {
        MenuManager.Instance?.UpdateCoin(Player.Coin);
        MenuManager.Instance?.UpdateVoucher();
    }
}
