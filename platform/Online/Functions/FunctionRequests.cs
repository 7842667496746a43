using System.Text.Json;

namespace Velmora.Online;

/// <summary>What only the server may do: named operations with parameters by name.</summary>
public sealed record RunFunction(string Name, JsonElement Parameters) : IChange<JsonElement>;

/// <summary>Whether this version of the game may go on. Asked before anybody signs in.</summary>
public sealed record VerifyVersion(string Version, string Channel) : IRequest<CloudResult>;

/// <param name="code">0: go on; otherwise <paramref name="msg"/> says why not</param>
public readonly record struct CloudResult(int code, string msg);

/// <summary>Buys in the shop that takes no money, where a server has one.</summary>
/// <param name="Key">such as "Product1" or "MonthlyCard"</param>
public sealed record BuyOnTrial(string Key) : IChange<string>;

/// <summary>Keys of what was paid for and not handed out yet.</summary>
public sealed record ListPaid : IRequest<string[]>;

/// <summary>What the store gave the player when he signed in there: who has both may ask for his profile.</summary>
public sealed record TapProfileRequest(string accessToken, string macKey);

public sealed record TapProfile(TapProfileData? data);

public sealed record TapProfileData(string avatar);

/// <summary>What a publisher's server tells ours when an order was paid; on trial the game tells it.</summary>
/// <param name="Product">its id at the publisher</param>
/// <param name="Transaction">the publisher's number for this payment</param>
public sealed record PayOrderOnTrial(string Order, string Product, string Transaction) : IChange<bool>;
