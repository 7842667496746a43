/*
 * Maps one POST endpoint that rebuilds the signed text from the query string and the edition's app
 * key, hashes it, and answers in JSON whether the caller's signature matches.
 */
using System.Net;
using System.Security.Cryptography;
using System.Text;
using Microsoft.AspNetCore.Builder;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Routing;

namespace Velmora.Server;

/// <summary>
/// Simulates a publisher's service that verifies users, with the protocol of the real service. Only accepts requests
/// from this machine.
/// </summary>
sealed class FakePublisherService(Edition edition)
{
    const string Path = "/api/cp/user/check";

    public void MapEndpoints(IEndpointRouteBuilder endpoints) => endpoints.MapPost(Path, context =>
    {
        // A connection without a remote address is refused like a remote one.
        if (context.Connection.RemoteIpAddress is not { } ipAddress || !IPAddress.IsLoopback(ipAddress))
        {
            context.Response.StatusCode = StatusCodes.Status404NotFound;
            return Task.CompletedTask;
        }
        var query = context.Request.Query;
        // The caller must hash the same fields in this order, with the key last, or the hashes
        // differ.
        string signedText = $"app_id={query["app_id"]}&mem_id={query["mem_id"]}&user_token={query["user_token"]}"
            + $"&app_key={edition.Oru?.AppKey}";
        // Compared as text, so a signature in uppercase hex fails.
        bool isValid = query["sign"] == Convert.ToHexStringLower(MD5.HashData(Encoding.UTF8.GetBytes(signedText)));
        // A wrong signature isn't an HTTP error: only status "0" and msg "sign" report it.
        return context.Response.WriteAsJsonAsync(new
        {
            status = isValid ? "1" : "0",
            msg = isValid ? "" : "sign",
            openid = query["mem_id"].ToString(),
            serverNo = "1",
            userAvatar = ""
        });
    });
}
