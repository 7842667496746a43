using System.Security.Cryptography;
using System.Text;
using System.Text.Json;
using Velmora.Engine;

namespace Velmora.Client;

/// <summary>Checks with the service of the publisher "oru" that its users are who they claim to be.</summary>
static class OruUsers
{
    /// <summary>The response of the publisher's service. The status of a valid user is "1".</summary>
    sealed record OruValidateLogonResult(string? status, string? msg, string? openid, string? serverNo,
        string? userAvatar);

    static readonly HttpClient http = new(new SocketsHttpHandler { UseProxy = false })
    {
        Timeout = Timeout.InfiniteTimeSpan
    };

    /// <returns>the URL of the user's avatar; null if they are rejected</returns>
    public static async Task<string?> ValidateLogon(App app, string userId, string userToken)
    {
        var publisherSettings = Cloud.Edition.Oru ?? new("", 0, "");
        // The signature covers the plain values. In the URL, the values are escaped so that they can't add parameters.
        string sign = EncryptMD5($"app_id={publisherSettings.AppId}&mem_id={userId}&user_token={userToken}"
            + $"&app_key={publisherSettings.AppKey}");
        string query = $"app_id={publisherSettings.AppId}&mem_id={Uri.EscapeDataString(userId)}"
            + $"&user_token={Uri.EscapeDataString(userToken)}&sign={sign}";
        var host = publisherSettings.Host.Length > 0 ? new Uri(publisherSettings.Host)
            : await Cloud.Connection.GetAddress();
        // The publisher's service gets the same timeout as the game's server.
        using var timeout = new CancellationTokenSource(Cloud.Connection.RequestTimeout);
        try
        {
            using var response = await http.PostAsync(new Uri(host, "/api/cp/user/check?" + query), null,
                timeout.Token);
            string json = await response.Content.ReadAsStringAsync(timeout.Token);
            var result = JsonSerializer.Deserialize<OruValidateLogonResult>(json)
                ?? throw new JsonException("the response is empty");
            if (result.status == "1") return result.userAvatar ?? "";
            PopUpUI.GetOrCreate(app.Scenes.All[^1])
                .ShowPopUp("提示", "validate logon fail:" + result.msg, "确定", "退出游戏", app.Close, app.Close);
        }
        catch (Exception exception) when (exception is HttpRequestException or TaskCanceledException or JsonException)
        {
            Log.Error("Login talvent: " + exception.Message);
        }
        return null;
    }

    /// <summary>Returns the MD5 hash of a text as hexadecimal digits in lower case.</summary>
    public static string EncryptMD5(string text) =>
        Convert.ToHexStringLower(MD5.HashData(Encoding.UTF8.GetBytes(text)));
}
