namespace Velmora.Client.Core;

/// <summary>Exchanges gift codes at our server, which gives what they are worth.</summary>
public sealed class TapGiftPack : Component
{
    /// <summary>
    /// One of the two is called when the answer has come. The code is used up then, so its prizes arrive also when the component
    /// has gone meanwhile; a refusal has nobody to hear it any more.
    /// </summary>
    public async void ExchangeGiftPack(string giftCode, Action<GiftPackageSuccessData>? onSuccess, Action<GiftPackageFailData>? onFail)
    {
        string accountId = UserManager.Instance.ObjectId;
        var (answer, refusal) = (new GiftCodeResult(0, []), "");
        try { answer = await TapDataStorage.Instance.Exchange(giftCode); }
        catch (CloudException exception)
        {
            Cloud.Log(exception);
            refusal = ErrorTexts.GetMessage(exception.Code);
        }
        catch (OperationCanceledException) { return; }          // the connection has been given up: the game ends
        if (accountId != UserManager.Instance.ObjectId) return;
        if (refusal == "" && answer.Error == 0)
            onSuccess?.Invoke(new()
                { success = true, content_obj = [.. answer.Prizes.Select(static prize => new PrizeInfo { name = prize.name, number = prize.number })] });
        else if (!IsDestroyed) onFail?.Invoke(new() { error = answer.Error, message = refusal });
    }
}

// The service's answers, by its names.

public sealed class GiftPackageSuccessData
{
    public string activity_id = "";
    public PrizeInfo content = new();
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

    /// <summary>Nobody has looked at the code, and why; "": somebody has.</summary>
    public string message = "";
    public FailInfo info = new();
}

public sealed class FailInfo
{
    public string dev_message = "", hint = "";
}
