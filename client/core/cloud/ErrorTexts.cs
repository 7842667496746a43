using System.Data.Common;

namespace Velmora.Client.Core;

/// <summary>
/// The messages that players read when the server refuses their action. A test checks that every error code has one.
/// Purchases and rewards have more specific messages in <see cref="FailureTexts"/>.
/// </summary>
public static class ErrorTexts
{
    public const string NoConnection = "没连上服务器，请再试一次", Outdated = "请更新到最新版本", SituationChanged = "刚刚有变化，请再确认一次",
        ServerBusy = "服务器繁忙，请稍后再试", TooManyRequests = "一下子太多了，请稍等一会儿", LimitReached = "已经到上限了",
        WrongHostName = "服务器不认这个地址，问问开服务器的人", UnusableFiles = "游戏读写不了自己的文件，磁盘是不是满了？";

    /// <summary>
    /// Editions without payments give vouchers only as rewards, so their message mentions the daily tasks.
    /// </summary>
    public static string TooFewVouchers => UserManager.Instance.MayPay ? FailureTexts.NotEnoughVouchers
        : "点券不足，每日任务会送点券";

    internal static readonly IReadOnlyDictionary<int, string> Messages = new Dictionary<int, string>
    {
        [CloudError.NotSignedIn] = "",                     // no message, because the player has signed out
        [CloudError.NoResponse] = NoConnection,
        [CloudError.Outdated] = Outdated,
        [CloudError.WrongHostName] = WrongHostName,
        // The player's screen was out of date.
        [CloudError.NotAvailable] = SituationChanged, [CloudError.NotFound] = SituationChanged,
        [CloudError.Gone] = SituationChanged, [CloudError.Changed] = SituationChanged,
        [CloudError.AlreadyDone] = SituationChanged, [CloudError.InsufficientBalance] = SituationChanged,
        [CloudError.StaleChallenge] = ServerBusy, [CloudError.BadRequest] = ServerBusy,
        [CloudError.Forbidden] = ServerBusy,
        [CloudError.TryOtherServer] = ServerBusy, [CloudError.TryLater] = ServerBusy,
        [CloudError.InternalError] = ServerBusy,
        [CloudError.RateLimited] = TooManyRequests, [CloudError.TooLarge] = LimitReached
    };

    public static string GetMessage(int code) => Messages.GetValueOrDefault(code, ServerBusy);

    /// <summary>Returns what players can do if signing in has failed; null if they can only wait.</summary>
    public static string? GetLoginProblem(Exception error) => error switch
    {
        CloudException { Code: CloudError.WrongHostName } => WrongHostName,
        CloudException { Code: CloudError.InternalError } when Cloud.HasOwnServer => UnusableFiles,
        IOException or UnauthorizedAccessException or DbException => UnusableFiles,
        _ => null
    };

    /// <summary>Returns the message for players who didn't get what they asked for.</summary>
    public static string GetFailureText(this Outcome outcome, FailureTexts texts) => outcome switch
    {
        Outcome.Failed => NoConnection,
        Outcome.Outdated => Outdated,
        Outcome.AlreadyDone => texts.AlreadyDone ?? SituationChanged,
        Outcome.InsufficientBalance when texts.InsufficientBalance == FailureTexts.NotEnoughVouchers => TooFewVouchers,
        Outcome.InsufficientBalance => texts.InsufficientBalance ?? SituationChanged,
        Outcome.Changed => texts.Changed ?? SituationChanged,
        _ => texts.Refused
    };
}

/// <summary>
/// The messages for a purchase or another action that has failed, by reason. If a message is null, players read that
/// the situation has changed.
/// </summary>
/// <param name="Refused">for all reasons that players can't influence</param>
/// <param name="AlreadyDone">the player already has it</param>
/// <param name="InsufficientBalance">the player can't pay for it</param>
public sealed record FailureTexts(string Refused, string? AlreadyDone = null, string? InsufficientBalance = null,
    string? Changed = null)
{
    internal const string NotEnoughVouchers = "点券不足";
    const string NotEnoughTickets = "竞技券不足";

    public static readonly FailureTexts
        Reward = new("领取失败", "已领取", NotEnoughVouchers), Chest = new("领取失败"),
        Pass = new("购买失败", "已购买精英战令", NotEnoughVouchers),
        Name = new("修改失败", "名字重复，换一个试试", NotEnoughVouchers),
        HeirloomsForVouchers = new("购买失败", InsufficientBalance: NotEnoughVouchers),
        HeirloomsForTickets = new("购买失败", InsufficientBalance: NotEnoughTickets),
        PotRaise = new("追加失败", InsufficientBalance: NotEnoughTickets),
        PetHome = new(ErrorTexts.ServerBusy, "家里刚变过样，再看看", "银鱼干不足"),
            PetBook = PetHome with { InsufficientBalance = "金鱼干不足" },
        StarterPack = new("充值失败", "已拥有", Changed: "上一次付款可能还会到账，请过{paymentMinutes}分钟再试"),
        CoinPurchase = new("解锁失败", InsufficientBalance: "金币不足，无法解锁"),
        Hero = new("购买英雄《{0}》失败。", InsufficientBalance: "购买英雄《{0}》失败，点券不足。"),
        Skin = new("购买皮肤《{0}》失败。", InsufficientBalance: "购买皮肤《{0}》失败，点券不足。"),
        Emoticon = new("购买表情《{0}》失败。", InsufficientBalance: "购买表情《{0}》失败，点券不足。"),
        EmoticonPack = new("购买表情礼包《{0}》失败。", InsufficientBalance: "购买表情礼包《{0}》失败，点券不足。");
}
