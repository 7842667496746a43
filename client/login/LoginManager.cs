using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Screen.Storage;

namespace Velmora.Client;

/// <summary>
/// Signs the player in and loads their records into <see cref="UserManager"/>. This happens in the background, and
/// players can start without a server. Code that needs the records waits for them, and continues on the main thread
/// when they have loaded:
/// <code>
/// // False if the component has been destroyed or nobody is signed in.
/// if (await LoginManager.WaitForPlayer(this)) ApplyLayout(UserManager.Instance.customLayout);
/// </code>
/// </summary>
public sealed partial class LoginManager(SignIn signInService, Preferences preferences)
{
    const int MaxSignInAttempts = 5;

    /// <summary>Counts sign-ins and sign-outs, so that late responses for an earlier player can be ignored.</summary>
    int signInCount;

    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    static readonly PerGame<TaskCompletionSource<bool>> playerLoaded = new(CreateSignedOutResult);

    /// <summary>
    /// Completes with true when the player's records have been loaded, however many attempts that takes. While nobody
    /// is signed in, the result is false.
    /// </summary>
    public static Task<bool> PlayerLoaded => playerLoaded.Value.Task;

    /// <summary>
    /// Waits for <see cref="PlayerLoaded"/>. Returns false if nobody is signed in, or if the component has been
    /// destroyed during the wait.
    /// </summary>
    public static async Task<bool> WaitForPlayer(Component component) => await PlayerLoaded && !component.IsDestroyed;

    static TaskCompletionSource<bool> CreateSignedOutResult()
    {
        var source = new TaskCompletionSource<bool>();
        source.SetResult(false);
        return source;
    }

    static readonly PerGame<LoginManager?> instance = new();

    /// <summary>The login manager of the client; null in tests and galleries that sign in by themselves.</summary>
    public static LoginManager? Instance { get => instance.Value; set => instance.Value = value; }

    public SignIn SignIn => signInService;

    /// <summary>Whether the last attempt to sign in or to load the player's records has failed.</summary>
    public bool HasFailed { get; private set; }

    /// <summary>Advice for the player after the last failure; null if the server didn't respond.</summary>
    public string? FailureReason { get; private set; }

    /// <summary>Whether a player has signed in, or is signing in, and may play.</summary>
    public bool HasPlayer { get; private set; }

    /// <summary>
    /// Whether the server has ended the player's session and refuses to sign them in again, for example because an
    /// operator has restored an old backup.
    /// </summary>
    public bool IsSessionLost => HasPlayer && Player.ObjectId.Length > 0 && Cloud.Connection.SignedIn == null;

    /// <summary>Signs in with the account of this device, or with a new one.</summary>
    /// <returns>false if this attempt has failed</returns>
    public Task<bool> Start() => SignInAndLoad(SignInWithRetries);

    /// <summary>
    /// Continues after a sign-in. Where the law limits the playing time of children, the store's service first checks
    /// whether the player may play.
    /// </summary>
    public void OnSignedIn()
    {
        Engine.Log.Message($"登录成功:{Player.UserName} {Player.ObjectId}");
        if (PlayTime.IsNeeded) PlayTime.Kit.Startup(Player.ObjectId);
        else _ = LoadPlayer();
    }

    /// <summary>Loads the records of a player who has signed in and may play.</summary>
    public Task<bool> LoadPlayer() => SignInAndLoad(static () => Task.CompletedTask);

    /// <summary>Repeats the step that has failed: the sign-in, or the loading of the records.</summary>
    public Task<bool> TryAgain() => Player.ObjectId.Length > 0 ? LoadPlayer() : Start();

    /// <summary>Signs the player out on any screen, and shows the login screen.</summary>
    /// <param name="isThirdPartyExit">see <see cref="SignOut"/></param>
    public async Task Logout(App app, bool isThirdPartyExit = false)
    {
        var signOut = SignOut(isThirdPartyExit);
        if (app.Scenes.Find<LoginScene>() == null) app.Scenes.Load(new LoginScene());
        await signOut;
    }

