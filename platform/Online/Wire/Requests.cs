using System.Text.Json;

namespace Velmora.Online;

/// <summary>A request to the server, with the type of its response.</summary>
public interface IRequest<TReply>;

/// <summary>A request that changes something. The server carries it out once, however often it arrives.</summary>
public interface IChange<TReply> : IRequest<TReply>;

/// <summary>A request as it is sent. Repeats have the same number.</summary>
/// <param name="Account">
/// The caller's account ID. The server refuses the request if the connection now belongs to another account.
/// </param>
public sealed record Envelope(string Name, Guid Number, string? Account, JsonElement Body);

/// <summary>A response: a result, or the reason why there is none.</summary>
public sealed record Response(JsonElement Result, int Code = 0, string? Message = null);

/// <summary>The content of a notification. The name of the type is sent as the notification's name.</summary>
public interface INotification;

/// <summary>A notification as the server sends it, without a request.</summary>
public sealed record Notification(string Name, JsonElement Body);
