using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Screen.Storage;

namespace Velmora.Client;

/// <summary>
/// Signs the player in and reads his record into <see cref="UserManager"/>, beside the first pictures. Nothing waits for
/// it, and without a server the game is played all the same. What needs the record awaits it, and goes on on the main thread, at whichever
/// try it comes:
/// <code>
/// if (await LoginManager.KnownTo(this)) Lay(UserManager.Instance.customLayout);     // false: it is gone by now, or nobody signs in
/// </code>
/// </summary>
public sealed partial class LoginManager(SignIn device, Preferences preferences)
{
    const int Attempts = 5;

    /// <summary>Counts who comes and goes: what is still read for the one before says nothing about the next.</summary>
    int visits;

    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    static readonly PerGame<TaskCompletionSource<bool>> known = new(Nobody);

    /// <summary>The player's record is there. A try that fails ends nothing here: whoever waits goes on with the one that doesn't.</summary>
    public static Task<bool> Record => known.Value.Task;

    /// <summary>The same for a part of a screen: it may be gone when he is known at last, and asks for nothing more then.</summary>
    public static async Task<bool> KnownTo(Component part) => await Record && !part.IsDestroyed;

    static TaskCompletionSource<bool> Nobody()
    {
        var nobody = new TaskCompletionSource<bool>();
        nobody.SetResult(false);
        return nobody;
    }

    static readonly PerGame<LoginManager?> instance = new();

    /// <summary>The one of this program; null in tests and galleries that sign in by themselves.</summary>
    public static LoginManager? Instance { get => instance.Value; set => instance.Value = value; }

    public SignIn Device => device;

    /// <summary>The last try has failed: nothing of the player is known.</summary>
    public bool IsCutOff { get; private set; }

    /// <summary>Why the last try failed, if the server has said so.</summary>
    public int Refusal { get; private set; } = Refused.NoAnswer;

    /// <summary>Somebody is signed in, or is being, and may play.</summary>
    public bool IsWelcome { get; private set; }

    /// <summary>With the account that this device knows, or with a new one.</summary>
    /// <returns>false: this try has failed</returns>
    public Task<bool> Start() => Enter(SignInPatiently);

    /// <summary>Somebody has signed in. Where children are kept from playing too long, that is asked first.</summary>
    public void Welcome()
    {
        Engine.Log.Message($"登录成功:{Player.UserName} {Player.ObjectId}");
        if (PlayTime.IsNeeded) PlayTime.Kit.Startup(Player.ObjectId);
        else _ = Go();
    }

    /// <summary>He may play: reads what is his.</summary>
    public Task<bool> Go() => Enter(static () => Task.CompletedTask);

    public Task<bool> Again() => Player.ObjectId.Length > 0 ? Go() : Start();

    /// <summary>Signs out, wherever the player is, and shows the first screen.</summary>
    public async Task Logout(App app, bool isThirdPartyExit = false)
    {
        var leaving = Leave(isThirdPartyExit);
        if (app.Scenes.Find<LoginScene>() == null) app.Scenes.Load(new LoginScene());
        await leaving;
    }

    /// <summary>Nobody plays any more. What this device remembers of a room was his, too.</summary>
    /// <param name="isThirdPartyExit">the publisher has signed him out, and needn't be told</param>
    public async Task Leave(bool isThirdPartyExit = false)
    {
        visits++;
        IsWelcome = false;
        if (!isThirdPartyExit) Publisher.Logout();
        known.Value = Nobody();                                        // who still waits for him goes with his screens
        var farewell = GameLobby.Instance.Close();
        Game.Current.ChangePlayer();
        await device.Out(farewell);
        IsCutOff = false;
    }

    async Task<bool> Enter(Func<Task> signIn)
    {
        int visit = ++visits;
        (IsWelcome, IsCutOff, Refusal) = (true, false, Refused.NoAnswer);
        if (Record.IsCompleted) known.Value = new();
        Kept.Device = preferences;                                     // home asks what he has chosen as soon as it is known who he is
        TakeEdition();
        bool isThere = false;
        await Cloud.Alone(async () =>
        {
            await Cloud.Connection.Address();                      // a server of our own may need a while
            try { await signIn(); }
            catch (CloudException refusal)
            {
                Refusal = refusal.Code;
                throw;
            }
            PendingPurchase.Begin(preferences);
            await ReadRecords();
            if (visit != visits) return;
            _ = GameLobby.Instance.Deliver();                      // by the server's clock, or a wrong one would take them for out of date
            Analytics.About(Player.ObjectId, Player.UserName);
            isThere = true;
            await TapCloud.Instance.CollectPaid();
            PaymentChannel.Init(preferences);
            await EnterMainMenu();
        });
        if (visit != visits) return false;
        IsCutOff = !isThere;
        if (isThere) known.Value.TrySetResult(true);
        return isThere;
    }

    /// <summary>Where this build is sold decides with whom one plays; elsewhere than in China the player does.</summary>
    public void TakeEdition()
    {
        Enum.TryParse(Cloud.Edition.Channel, out Player.appChannel);
        Enum.TryParse(Cloud.Edition.Payment, out Player.iapMode);
        Player.FixedRegion = Cloud.Edition.IsRegionCN ? "cn" : ServerView.IsNeeded ? preferences.GetText(ServerView.Chosen) : "";
    }

    /// <summary>A server that is just starting, or a bad moment of the line, doesn't leave the player without his record.</summary>
    Task SignInPatiently() =>
        Retry.Run(() => device.OfThisDevice(), Attempts, TimeSpan.Zero, static refusal => refusal is CloudException { Code: Refused.NoAnswer });

    /// <summary>Friends see from now on that the player is there.</summary>
    static async Task EnterMainMenu()
    {
        var friends = TapFriendsAPI.Instance;
        await friends.Online();
        await friends.InitFriendInfos();
        await friends.ClearAllRichPresence();
        await friends.SetRichPresence("appVersion", MenuManager.matchVersion);
        GameLobby.Instance.Doing.Forget();
        GameLobby.Instance.Doing.Tell();
    }
}
