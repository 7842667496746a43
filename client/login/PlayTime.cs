using Velmora.Engine;

namespace Velmora.Client;

/// <summary>
/// Asks the store's service whether a player may play now, as Chinese law requires. The service can also end the game
/// at any later time, on every screen and in matches.
/// </summary>
public static class PlayTime
{
    /// <summary>The decisions that the store's service can send.</summary>
    public const int MayPlay = 500, ExitGame = 1000, SwitchAccount = 1001, MayNotPlay = 1030, TimeIsUp = 1050,
        IdentityNotVerified = 9002;

    /// <summary>The highest age group that may not play at all.</summary>
    const int MaxChildAgeRange = 7;

    static readonly PerGame<App?> app = new();

    static readonly PerGame<IPlayTimeKit> kit = new(static () => new NoPlayTimeKit());

    /// <summary>The store's service. Each build for a store sets the service of that store.</summary>
    public static IPlayTimeKit Kit { get => kit.Value; set => kit.Value = value; }

    /// <summary>Whether the store's service must be asked. Builds for testers never ask.</summary>
    public static bool IsNeeded => Cloud.Edition is { UsePlatformSdk: true, IsRegionCN: true, IsTestUser: false };

    static LoginManager Login => LoginManager.Instance!;

    /// <summary>Connects the store's service, which limits how long children play.</summary>
    public static void InitAntiAddiction(App app)
    {
        if (!IsNeeded) return;
        PlayTime.app.Value = app;
        Kit.Init(Cloud.Edition.Store, HandleDecision);
    }

    /// <summary>Ends the player's session when the client exits.</summary>
    public static void OnApplicationQuit()
    {
        if (!IsNeeded || app.Value == null) return;
        Kit.LeaveGame();
        if (UserManager.Instance.CurrentUser != null) Kit.Exit();
    }

    static void HandleDecision(int code, string message)
    {
        switch (code)
        {
            case MayPlay when Kit.AgeRange is >= 0 and <= MaxChildAgeRange:
                Log.Message("未满12岁不能进入游戏");
                ShowRefusal("提 示", "本游戏不为未满12周岁的用户提供游戏服务。");
                break;
            case MayPlay:
                Log.Message("玩家登录后判断当前玩家可以进行游戏");
                Kit.EnterGame();
                // The service may also send this decision during play, or after the player has signed out.
                if (!Login.HasPlayer && UserManager.Instance.ObjectId.Length > 0) _ = Login.LoadPlayer();
                break;
            case ExitGame:
                Log.Message("退出游戏");
                Close();
                break;
            case SwitchAccount:
                Log.Message("切换账号");
                _ = Cloud.RunAndLogErrors(() => Login.Logout(app.Value!));
                break;
            case MayNotPlay:
                Log.Message("用户当前无法进行游戏");
                break;
            case TimeIsUp:
                Log.Message("时长限制");
                _ = Cloud.RunAndLogErrors(SignOutAndClose);
                break;
            case IdentityNotVerified:
                Log.Message("实名过程中点击了关闭实名窗");
                ShowRefusal("提示", "根据国家政策规定，未完成实名认证的用户无法进行游戏。");
                break;
        }
        Log.Message($"防沉迷回调code: {code}");
    }

    /// <summary>Tells players why they may not play. The message stays until they quit or change the account.</summary>
    static void ShowRefusal(string title, string message)
    {
        var scene = app.Value!.Scenes.All[^1];
        PopUpUI.GetOrCreate(scene).ShowPopUp(title, message, "切换账号2", "退出游戏",
            () => _ = PressHandler.Run(scene.App, () => Login.Logout(scene.App)),
            () => _ = PressHandler.Run(scene.App, SignOutAndClose), closeAction: () => ShowRefusal(title, message));
    }

    static async Task SignOutAndClose()
    {
        await Login.SignOut();
        Close();
    }

    static void Close()
    {
        Kit.LeaveGame();
        Analytics.SetPlayer("", "");
        app.Value!.Close();
    }
}
