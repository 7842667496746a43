namespace Velmora.Client.Core;

/// <summary>The account: name, balances, unlocked items.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the row of an account. Without IDs, returns the row of the signed-in player.</summary>
    public async Task<Row?> GetUserData(string? objectId = null, string? userId = null,
        Action<bool, Row?>? onCompleted = null)
    {
        bool isRead = false;
        Row? row = null;
        if (IsSignedIn)
        {
            try
            {
                bool isOther = !string.IsNullOrEmpty(objectId) && objectId != Player.userDataObjectId;
                row = isOther ? await Find(Account.Class, objectId!) : await Read<Account>(userId);
                isRead = true;
            }
            catch (CloudException) { }                  // isRead stays false
        }
        onCompleted?.Invoke(isRead, row);
        return row;
    }

    public Task SaveAvatar() => SaveFields<Account>(new() { [nameof(Account.userAvatar)] = Player.Avatar });

    /// <param name="skinsIndex">the skins to change, by hero; other heroes keep theirs</param>
    public Task UpdateSkinsIndex(Dictionary<string, int> skinsIndex) =>
        SaveFields<Account>(Entries(nameof(Account.skinsIndex), skinsIndex));

    public async Task<int> GetVoucher()
    {
        await Read<Account>(Player.ObjectId);
        return Player.Voucher;
    }

    /// <summary>
    /// Redeems a gift code. The response doesn't contain the player's new balances, so they are requested, too.
    /// </summary>
    public async Task<GiftCodeResult> Exchange(string code)
    {
        var response = await Cloud.Connection.Request(new RedeemGiftCode(code));
        await Cloud.TryRequest(GetCache<Account>().Request);
        return response;
    }

    public async Task<bool> IsDuplicateName(string name) =>
        IsSignedIn && await Cloud.Connection.Request(new IsNameTaken(name));

    /// <summary>Updates the balances on the screen after the server has sent the account.</summary>
    static void ShowBalances()
    {
        MenuManager.Instance?.UpdateCoin(Player.Coin);
        MenuManager.Instance?.UpdateVoucher();
    }
}
