namespace Velmora.Client.Core;

/// <summary>
/// What a player reads when the server refuses what he has pressed: each of its reasons has its words here, and a test misses them where
/// one has none. Whoever knows better what a reason means to him says that, and leaves the rest to this.
/// </summary>
public static class Reason
{
    public const string NoLine = "没连上服务器，请再试一次", Outdated = "请更新到最新版本", HasChanged = "刚刚有变化，请再确认一次",
        IsBusy = "服务器繁忙，请稍后再试";

    internal static readonly IReadOnlyDictionary<int, string> Words = new Dictionary<int, string>
    {
        [Refused.NotSignedIn] = "",                     // he has signed out meanwhile
        [Refused.NoAnswer] = NoLine,
        [Refused.Outdated] = Outdated,
        // What he saw held when he was shown it.
        [Refused.NotAvailable] = HasChanged, [Refused.NotFound] = HasChanged, [Refused.Gone] = HasChanged, [Refused.Changed] = HasChanged,
        [Refused.Already] = HasChanged, [Refused.TooLittle] = HasChanged,
        [Refused.StaleChallenge] = IsBusy, [Refused.BadRequest] = IsBusy, [Refused.Forbidden] = IsBusy, [Refused.TooLarge] = IsBusy,
        [Refused.TooOften] = IsBusy, [Refused.Later] = IsBusy, [Refused.Fault] = IsBusy
    };

    public static string Of(int code) => Words.GetValueOrDefault(code, IsBusy);

    /// <param name="refused">for reasons that are none of the player's business</param>
    public static string Why(this Payment payment, string refused) => payment switch
    {
        Payment.Failed => NoLine,
        Payment.Outdated => Outdated,
        Payment.Changed or Payment.Already or Payment.TooLittle => HasChanged,
        _ => refused
    };
}
