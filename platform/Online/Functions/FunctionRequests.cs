namespace Velmora.Online;

/// <summary>Whether this version of the game may go on. Asked before anybody signs in.</summary>
/// <param name="Rules">the fingerprint of those that it plays by</param>
public sealed record VerifyVersion([Most(100)] string Version, [Most(100)] string Channel, [Most(Most.Id)] string Rules = "") : IRequest<CloudResult>;

/// <param name="code">0: go on; otherwise <paramref name="msg"/> says why not</param>
/// <param name="page">where the newest version is to be had; empty: whoever runs the server knows</param>
public readonly record struct CloudResult(int code, string msg, string page = "");

/// <summary>Buys in the shop that takes no money, where a server has one.</summary>
/// <param name="Key">such as "Product1" or "MonthlyCard"</param>
/// <param name="Order">that it pays; none in stores that have no orders</param>
public sealed record BuyOnTrial([Most(Most.Id)] string Key, [Most(Most.Id)] string Order = "") : IChange<string>;

/// <summary>Keys of what was paid for and not handed out yet.</summary>
public sealed record ListPaid : IRequest<string[]>;

/// <summary>The address of the picture that a player has in the store. What he got when he signed in there opens it.</summary>
public sealed record AskStoreFace([Most(4000)] string AccessToken, [Most(4000)] string MacKey) : IRequest<string>;

/// <summary>What a publisher's server tells ours when an order was paid; on trial the game tells it.</summary>
/// <param name="Product">its id at the publisher</param>
/// <param name="Transaction">the publisher's number for this payment</param>
public sealed record PayOrderOnTrial([Most(Most.Id)] string Order, [Most(Most.Id)] string Product, [Most(Most.Id)] string Transaction) : IChange<bool>;
