using System.Net;
using System.Security.Cryptography;
using System.Text;
using System.Text.Json;
using Microsoft.AspNetCore.Builder;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Routing;

namespace Velmora.Server;

/// <summary>Stands in for the store platform's gift codes. It speaks as that service does, and only to this machine.</summary>
sealed class GiftCodes(Database database, Records records, Edition edition, TimeProvider clock)
{
    public const string Path = "/api/v1.0/cdk/game/submit-simple";
    const int BadSign = 100001, Unknown = 100006, Expired = 100008, Used = 100016, NoneLeft = 100025;

    sealed record Request(string? client_id, string? gift_code, string? character_id, string? nonce_str, long timestamp, string? sign);
    sealed record Code(DateTime? until, int? most, JsonElement prizes);

    public void Open(IEndpointRouteBuilder web) => web.MapPost(Path, Answer);

    async Task Answer(HttpContext context)
    {
        if (context.Connection.RemoteIpAddress is not { } from || !IPAddress.IsLoopback(from))
        {
            context.Response.StatusCode = StatusCodes.Status404NotFound;
            return;
        }
        Request? request = null;
        try { request = await JsonSerializer.DeserializeAsync<Request>(context.Request.Body, CloudJson.Options); }
        catch (JsonException) { }
        var (error, prizes) = request == null || !IsSigned(request) ? (BadSign, default) : await database.Change(work => Take(work, request));
        context.Response.StatusCode = error == 0 ? StatusCodes.Status200OK : StatusCodes.Status400BadRequest;
        context.Response.ContentType = "application/json";
        await JsonSerializer.SerializeAsync(context.Response.Body, error == 0
            ? new { content_obj = prizes, success = true, error, timestamp = clock.GetUtcNow().ToUnixTimeSeconds() }
            : (object)new { error, message = "this code gives nothing" }, CloudJson.Options);
    }

    bool IsSigned(Request request)
    {
        var text = Encoding.UTF8.GetBytes($"{request.timestamp}{request.nonce_str}{request.client_id}");
        return request.client_id == edition.GiftCodes.ClientId && request.sign == Convert.ToHexStringLower(SHA1.HashData(text));
    }

    async Task<(int, JsonElement)> Take(Work work, Request request)
    {
        // Holding the code's row puts those who type it at the same moment in line.
        if (await work.First<string>("update record set revision = revision + 1 where class = 'GiftCode' and data->>'code' = @gift_code returning data",
            new { request.gift_code }) is not { } data) return (Unknown, default);
        var code = JsonSerializer.Deserialize<Code>(data, CloudJson.Options)!;
        if (clock.GetUtcNow().UtcDateTime > code.until) return (Expired, default);
        string use = request.gift_code + ":";
        if (await work.First<int>("select count(*) from record where class = '_GiftUse' and id = @id", new { id = use + request.character_id }) > 0) return (Used, default);
        if (code.most is { } most && await work.First<int>("select count(*) from record where class = '_GiftUse' and owner = @gift_code", new { request.gift_code }) >= most)
            return (NoneLeft, default);
        await records.Insert(work, "_GiftUse", use + request.character_id, request.gift_code!, [], isOnly: false);
        return (0, code.prizes);
    }
}
