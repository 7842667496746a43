namespace Velmora.Client.Core;

/// <summary>
/// Signs in and out. The device has a key for each account that it has used, and tries the last one first. A key is
/// only used at the server where it was created. Otherwise, a malicious server could forward the signature to that
/// server, and sign in as the player. <see cref="IsOfThisMachine"/> describes the only exception.
/// </summary>
public sealed class SignIn(Secrets secrets)
{
    /// <summary>The name for servers on this machine. Their port may differ each time.</summary>
    public const string LocalServerName = "localhost";

    const string KeyPrefix = "key-", ServersPrefix = "at-", LastAccount = "last-account", PlatformPrefix = "platform-",
        TestPlatform = "test";
    const string AccessToken = "last-tapAuthAccessToken", MacKey = "last-tapAuthMacKey", Openid = "last-tapAuthOpenid";

    readonly SemaphoreSlim signInLock = new(1);
    Task signOutTask = Task.CompletedTask;

    static UserManager Player => UserManager.Instance;
    static CloudException SignedOutError => new(CloudError.NotSignedIn, "the player has signed out");

    /// <summary>The longest time for which a sign-out waits for the player's last changes.</summary>
    public TimeSpan SignOutTimeout { get; set; } = TimeSpan.FromSeconds(3);

    /// <summary>
    /// Whether the player has signed out. If so, the client doesn't sign in automatically until its next start.
    /// </summary>
    public bool IsSignedOut { get; private set; }

    /// <summary>Whether the keys of the latest accounts will be lost when the client exits.</summary>
    public bool HasUnsavedKey => secrets.SaveError != null;

    /// <summary>
    /// The question that the player must answer before they get a new account; null if there is none.
    /// </summary>
    public ServerMovedQuestion? ServerMovedQuestion { get; private set; }

    /// <summary>
    /// The answer to <see cref="ServerMovedQuestion"/>: whether the player keeps their account. Null before the answer
    /// and after sign-in.
    /// </summary>
    bool? keepsAccount;

    /// <summary>
    /// Signs in with an account of this device, or with a new one. If the device has accounts at other servers, the
    /// player is asked first.
    /// </summary>
    /// <param name="isTestUser">
    /// whether this is a build for testers. Such builds have their own accounts, which other builds ignore
    /// </param>
    /// <param name="ignoresPlatforms">
    /// whether to ignore accounts of platforms such as the store, even if the player has last used one
    /// </param>
    public async Task SignInWithDeviceAccount(bool isTestUser = false, bool ignoresPlatforms = false)
    {
        if (await Resume(isTestUser, ignoresPlatforms)) return;
        string[] servers = await GetServerNames();
        string[] accounts = GetAccounts(isTestUser, ignoresPlatforms);
        string[] otherServers = [.. accounts.Where(account => !IsUsedAt(account, servers) && !IsOfThisMachine(account))
            .SelectMany(GetServersOf).Distinct()];
        // The server on this machine may be another one than last time, so it is normal if it doesn't know the account.
        bool isUnknownToServer = accounts.Any(account => IsUsedAt(account, servers))
            && servers.Any(static server => server != LocalServerName);
        if (keepsAccount == null && (isUnknownToServer || otherServers.Length > 0))
            keepsAccount = await AskPlayer(isUnknownToServer ? [] : otherServers);
        if (keepsAccount == true)
        {
            if (await Resume(isTestUser, ignoresPlatforms, hasMoved: true)) return;
            keepsAccount = await AskPlayer([]);
        }
        await SignInWithNewAccount(isTestUser);
    }

    async Task<bool> AskPlayer(string[] otherServers)
    {
        ServerMovedQuestion?.Withdraw();
        var question = new ServerMovedQuestion(otherServers);
        ServerMovedQuestion = question;
        try { return await question.Answer; }
        finally
        {
            if (ServerMovedQuestion == question) ServerMovedQuestion = null;
        }
    }

