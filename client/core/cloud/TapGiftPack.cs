using System.Net.Http.Headers;
using System.Security.Cryptography;
using System.Text;
using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>Exchanges gift codes: at the store platform's service if the edition names one, else at our own server.</summary>
public sealed class TapGiftPack : Component
{
    const string Place = "api/v1.0/cdk/game/submit-simple", contentType = "application/json";

    static readonly HttpClient http = new();
    static readonly JsonSerializerOptions json = new() { IncludeFields = true };

    /// <summary>Where the service is; null: there is none.</summary>
    public string? apiUrl { get; set; } = Cloud.Edition.GiftCodes.Address is { Length: > 0 } host ? host.TrimEnd('/') + "/" + Place : null;
    public string clientId { get; set; } = Cloud.Edition.GiftCodes.ClientId;
    public string nonceStr { get; set; } = Cloud.Edition.GiftCodes.Nonce;

    /// <summary>
    /// One of the two is called when the answer has come. The code is used up then, so its prizes arrive also when the component
    /// has gone meanwhile; a refusal has nobody to hear it any more.
    /// </summary>
    public async void ExchangeGiftPack(string giftCode, Action<GiftPackageSuccessData>? onSuccess, Action<GiftPackageFailData>? onFail)
    {
        string who = UserManager.Instance.ObjectId;
        var (gift, refusal) = apiUrl != null ? await AskService(apiUrl, giftCode) : await AskServer(giftCode);
        if (who != UserManager.Instance.ObjectId) return;
        if (gift != null) onSuccess?.Invoke(gift);
        else if (!IsDestroyed) onFail?.Invoke(refusal ?? new());
    }

    static async Task<(GiftPackageSuccessData?, GiftPackageFailData?)> AskServer(string giftCode) =>
        await Cloud.OrNone(() => Cloud.Connection.Ask(new ExchangeCode(giftCode))) switch
        {
            { Error: 0 } answer => (new() { success = true, content_obj = [.. answer.Prizes.Select(prize => new PrizeInfo { name = prize.name, number = prize.number })] }, null),
            var answer => (null, new() { error = answer?.Error ?? 0 })
        };

    async Task<(GiftPackageSuccessData?, GiftPackageFailData?)> AskService(string url, string giftCode)
    {
        int timestamp = (int)(DateTimeUtil.GetWorldTime() - DateTime.UnixEpoch).TotalSeconds;
        string body = JsonSerializer.Serialize(new
        {
            client_id = clientId, gift_code = giftCode, character_id = UserManager.Instance.ObjectId, nonce_str = nonceStr, timestamp,
            sign = GetSign(timestamp, nonceStr, clientId)
        });
        string reply = "", fault = "";
        try
        {
            using var answer = await http.PostAsync(url, new StringContent(body, Encoding.UTF8, new MediaTypeHeaderValue(contentType)));
            reply = await answer.Content.ReadAsStringAsync();
            if (!answer.IsSuccessStatusCode) fault = $"{(int)answer.StatusCode} {answer.ReasonPhrase}";
        }
        catch (Exception e) when (e is HttpRequestException or TaskCanceledException or UriFormatException or InvalidOperationException) { fault = e.Message; }
        Simulation.Log.Message(fault == "" ? "API request succeeded" : "API request failed: " + fault);
        Simulation.Log.Message(reply);
        return fault == "" ? (Read<GiftPackageSuccessData>(reply), null) : (null, Read<GiftPackageFailData>(reply));
    }

    public string GetSign(int timestamp, string nonceStr, string clientId) =>
        Convert.ToHexStringLower(SHA1.HashData(Encoding.UTF8.GetBytes($"{timestamp}{nonceStr}{clientId}")));

    /// <summary>Whatever the service says that isn't understood leaves an empty record.</summary>
    static T Read<T>(string reply) where T : new()
    {
        try { return JsonSerializer.Deserialize<T>(reply, json) ?? new(); }
        catch (JsonException) { return new(); }
    }
}

// The service's answers, by its names.

public sealed class GiftPackageSuccessData
{
    public string activity_id = "";
    public PrizeInfo content = new();
    public List<PrizeInfo> content_obj = [];
    public string nonce_str = "", sign = "";
    public long timestamp;
    public bool success;
    public int error;
    public string c_sign = "";
    public customInfo custom = new();
}

public sealed class PrizeInfo
{
    public string name = "";
    public int number;
}

public sealed class customInfo
{
    public List<int> seasons = [];
}

public sealed class GiftPackageFailData
{
    public int error;
    public string message = "";
    public FailInfo info = new();
}

public sealed class FailInfo
{
    public string dev_message = "", hint = "";
}
