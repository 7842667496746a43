using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>What only the server may do: it changes vouchers and credit, and says whether this version may play.</summary>
public sealed partial class TapCloud
{
    const int MatchesBeforeJudging = 6;

    static readonly Own<TapCloud> own = new(static () => new());

    /// <param name="code">0 done, 2 too few vouchers, anything else failed</param>
    /// <param name="rows">the player's rows that were changed with it</param>
    public readonly record struct VoucherResult(int code, int voucher, RowData?[]? rows = null);

    public static TapCloud Instance => own.Value;

    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// Pays with vouchers or gets some. What that buys is written down by the same change, or nothing is:
    /// <code>await TapCloud.Instance.ChangeVoucher(ChangeVoucherKey.BuyHero128, "购买英雄", buys: Unlock.Hero("圣女"))</code>
    /// </summary>
    public Task<Payment> ChangeVoucher(ChangeVoucherKey key, string content, Action<int>? onCallback = null, params Change[] buys) =>
        ChangeVoucher(new(Player.ObjectId, key.ToString(), content, buys: buys), onCallback);

    public Task<Payment> ReduceVoucher(int value, string content, Action<int>? onCallback = null, params Change[] buys) =>
        ChangeVoucher(new(Player.ObjectId, nameof(ChangeVoucherKey.ReduceVoucher), content, value, buys), onCallback, showsBalance: true);

    /// <summary>The balance comes with every answer, also with a refusal. Without an answer nobody is called back.</summary>
    static async Task<Payment> ChangeVoucher(VoucherRequest request, Action<int>? onCallback, bool showsBalance = false)
    {
        VoucherResult result;
        try
        {
            // Vouchers lie in the account's row: one change waits for the other there, so the newest balance is told last.
            result = await TapDataStorage.Instance.Together([new("UserForm"), .. request.buys ?? []], async () => CloudJson.Read<VoucherResult>(await Run("changeVoucher", request)), result => result.rows);
        }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            return refusal.Code == Refused.Already ? Payment.Already : Payment.Failed;
        }
        if (request.userId != Player.ObjectId) return Payment.Failed;
        Player.Voucher = result.voucher;
        if (showsBalance) MenuManager.Instance?.UpdateVoucher();
        onCallback?.Invoke(result.code);
        return (Payment)result.code;
    }

    public async Task<CloudResult?> VerifyVersion(string gameVersion, string appChannel)
    {
        try { return await Cloud.Connection.Ask(new VerifyVersion(gameVersion, appChannel)); }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            return null;
        }
    }

    /// <summary>The address of the picture that the player has in the store now; null: nobody knows.</summary>
    public async Task<string?> SyncTapUserProfile()
    {
        if (Player.TapAuthAccessToken == "" || Player.TapAuthMacKey == "") return null;
        var answer = await Cloud.OrNone(() => Run("SyncTapUserProfile", new TapProfileRequest(Player.TapAuthAccessToken, Player.TapAuthMacKey)));
        return answer.ValueKind == JsonValueKind.Object ? CloudJson.Read<TapProfile>(answer).data?.avatar : null;
    }

    public Task AccusationDeductsCreditScore(string roomName, string mode, AccusationPlayerInfo target, List<AccusationInfo> accusationInfos) => Judge(async () =>
    {
        var owner = new AccusationPlayerInfo { nickname = Player.UserName, userId = Player.ObjectId };
        Simulation.Log.Message("---:" + await Run("accusationDeductsCreditScore", new PlayerReport(owner, roomName, mode, target, accusationInfos)));
    });

    /// <summary>Testers and beginners judge nobody.</summary>
    static Task Judge(Func<Task> report) =>
        Player.isTestUsers || Player.totalField < MatchesBeforeJudging ? Task.CompletedTask : Cloud.Alone(report);

    static async Task<JsonElement> Run<T>(string function, T parameters) =>
        (await Cloud.Connection.Ask(new RunFunction(function, CloudJson.Write(parameters)))).GetProperty("result");
}

/// <summary>Everything that changes vouchers. The server goes by the name; the number in it is what it costs.</summary>
public enum ChangeVoucherKey
{
    Product1, Product2, Product3, Product4, Product5, Product6, Product7, Product8,
    BuyHero128, BuyHero158, BuyHero188, BuyHero288, BuyHero388, BuyHero488,
    BuySkin388, BuySkin588, BuySkin688,
    BuyDiscountHero48, BuyDiscountHero58,
    BuyEmoticon80, BuyEmoticonPack488, BuyNoviceGiftPack80, ChangeNickName99,
    MonthlyCardReward30, ReduceVoucher
}
