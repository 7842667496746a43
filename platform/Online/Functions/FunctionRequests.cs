namespace Velmora.Online;

/// <summary>A request to check whether this version of the game may play. Sent before sign-in.</summary>
/// <param name="Rules">Fingerprint of the match rules that the client uses.</param>
public sealed record VerifyVersion([MaxSize(100)] string Version, [MaxSize(100)] string Channel,
    [MaxSize(MaxSize.Id)] string Rules = "") : IRequest<CloudResult>;

/// <param name="code">
/// 0: the client may continue; 1: the client is outdated; <see cref="ServerOutdated"/>. <paramref name="msg"/> says why
/// the client may not continue.
/// </param>
/// <param name="page">Web page with the newest version; empty: players have to ask the operator.</param>
public readonly record struct CloudResult(int code, string msg, string page = "")
{
    /// <summary>The server is older than the client.</summary>
    public const int ServerOutdated = 2;
}

/// <summary>A purchase in the trial shop, which takes no money. Only some servers have this shop.</summary>
/// <param name="Key">The product, such as "Product1" or "MonthlyCard".</param>
/// <param name="Order">The order to pay; empty for stores without orders.</param>
public sealed record BuyInTestShop([MaxSize(MaxSize.Id)] string Key, [MaxSize(MaxSize.Id)] string Order = "")
    : IChange<string>;

/// <summary>A request for the keys of products that were paid for but not delivered yet.</summary>
public sealed record ListUndeliveredPurchases : IRequest<string[]>;

/// <summary>
/// A request for the address of the player's avatar on the store platform. The tokens come from the player's sign-in to
/// the platform.
/// </summary>
public sealed record GetPlatformAvatar([MaxSize(4000)] string AccessToken, [MaxSize(4000)] string MacKey)
    : IRequest<string>;

/// <summary>
/// The message that a publisher's server sends when an order was paid. In trials the client sends it.
/// </summary>
/// <param name="Product">The product's ID with the publisher.</param>
/// <param name="Transaction">The publisher's ID of the payment.</param>
public sealed record PayOrderInTestShop([MaxSize(MaxSize.Id)] string Order, [MaxSize(MaxSize.Id)] string Product,
    [MaxSize(MaxSize.Id)] string Transaction) : IChange<bool>;
