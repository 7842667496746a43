namespace Velmora.Client.Core;

/// <summary>Redeems gift codes. The server adds the prizes to the player's account.</summary>
public sealed class TapGiftPack : Component
{
    /// <summary>
    /// Redeems a code and passes the result to one of the callbacks. <paramref name="onSuccess"/> is called even if the
    /// component has been destroyed in the meantime, because the code is used up. <paramref name="onFail"/> isn't.
    /// </summary>
    public async void ExchangeGiftPack(string giftCode, Action<GiftPackageSuccessData>? onSuccess,
        Action<GiftPackageFailData>? onFail)
    {
        string accountId = UserManager.Instance.ObjectId;
        GiftCodeResult? response = null;
        string failure = "";
        try { response = await TapDataStorage.Instance.Exchange(giftCode); }
        catch (CloudException exception)
        {
            Cloud.Log(exception);
            failure = ErrorTexts.GetMessage(exception.Code);
        }
        catch (OperationCanceledException) { return; }          // the connection was closed because the client exits
        if (accountId != UserManager.Instance.ObjectId) return;
        if (response is { Error: 0 })
        {
            var prizes = response.Prizes.Select(static prize =>
                new PrizeInfo { name = prize.name, number = prize.number });
            onSuccess?.Invoke(new() { success = true, content_obj = [.. prizes] });
        }
        else if (!IsDestroyed) onFail?.Invoke(new() { error = response?.Error ?? 0, message = failure });
    }
}

// The types below and their fields are named like the responses of the store platform's service for gift codes. The
// client doesn't use all fields.

public sealed class GiftPackageSuccessData
{
    public string activity_id = "";
    public PrizeInfo content = new();

    /// <summary>The prizes that the player has received.</summary>
    public List<PrizeInfo> content_obj = [];

    public string nonce_str = "", sign = "";
    public long timestamp;
    public bool success;
    public int error;
    public string c_sign = "";
    public customInfo custom = new();
}

public sealed class PrizeInfo
{
    public string name = "";
    public int number;
}

public sealed class customInfo
{
    public List<int> seasons = [];
}

public sealed class GiftPackageFailData
{
    public int error;

    /// <summary>Why the code couldn't be checked; empty if it was rejected, or if the session has ended.</summary>
    public string message = "";
    public FailInfo info = new();
}

public sealed class FailInfo
{
    public string dev_message = "", hint = "";
}
