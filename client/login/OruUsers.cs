using System.Security.Cryptography;
using System.Text;
using System.Text.Json;
using Velmora.Engine;

namespace Velmora.Client;

/// <summary>Asks the publisher's service whether a user is who he says.</summary>
static class OruUsers
{
    sealed record OruValidateLogonResult(string? status, string? msg, string? openid, string? serverNo, string? userAvatar);

    static readonly HttpClient http = new(new SocketsHttpHandler { UseProxy = false }) { Timeout = Timeout.InfiniteTimeSpan };

    /// <returns>where his picture is; null: he isn't let in</returns>
    public static async Task<string?> ValidateLogon(App app, string userId, string userToken)
    {
        var oru = Cloud.Edition.Oru ?? new("", 0, "");
        // What is signed stands as it is; what travels mustn't change the question.
        string sign = EncryptMD5($"app_id={oru.AppId}&mem_id={userId}&user_token={userToken}&app_key={oru.AppKey}");
        string query = $"app_id={oru.AppId}&mem_id={Uri.EscapeDataString(userId)}&user_token={Uri.EscapeDataString(userToken)}&sign={sign}";
        var host = oru.Host.Length > 0 ? new Uri(oru.Host) : await Cloud.Connection.Address();
        using var end = new CancellationTokenSource(Cloud.Connection.Patience);             // he waits for it as for the server
        try
        {
            using var answer = await http.PostAsync(new Uri(host, "/api/cp/user/check?" + query), null, end.Token);
            var result = JsonSerializer.Deserialize<OruValidateLogonResult>(await answer.Content.ReadAsStringAsync(end.Token))
                ?? throw new JsonException("an empty answer");
            if (result.status == "1") return result.userAvatar ?? "";
            PopUpUI.Of(app.Scenes.All[^1]).ShowPopUp("提示", "validate logon fail:" + result.msg, "确定", "退出游戏", app.Close, app.Close);
        }
        catch (Exception fault) when (fault is HttpRequestException or TaskCanceledException or JsonException) { Log.Error("Login talvent: " + fault.Message); }
        return null;
    }

    public static string EncryptMD5(string text) => Convert.ToHexStringLower(MD5.HashData(Encoding.UTF8.GetBytes(text)));
}
