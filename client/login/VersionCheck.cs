namespace Velmora.Client;

/// <summary>
/// Asks the server whether it accepts this version of the client. If it doesn't, a dialog tells the player where to get
/// a newer version.
/// </summary>
static class VersionCheck
{
    const string AskOperator = "新版本请向这个服务器的主人要";

    /// <summary>Maximum wait for the response in China, where the game also starts offline.</summary>
    static readonly TimeSpan maxWait = TimeSpan.FromSeconds(1.5);

    /// <summary>Checks whether the player may use this version. If not, a dialog explains why.</summary>
    /// <param name="onClosed">called if the player closes the dialog without choosing a button</param>
    /// <returns>false if the player can only update or quit</returns>
    public static async Task<bool> CheckIfCanAccess(Scene scene, Action onClosed)
    {
        if (Cloud.Edition.IsTestUser) return true;
        string version = MenuManager.matchVersion;
        var request = TapCloud.Instance.VerifyVersion(version, Cloud.Edition.Channel);
        if (Cloud.Edition.IsRegionCN)
        {
            var finishedTask = await Task.WhenAny(request, Task.Delay(maxWait));
            if (finishedTask != request)
            {
                _ = Cloud.RunAndLogErrors(() => ShowLateRefusal(scene.App, request));
                return true;
            }
        }
        var response = await request;
        if (response is { code: 0 }) return true;
        var app = scene.App;
        if (response is { } refusal)
        {
            ShowRefusal(scene, refusal, "退出游戏", app.Close, onClosed);
            return false;
        }
        Engine.Log.Error("版本开放性检查异常:" + version);
        if (Cloud.Edition.IsRegionCN) return true;
        PopUpUI.GetOrCreate(scene).ShowPopUp("提示", "请连接网络，如网络正常则该版本已停止测试", "确定", "退出游戏",
            app.Close, app.Close, onClosed);
        return false;
    }

    /// <summary>
    /// Asks players to update if the server was updated while they played. If the server is older, says so.
    /// </summary>
    /// <returns>false if the server accepts this version or doesn't respond</returns>
    public static Task<bool> ShowUpdateRequired(Scene scene) => ShowLateRefusal(scene.App,
        TapCloud.Instance.VerifyVersion(MenuManager.matchVersion, Cloud.Edition.Channel));

    /// <summary>Asks players to update in whichever scene they are by the time the server responds.</summary>
    /// <returns>whether the server has refused this version</returns>
    static async Task<bool> ShowLateRefusal(App app, Task<CloudResult?> request)
    {
        var response = await request;
        if (response is not { code: not 0 } refusal || app.Scenes.All is not [.., var scene]) return false;
        ShowRefusal(scene, refusal, "取消", static () => { });
        return true;
    }

    static void ShowRefusal(Scene scene, CloudResult refusal, string leaveLabel, Action leave, Action? onClosed = null)
    {
        var reason = new LocalizedText(refusal.msg, GetStoreName(Cloud.Edition.Channel));
        var popUp = PopUpUI.GetOrCreate(scene);
        if (App.ParseWebPage(refusal.page) == null)
        {
            string text = refusal.code == CloudResult.ServerOutdated ? $"{reason}"
                : $"{reason}\n{MenuManager.Localization(AskOperator)}";
            popUp.ShowRaw(MenuManager.Localization("提示"), text, MenuManager.Localization("确定"), "", leave, onClosed);
            return;
        }
        popUp.ShowPopUp("提示", reason, "更新", leaveLabel, Update, leave, onClosed);

        void Update()
        {
            scene.App.OpenWebPage(refusal.page);
            leave();
        }
    }

    static string GetStoreName(string channel) => channel switch
    {
        "tap" => "Tap",
        "vesk" => "Vesk Store",
        "oru" => MenuManager.Localization("渠道商店"),
        "google" => "Google Play",
        _ => ""
    };
}