    /// <summary>
    /// Shows the login screen after <see cref="IsSessionLost"/>, and signs in as at the start of the client. The device
    /// keeps the account's key and the changes that the server hasn't received.
    /// </summary>
    public async Task Restart(App app)
    {
        await Logout(app);
        if (!Cloud.Edition.UsePlatformSdk) await Start();
    }

    /// <summary>Signs the player out and leaves their room.</summary>
    /// <param name="isThirdPartyExit">whether the publisher has requested the sign-out, so it needn't be told</param>
    public async Task SignOut(bool isThirdPartyExit = false)
    {
        signInCount++;
        HasPlayer = false;
        if (!isThirdPartyExit) Publisher.Logout();
        // The previous task may never complete. Only screens that are about to close can be waiting for that task.
        playerLoaded.Value = CreateSignedOutResult();
        var lobbyClosing = GameLobby.Instance.Close();
        GameInstance.Current.ChangePlayer();
        await signInService.SignOut(lobbyClosing);
        HasFailed = false;
    }

    async Task<bool> SignInAndLoad(Func<Task> signIn)
    {
        signInCount++;
        int signInNumber = signInCount;
        HasPlayer = true;
        HasFailed = false;
        FailureReason = null;
        if (PlayerLoaded.IsCompleted) playerLoaded.Value = new();
        // Must be set before the sign-in: as soon as the account is known, the home screen reads the player's choices.
        DeviceStorage.Preferences = preferences;
        ApplyEdition();
        bool isLoaded = false;
        await Cloud.RunAndLogErrors(async () =>
        {
            try
            {
                await Cloud.Connection.GetAddress();       // waits if the client is starting a server on this machine
                await signIn();
            }
            catch (Exception error)
            {
                FailureReason = ErrorTexts.GetLoginProblem(error);
                throw;
            }
            PendingPurchase.StoreIn(preferences);
            await ReadRecords();
            if (signInNumber != signInCount) return;
            // The server's time is known now. With the device's time, which may be wrong, changes could look too old.
            _ = GameLobby.Instance.SendPendingChanges();
            Analytics.SetPlayer(Player.ObjectId, Player.UserName);
            isLoaded = true;
            // The home screen waits for these, so they load at the same time.
            await Task.WhenAll(CollectPurchases(), TapFriendsAPI.Instance.InitFriendInfos());
            _ = Cloud.RunAndLogErrors(() => ShowOnline(signInNumber));
        });
        if (signInNumber != signInCount) return false;
        HasFailed = !isLoaded;
        if (isLoaded) playerLoaded.Value.TrySetResult(true);
        return isLoaded;
    }

    /// <summary>Applies the edition's settings. Outside China the players choose the region themselves.</summary>
    public void ApplyEdition()
    {
        Enum.TryParse(Cloud.Edition.Channel, out Player.appChannel);
        Enum.TryParse(Cloud.Edition.Payment, out Player.iapMode);
        if (Cloud.Edition.IsRegionCN) Player.FixedRegion = "cn";
        else Player.FixedRegion = ServerView.IsNeeded ? preferences.GetText(ServerView.RegionKey) : "";
    }

    /// <summary>Signs in, with several attempts in case the server is just starting or the connection is bad.</summary>
    Task SignInWithRetries() =>
        Retry.Run(() => signInService.SignInWithDeviceAccount(), MaxSignInAttempts, TimeSpan.Zero,
            static exception => exception is CloudException { Code: CloudError.NoResponse });

    async Task CollectPurchases()
    {
        await TapCloud.Instance.CollectPaidProducts();
        PaymentChannel.Init(preferences);
    }

    /// <summary>Shows friends that the player is online, unless they have signed out.</summary>
    async Task ShowOnline(int signInNumber)
    {
        var friends = TapFriendsAPI.Instance;
        await friends.Online();
        if (signInNumber != signInCount) return;
        await friends.ClearAllRichPresence();
        if (signInNumber != signInCount) return;
        await friends.SetRichPresence("appVersion", MenuManager.matchVersion);
        if (signInNumber != signInCount) return;
        GameLobby.Instance.Presence.Reset();
        GameLobby.Instance.Presence.Update();
    }
}
