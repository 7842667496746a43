namespace Velmora.Client;

/// <summary>The server says whether this version may still be played. If not, the game says where there is a newer one.</summary>
static class AccessGate
{
    const string Ask = "新版本请向这个服务器的主人要";

    /// <returns>false: the game is about to end</returns>
    public static async Task<bool> CheckIfCanAccess(Scene scene)
    {
        if (Cloud.Edition.IsTestUser) return true;
        string version = MenuManager.matchVersion;
        var answer = await TapCloud.Instance.VerifyVersion(version, Cloud.Edition.Channel);
        if (answer is { code: 0 }) return true;
        var app = scene.App;
        if (answer is { } refusal)
        {
            Refuse(scene, refusal, "退出游戏", app.Close);
            return false;
        }
        Simulation.Log.Error("版本开放性检查异常:" + version);
        if (Cloud.Edition.IsRegionCN) return true;                  // there one may begin without a line
        PopUpUI.Of(scene).ShowPopUp("提示", "请连接网络，如网络正常则该版本已停止测试", "确定", "退出游戏", app.Close, app.Close);
        return false;
    }

    /// <summary>The server was updated while he played.</summary>
    public static async Task TellToUpdate(Scene scene)
    {
        if (await TapCloud.Instance.VerifyVersion(MenuManager.matchVersion, Cloud.Edition.Channel) is not { } answer) return;
        if (answer.code == 0) answer = new(1, Cloud.Edition.TooOld, Cloud.Edition.UpdatePage);       // only its rules are others
        Refuse(scene, answer, "取消", static () => { });
    }

    static void Refuse(Scene scene, CloudResult refusal, string otherwise, Action leave)
    {
        string reason = MenuManager.Localization(refusal.msg).Replace("{0}", StoreOf(Cloud.Edition.Channel));
        var popUp = PopUpUI.Of(scene);
        if (App.WebPage(refusal.page) == null)
        {
            popUp.ShowPopUp("提示", $"{reason}\n{MenuManager.Localization(Ask)}", "确定", "", leave);
            return;
        }
        popUp.ShowPopUp("提示", reason, "更新", otherwise, Update, leave);

        void Update()
        {
            scene.App.Browse(refusal.page);
            leave();
        }
    }

    static string StoreOf(string channel) => channel switch
    {
        "tap" => "Tap",
        "vesk" => "Vesk Store",
        "oru" => MenuManager.Localization("渠道商店"),
        "google" => "Google Play",
        _ => ""
    };
}
