using System.Net.Http.Headers;
using System.Security.Cryptography;
using System.Text;
using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// Redeems gift codes at the store platform's service. The service knows the codes, and this server tells it which
/// player redeems one.
/// </summary>
sealed class PlatformCodeService(GiftCodeService settings, TimeProvider clock)
{
    const string Path = "api/v1.0/cdk/game/submit-simple", ContentType = "application/json";

    /// <summary>The service's error code for a code that this player has used before.</summary>
    public const int UsedCode = 100016;

    /// <summary>The timeout is long, because after a timeout nobody knows whether the code is used up.</summary>
    static readonly HttpClient http = new() { Timeout = TimeSpan.FromMinutes(2) };

    const int Attempts = 5;

    sealed record Reply(int error = 0, GiftCodeReward[]? content_obj = null);

    /// <returns>
    /// <c>IsFirst</c> is false if an earlier attempt may have reached the service and its response was lost.
    /// </returns>
    public async Task<(GiftCodeResult Answer, bool IsFirst)> Redeem(string code, string player)
    {
        int attempts = 0;
        int timestamp = (int)clock.GetUtcNow().ToUnixTimeSeconds();
        string body = JsonSerializer.Serialize(new
        {
            client_id = settings.ClientId,
            gift_code = code,
            character_id = player,
            nonce_str = settings.Nonce,
            timestamp,
            sign = GetSign(timestamp, settings.Nonce, settings.ClientId)
        });
        try
        {
            // Repeat the request if the response may have been lost, but not if the service can't be reached at all.
            using var response = await Retry.Run(() =>
            {
                attempts++;
                string url = settings.Address.TrimEnd('/') + "/" + Path;
                var content = new StringContent(body, Encoding.UTF8, new MediaTypeHeaderValue(ContentType));
                return http.PostAsync(url, content);
            }, Attempts, canRetry: static exception => exception is TaskCanceledException
                or HttpRequestException
                {
                    HttpRequestError: HttpRequestError.ResponseEnded or HttpRequestError.Unknown
                });
            string json = await response.Content.ReadAsStringAsync();
            var reply = JsonSerializer.Deserialize<Reply>(json, CloudJson.Options) ?? new();
            int error = 0;
            if (!response.IsSuccessStatusCode) error = reply.error != 0 ? reply.error : (int)response.StatusCode;
            var prizes = error == 0 ? reply.content_obj : null;
            return (new(error, prizes ?? []), attempts == 1);
        }
        catch (Exception exception) when (exception is HttpRequestException or TaskCanceledException
            or UriFormatException or InvalidOperationException or JsonException)
        {
            throw new CloudException(CloudError.NotAvailable,
                "the gift code service doesn't respond: " + exception.Message);
        }
    }

    /// <summary>Returns the signature of a request to the platform's service.</summary>
    public static string GetSign(int timestamp, string nonceStr, string clientId) =>
        Convert.ToHexStringLower(SHA1.HashData(Encoding.UTF8.GetBytes($"{timestamp}{nonceStr}{clientId}")));
}