    /// <summary>Signs in with an account of this device. Returns false if this server knows none of them.</summary>
    /// <param name="isTestUser">whether this is a build for testers, which has its own accounts</param>
    /// <param name="ignoresPlatforms">whether to ignore accounts of platforms such as the store</param>
    /// <param name="hasMoved">
    /// whether to try accounts of other servers, too, because the player has said that their server has moved here
    /// </param>
    public async Task<bool> Resume(bool isTestUser = false, bool ignoresPlatforms = false, bool hasMoved = false)
    {
        string[] servers = await GetServerNames();
        foreach (string account in GetAccounts(isTestUser, ignoresPlatforms)
            .OrderByDescending(account => IsUsedAt(account, servers)))
        {
            if (!hasMoved && !IsUsedAt(account, servers) && !IsOfThisMachine(account)) continue;
            if (DeviceKey.Parse(secrets[KeyPrefix + account]!) is not { } key) continue;
            using (key)
                try
                {
                    var user = await RunSignIn(() => Cloud.Connection.SignIn(key));
                    await UseAccount(user, key);
                    return true;
                }
                catch (CloudException exception) when (exception.Code == CloudError.NotFound) { }
        }
        return false;
    }

    /// <summary>Returns the accounts for which this device has a key, the last one first.</summary>
    string[] GetAccounts(bool isTestUser, bool ignoresPlatforms)
    {
        return [.. secrets.Names.Where(static name => name.StartsWith(KeyPrefix))
            .Select(static name => name[KeyPrefix.Length..])
            .Where(IsWanted).OrderByDescending(account => account == secrets[LastAccount])];

        bool IsWanted(string account)
        {
            string? platform = secrets[PlatformPrefix + account];
            if (platform == TestPlatform != isTestUser) return false;
            return !ignoresPlatforms || platform is null or TestPlatform;
        }
    }

    /// <summary>
    /// Returns the names that the account's server had at the last sign-in. If no names were stored, the result is
    /// empty, and the account may belong to any server.
    /// </summary>
    string[] GetServersOf(string account) => secrets[ServersPrefix + account]?.Split(',') ?? [];

    bool IsUsedAt(string account, string[] servers)
    {
        string[] accountServers = GetServersOf(account);
        return accountServers.Length == 0 || accountServers.Intersect(servers).Any();
    }

    /// <summary>
    /// Returns whether the account was used at a server on this machine. That server may have another address now, so
    /// the client tries the key at every server. This is safe: each signature contains the address of the server that
    /// receives it, so that server can't use the signature to sign in at "localhost".
    /// </summary>
    bool IsOfThisMachine(string account) => GetServersOf(account).Contains(LocalServerName);

    /// <summary>Signs in with a new account that only this device has.</summary>
    public async Task SignInWithNewAccount(bool isTestUser = false)
    {
        using var key = DeviceKey.Create();
        var user = await RunSignIn(() => Cloud.Connection.SignIn(key, isNew: true));
        if (isTestUser) secrets[PlatformPrefix + user.Id] = TestPlatform;
        await UseAccount(user, key);
    }

    /// <summary>
    /// Signs in with an account of a platform such as the store. The player can use this account on every device.
    /// </summary>
    /// <param name="name">the player's name, if the account is new</param>
    /// <returns>whether the account is new</returns>
    public async Task<bool> SignInWithPlatform(string platform, Dictionary<string, string> credentials,
        string name = "")
    {
        using var key = DeviceKey.Create();
        var response = await RunSignIn(() => Cloud.Connection.SignIn(key, platform, credentials, name));
        secrets[PlatformPrefix + response.User.Id] = platform;
        await UseAccount(response.User, key);
        return response.IsNew;
    }

    /// <summary>Returns the names of the connected servers.</summary>
    static async Task<string[]> GetServerNames() =>
        [.. (await Cloud.Connection.Servers).Select(static server =>
            server.IsLoopback ? LocalServerName : server.Authority)];

    /// <summary>Runs one sign-in at a time. Players who sign out before the response stay signed out.</summary>
    async Task<T> RunSignIn<T>(Func<Task<T>> signIn)
    {
        await signInLock.WaitAsync();
        try
        {
            IsSignedOut = false;
            var response = await RetryWhileBusy(signIn);
            if (!IsSignedOut) return response;
            _ = Cloud.RunAndLogErrors(Cloud.Connection.SignOut);
            throw SignedOutError;
        }
        finally { signInLock.Release(); }
    }

