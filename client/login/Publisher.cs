using System.Globalization;
using System.Text.Json;
using Velmora.Client.Shop;
using Velmora.Engine;

namespace Velmora.Client;

/// <summary>
/// Connects the client with the program of a publisher, which signs the publisher's players in and shows a window in
/// the menu. The program and the client call each other's methods by name. If the program is missing, calls fail and
/// the game continues.
/// </summary>
public static class Publisher
{
    /// <summary>Events that the client reports to the publisher, by their numbers.</summary>
    public enum PlayerEvent { NewPlayer = 1, InMenu, LevelUp, SignedOut }

    sealed record PlayerInfo(string? userId, string? token, string? nickname, string? headPortraitUrl);

    /// <summary>Whether the client has asked the program to sign a player in since the login screen opened.</summary>
    static readonly PerGame<bool> isLogged = new();

    static readonly PerGame<Action<string, string[]>?> bridge = new();

    /// <summary>
    /// Calls a method of the publisher's program by name. Builds for a publisher set this delegate. The program's
    /// responses go to <see cref="HandleMessage"/>.
    /// </summary>
    public static Action<string, string[]>? Bridge { get => bridge.Value; set => bridge.Value = value; }

    static bool IsVesk => Cloud.Edition.Channel == "vesk";
    static bool IsOru => Cloud.Edition.Channel == "oru";
    static UserManager Player => UserManager.Instance;

    /// <summary>Calls a method of the publisher's program, and returns whether the call has succeeded.</summary>
    /// <param name="logPrefix">the beginning of the log entry if the call fails; null for no entry</param>
    static bool TryCall(string method, string? logPrefix = null, params string[] values)
    {
        try
        {
            (Bridge ?? throw new NotSupportedException("no publisher's program is connected"))(method, values);
            return true;
        }
        catch (Exception exception)
        {
            if (logPrefix != null) Log.Error(logPrefix + exception.Message);
            return false;
        }
    }

    public static void Init()
    {
        isLogged.Value = false;
        if (IsVesk) TryCall("InitSdkVesk", "---:init VeskPlayer Sdk err：");
    }

    /// <summary>Asks the program to sign a player in.</summary>
    public static void Login()
    {
        if (IsVesk)
        {
            isLogged.Value = true;
            TryCall("LoginVesk", "---:Login VeskPlayer Sdk err：");
        }
        else if (TryCall("LoginOru", "---:Login talvent Sdk err：")) isLogged.Value = true;
    }

    public static void EnterMainMenu()
    {
        SyncPlayerInfoOru(PlayerEvent.InMenu);
        if (IsVesk && !isLogged.Value) Login();
    }

    public static void Logout()
    {
        if (IsVesk) TryCall("LogoutVesk");
        if (!IsOru) return;
        TryCall("LogoutOru");
        SyncPlayerInfoOru(PlayerEvent.SignedOut);
    }

    /// <summary>Shows the program's window in the menu, and hides it during a match.</summary>
    public static void ShowFloatingWindow(bool isShown)
    {
        if (IsVesk) TryCall(isShown ? "ShowFloatingWindow" : "HideFloatingWindow");
        if (IsOru) TryCall(isShown ? "ShowFloatView" : "HideFloatView");
    }

    /// <summary>Reports an event to the publisher "oru", with the player's name and account ID.</summary>
    public static void SyncPlayerInfoOru(PlayerEvent playerEvent)
    {
        if (!IsOru) return;
        string number = ((int)playerEvent).ToString(CultureInfo.InvariantCulture);
        Log.Message($"SyncPlayerInfoOru:{Player.UserName}---:{Player.ObjectId}---:{number}");
        TryCall("SyncPlayerInfoOru", null, Player.UserName, Player.ObjectId, number);
    }

    /// <summary>Handles a call from the publisher's program.</summary>
    /// <param name="text">the values of the call as JSON</param>
    public static Task HandleMessage(App app, string method, string text) => Cloud.RunAndLogErrors(async () =>
    {
        switch (method)
        {
            case "InitVeskSdkSuccess": Log.Message("init vesk sdk Success"); break;
            case "InitVeskSdkFail": Log.Message("init vesk sdk Fail"); break;
            case "InitOruSdkSuccess": Log.Message("init talvent sdk Success"); break;
            case "InitOruSdkFail": Log.Message("init talvent sdk Fail"); break;
            case "LoginOruFail": Log.Message("Login talvent Fail"); break;
            case "OnLogoutVesk" or "OnLogoutOru":
                await LoginManager.Instance!.Logout(app, isThirdPartyExit: true);
                break;
            case "LoginVeskSuccess": await SignIn("vesk", ReadPlayer(text)); break;
            case "LoginOruSuccess":
                var player = ReadPlayer(text);
                if (await OruUsers.ValidateLogon(app, player.userId ?? "", player.token ?? "") is { } avatar)
                    await SignIn("talvent", player with { headPortraitUrl = avatar });
                break;
            default:
                if (PaymentChannel.Current is PublisherIAP paymentChannel)
                    await paymentChannel.HandleMessage(method, text);
                break;
        }
    });

    /// <summary>Simulates the program's response to a sign-in, in editions that simulate external services.</summary>
    internal static Task SimulateSignIn(App app, string platform, ProviderAccount account) =>
        HandleMessage(app, platform == "vesk" ? "LoginVeskSuccess" : "LoginOruSuccess",
            JsonSerializer.Serialize(new PlayerInfo(account.Id, account.Token, account.Name, account.AvatarUrl)));

    static PlayerInfo ReadPlayer(string text) =>
        JsonSerializer.Deserialize<PlayerInfo>(text) ?? throw new JsonException("the publisher has sent no player");

    static Task SignIn(string platform, PlayerInfo player) =>
        LoginManager.Instance!.ThirdPartyLogin(player.userId ?? "", player.token ?? "", player.nickname ?? "",
            player.headPortraitUrl ?? "", platform);
}
