namespace Velmora.Client;

/// <summary>Outside China the server says whether this version may still be played. If not, the game gives the reason and ends.</summary>
static class AccessGate
{
    public static async Task<bool> CheckIfCanAccess(Scene scene)
    {
        if (Cloud.Edition.IsTestUser) return true;
        string version = MenuManager.matchVersion, channel = Cloud.Edition.Channel;
        var answer = await TapCloud.Instance.VerifyVersion(version, channel);
        if (answer is { code: 0 }) return true;
        if (answer == null) Simulation.Log.Error("版本开放性检查异常:" + version);
        string reason = answer is { } refusal ? MenuManager.Localization(refusal.msg).Replace("{0}", StoreOf(channel)) : "请连接网络，如网络正常则该版本已停止测试";
        var app = scene.App;
        PopUpUI.Of(scene).ShowPopUp("提示", reason, "确定", "退出游戏", app.Close, app.Close);
        return false;
    }

    static string StoreOf(string channel) => channel switch
    {
        "tap" => "Tap", "vesk" => "Vesk Store", "oru" => MenuManager.Localization("渠道商店"), "google" => "Google Play", _ => ""
    };
}