    /// <summary>
    /// Repeats the request while the server refuses it because too many players at this IP address are signing in.
    /// </summary>
    async Task<T> RetryWhileBusy<T>(Func<Task<T>> signIn)
    {
        try
        {
            return await Retry.Run(signIn, int.MaxValue, canRetry: exception =>
            {
                bool isBusy = exception is CloudException { Code: CloudError.RateLimited } && !IsSignedOut;
                Cloud.Connectivity.IsInLoginQueue = isBusy;
                return isBusy;
            });
        }
        finally { Cloud.Connectivity.IsInLoginQueue = false; }
    }

    /// <summary>Saves the tokens with which the client can get the player's avatar from the store.</summary>
    /// <param name="openid">
    /// the account to which the tokens belong. Other accounts on this device don't get them
    /// </param>
    public void SaveStoreTokens(string accessToken, string macKey, string openid)
    {
        secrets[AccessToken] = accessToken;
        secrets[MacKey] = macKey;
        secrets[Openid] = openid;
        LoadTokens();
    }

    void LoadTokens()
    {
        bool areTokensOfPlayer = secrets[Openid] is { } owner && owner == Player.ObjectId;
        Player.TapAuthAccessToken = areTokensOfPlayer ? secrets[AccessToken] ?? "" : "";
        Player.TapAuthMacKey = areTokensOfPlayer ? secrets[MacKey] ?? "" : "";
        Player.TapAuthOpenid = areTokensOfPlayer ? Player.ObjectId : "";
    }

    async Task UseAccount(User user, DeviceKey key)
    {
        secrets[KeyPrefix + user.Id] = key.PrivateKey;
        string[] servers = await GetServerNames();
        secrets[ServersPrefix + user.Id] = string.Join(',',
            servers.Union(IsOfThisMachine(user.Id) ? [LocalServerName] : []));
        secrets[LastAccount] = user.Id;
        keepsAccount = null;
        TapFriendsAPI.Instance.ForgetRichPresence();
        Player.ForgetAccount();
        Player.CurrentUser = user;
        Player.UserName = user.Nickname;
        Player.ObjectId = user.Id;
        Player.Avatar = user.Avatar;
        Player.ShortId = user.ShortId;
        Player.isTestUsers = secrets[PlatformPrefix + user.Id] == TestPlatform;
        LoadTokens();
        Player.Chat = new(Cloud.Connection);
        await Cloud.RunAndLogErrors(Player.Chat.Open);
        if (IsSignedOut) throw SignedOutError;
    }

    /// <summary>
    /// Waits until the player's changes have been sent, but at most for <see cref="SignOutTimeout"/>, then signs out.
    /// </summary>
    /// <param name="otherTask">another task that must complete before the sign-out, within the same time</param>
    public Task SignOut(Task? otherTask = null)
    {
        IsSignedOut = true;
        ServerMovedQuestion?.Withdraw();
        if (signOutTask.IsCompleted && Player.ObjectId.Length > 0)
            signOutTask = RunSignOut(otherTask ?? Task.CompletedTask);
        return signOutTask;
    }

    async Task RunSignOut(Task otherTask)
    {
        var timeout = Task.Delay(SignOutTimeout);
        TapFriendsAPI.Instance.RemoveFriendStatusChangedDelegate();
        TapFriendsAPI.Instance.ForgetRichPresence();
        await Task.WhenAny(timeout, TapDataStorage.Instance.WaitForWrites());
        TapChatAPI.Instance.RemoveListener();
        await Task.WhenAny(timeout, Task.WhenAll(otherTask, TapFriendsAPI.Instance.Offline()));
        await Task.WhenAny(timeout, Cloud.RunAndLogErrors(Cloud.Connection.SignOut));
        Player.friendInfos.Clear();
        Player.friendRequests.Clear();
        Player.recentlyInfos.Clear();
        Player.avatarSprites.Clear();
        Player.TapAuthAccessToken = Player.TapAuthMacKey = Player.TapAuthOpenid = "";
        Player.isTestUsers = false;
        TapDataStorage.Instance.ClearMemoryData();                  // also rows that have arrived during the sign-out
        Player.Chat = null;
        Player.CurrentUser = null;
        Player.ObjectId = "";
    }
}
