namespace Velmora.Client.Core;

/// <summary>The account: name, balances, what is unlocked, what was received.</summary>
public partial class TapDataStorage
{
    /// <summary>Other players change theirs at any time, so these aren't held.</summary>
    readonly PlayersRows accounts = new(Account.Class);

    /// <summary>An account's row. Without arguments, or with empty ones, the player's own is asked for anew; with his id the held one serves.</summary>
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

    /// <param name="skinsIndex">for these heroes; the others wear what they wear</param>
    public Task UpdateSkinsIndex(Dictionary<string, int> skinsIndex) => Tell<Account>(Entries(nameof(Account.skinsIndex), skinsIndex));

    /// <summary>As it is now, whatever was done on other devices.</summary>
    public Task ReadAccount() => Of<Account>().InLine(() => Of<Account>().Read(isFresh: true));

    public async Task<int> GetVoucher()
    {
        await ReadAccount();
        return Player.Voucher;
    }

    public async Task<bool> IsDuplicateName(string name) => IsSignedIn && await Cloud.Connection.Ask(new IsNameTaken(name));

    /// <summary>What the server says he has is what he has: nobody else writes these.</summary>
    static void Known()
    {
        MenuManager.Instance?.UpdateCoin(Player.Coin);
        MenuManager.Instance?.UpdateVoucher();
    }
}
