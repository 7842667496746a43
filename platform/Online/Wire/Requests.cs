using System.Text.Json;

namespace Velmora.Online;

/// <summary>Something to ask the server, with the kind of its answer.</summary>
public interface IRequest<TReply>;

/// <summary>Something that the server changes: once, however often the request reaches it.</summary>
public interface IChange<TReply> : IRequest<TReply>;

/// <summary>A request on its way. Repeated, it has the same number.</summary>
/// <param name="Account">Who asks. If he has signed out meanwhile, nobody else does it in his place.</param>
public sealed record Envelope(string Name, Guid Number, string? Account, JsonElement Body);

/// <summary>What comes back: a result, or why there is none.</summary>
public sealed record Answer(JsonElement Result, int Code = 0, string? Message = null);

/// <summary>Something that the server tells without being asked.</summary>
public sealed record Notice(string Name, JsonElement Body);
