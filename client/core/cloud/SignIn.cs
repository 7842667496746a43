namespace Velmora.Client.Core;

/// <summary>
/// Signs in and out. The device has a key for each account that it has used, and tries the last one first. It uses a
/// key only at the server where the key was created. Any other server could forward the signature to that server, and
/// sign in as the player. For accounts on this machine, see <see cref="IsOfThisMachine"/>.
/// </summary>
public sealed class SignIn(Secrets secrets)
{
    /// <summary>The name for servers on this machine. Their port may differ each time.</summary>
    public const string LocalServerName = "localhost";

    const string KeyOf = "key-", At = "at-", Last = "last-account", Platform = "platform-", Test = "test";
    const string AccessToken = "last-tapAuthAccessToken", MacKey = "last-tapAuthMacKey", Openid = "last-tapAuthOpenid";

    readonly SemaphoreSlim entering = new(1);
    Task leaving = Task.CompletedTask;

    static UserManager CurrentUser => UserManager.Instance;
    static CloudException SignedOut => new(CloudError.NotSignedIn, "the player has signed out");

    /// <summary>The longest time for which a sign-out waits for the player's last changes.</summary>
    public TimeSpan SignOutTimeout { get; set; } = TimeSpan.FromSeconds(3);

    /// <summary>
    /// Whether the player has signed out. The client then doesn't sign in by itself until its next start.
    /// </summary>
    public bool IsSignedOut { get; private set; }

    /// <summary>Whether the keys of the latest accounts will be lost when the client exits.</summary>
    public bool HasUnsavedKey => secrets.SaveError != null;

    /// <summary>
    /// The question that the player must answer before they get a new account; null if there is none.
    /// </summary>
    public MoveQuestion? MoveQuestion { get; private set; }

    /// <summary>
    /// The answer to <see cref="MoveQuestion"/>: whether the player keeps their account. Null before the answer and
    /// after sign-in.
    /// </summary>
    bool? keepsAccount;

    /// <summary>
    /// Signs in with an account of this device, or with a new one. If the device has accounts at other servers, the
    /// player is asked first.
    /// </summary>
    /// <param name="isOwn">whether to ignore platform accounts, even if the last one was such an account</param>
    public async Task WithDeviceAccount(bool isTestUser = false, bool isOwn = false)
    {
        if (await Resume(isTestUser, isOwn)) return;
        string[] servers = await GetServerNames();
        string[] known = Accounts(isTestUser, isOwn);
        string[] elsewhere = [.. known.Where(account => !IsAt(account, servers) && !IsOfThisMachine(account))
            .SelectMany(HomesOf).Distinct()];
        // A server on this machine may be a different one each time, so it needn't know the account.
        bool isForgotten = known.Any(account => IsAt(account, servers))
            && servers.Any(static server => server != LocalServerName);
        if (keepsAccount == null && (isForgotten || elsewhere.Length > 0))
            keepsAccount = await AskPlayer(isForgotten ? [] : elsewhere);
        if (keepsAccount == true)
        {
            if (await Resume(isTestUser, isOwn, hasMoved: true)) return;
            keepsAccount = await AskPlayer([]);
        }
        await WithNewAccount(isTestUser);
    }

    async Task<bool> AskPlayer(string[] elsewhere)
    {
        MoveQuestion?.Drop();
        var question = new MoveQuestion(elsewhere);
        MoveQuestion = question;
        try { return await question.Answer; }
        finally
        {
            if (MoveQuestion == question) MoveQuestion = null;
        }
    }

    /// <summary>Signs in with an account of this device. Returns false if this server knows none of them.</summary>
    /// <param name="isTestUser">whether to use the account of a build for testers, which other builds ignore</param>
    /// <param name="hasMoved">
    /// whether to try accounts of other servers, too, because the player has said that their server has moved here
    /// </param>
    public async Task<bool> Resume(bool isTestUser = false, bool isOwn = false, bool hasMoved = false)
    {
        string[] servers = await GetServerNames();
        foreach (string account in Accounts(isTestUser, isOwn).OrderByDescending(account => IsAt(account, servers)))
        {
            if (!hasMoved && !IsAt(account, servers) && !IsOfThisMachine(account)) continue;
            if (DeviceKey.Parse(secrets[KeyOf + account]!) is not { } key) continue;
            using (key)
                try
                {
                    var user = await RunSignIn(() => Cloud.Connection.SignIn(key));
                    await Adopt(user, key);
                    return true;
                }
                catch (CloudException exception) when (exception.Code == CloudError.NotFound) { }
        }
        return false;
    }

    /// <summary>Returns the accounts for which this device has a key, the last one first.</summary>
    string[] Accounts(bool isTestUser, bool isOwn)
    {
        return [.. secrets.Names.Where(static name => name.StartsWith(KeyOf))
            .Select(static name => name[KeyOf.Length..])
            .Where(IsWanted).OrderByDescending(account => account == secrets[Last])];

        bool IsWanted(string account)
        {
            string? platform = secrets[Platform + account];
            if (platform == Test != isTestUser) return false;
            return !isOwn || platform is null or Test;
        }
    }

    /// <summary>
    /// Returns the names that the account's server had at the last sign-in. Empty if none were stored: the account may
    /// belong to any server then.
    /// </summary>
    string[] HomesOf(string account) => secrets[At + account]?.Split(',') ?? [];

    bool IsAt(string account, string[] servers)
    {
        string[] homes = HomesOf(account);
        return homes.Length == 0 || homes.Intersect(servers).Any();
    }

    /// <summary>
    /// Returns whether the account was used at "localhost". That server may have another address now, so the client
    /// tries the key at every server. This is safe: a signature includes the server's address, so it is invalid at
    /// "localhost".
    /// </summary>
    bool IsOfThisMachine(string account) => HomesOf(account).Contains(LocalServerName);

    /// <summary>Signs in with a new account that only this device has.</summary>
    public async Task WithNewAccount(bool isTestUser = false)
    {
        using var key = DeviceKey.Create();
        var user = await RunSignIn(() => Cloud.Connection.SignIn(key, isNew: true));
        if (isTestUser) secrets[Platform + user.Id] = Test;
        await Adopt(user, key);
    }

    /// <summary>Signs in with an account of a platform, which is the same on every device.</summary>
    /// <param name="name">the wanted name, if the account is new</param>
    /// <returns>whether the account is new</returns>
    public async Task<bool> WithPlatform(string platform, Dictionary<string, string> credentials, string name = "")
    {
        using var key = DeviceKey.Create();
        var signed = await RunSignIn(() => Cloud.Connection.SignIn(key, platform, credentials, name));
        secrets[Platform + signed.User.Id] = platform;
        await Adopt(signed.User, key);
        return signed.IsNew;
    }

    /// <summary>Returns the names of the connected servers.</summary>
    static async Task<string[]> GetServerNames() =>
        [.. (await Cloud.Connection.Servers).Select(static server =>
            server.IsLoopback ? LocalServerName : server.Authority)];

    /// <summary>Runs one sign-in at a time. Players who sign out before the response stay signed out.</summary>
    async Task<T> RunSignIn<T>(Func<Task<T>> signIn)
    {
        await entering.WaitAsync();
        try
        {
            IsSignedOut = false;
            var answer = await RetryWhileBusy(signIn);
            if (!IsSignedOut) return answer;
            _ = Cloud.RunAndLogErrors(Cloud.Connection.SignOut);
            throw SignedOut;
        }
        finally { entering.Release(); }
    }

    /// <summary>
    /// Repeats the request while the server refuses it because too many players at this IP address are signing in.
    /// </summary>
    async Task<T> RetryWhileBusy<T>(Func<Task<T>> signIn)
    {
        try
        {
            return await Retry.Run(signIn, int.MaxValue, mayPass: exception =>
            {
                bool isBusy = exception is CloudException { Code: CloudError.RateLimited } && !IsSignedOut;
                Cloud.Connectivity.IsInLoginQueue = isBusy;
                return isBusy;
            });
        }
        finally { Cloud.Connectivity.IsInLoginQueue = false; }
    }

    /// <summary>Saves the tokens that the store requires to return the player's avatar.</summary>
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
        bool areOfPlayer = secrets[Openid] is { } owner && owner == CurrentUser.ObjectId;
        CurrentUser.TapAuthAccessToken = areOfPlayer ? secrets[AccessToken] ?? "" : "";
        CurrentUser.TapAuthMacKey = areOfPlayer ? secrets[MacKey] ?? "" : "";
        CurrentUser.TapAuthOpenid = areOfPlayer ? CurrentUser.ObjectId : "";
    }

    async Task Adopt(User user, DeviceKey key)
    {
        secrets[KeyOf + user.Id] = key.PrivateKey;
        string[] servers = await GetServerNames();
        secrets[At + user.Id] = string.Join(',', servers.Union(IsOfThisMachine(user.Id) ? [LocalServerName] : []));
        secrets[Last] = user.Id;
        keepsAccount = null;
        TapFriendsAPI.Instance.ForgetRichPresence();
        CurrentUser.ForgetAccount();
        CurrentUser.CurrentUser = user;
        (CurrentUser.UserName, CurrentUser.ObjectId) = (user.Nickname, user.Id);
        (CurrentUser.Avatar, CurrentUser.ShortId) = (user.Avatar, user.ShortId);
        CurrentUser.isTestUsers = secrets[Platform + user.Id] == Test;
        LoadTokens();
        CurrentUser.Chat = new(Cloud.Connection);
        await Cloud.RunAndLogErrors(CurrentUser.Chat.Open);
        if (IsSignedOut) throw SignedOut;
    }

    /// <summary>Sends the player's last changes for up to <see cref="SignOutTimeout"/>, then signs out.</summary>
    /// <param name="otherTask">another task to wait for</param>
    public Task SignOut(Task? otherTask = null)
    {
        IsSignedOut = true;
        MoveQuestion?.Drop();
        if (leaving.IsCompleted && CurrentUser.ObjectId.Length > 0) leaving = Leave(otherTask ?? Task.CompletedTask);
        return leaving;
    }

    async Task Leave(Task otherTask)
    {
        var end = Task.Delay(SignOutTimeout);
        TapFriendsAPI.Instance.RemoveFriendStatusChangedDelegate();
        TapFriendsAPI.Instance.ForgetRichPresence();
        await Task.WhenAny(end, TapDataStorage.Instance.WaitForWrites());
        TapChatAPI.Instance.RemoveListener();
        await Task.WhenAny(end, Task.WhenAll(otherTask, TapFriendsAPI.Instance.Offline()));
        await Task.WhenAny(end, Cloud.RunAndLogErrors(Cloud.Connection.SignOut));
        CurrentUser.friendInfos.Clear();
        CurrentUser.friendRequests.Clear();
        CurrentUser.recentlyInfos.Clear();
        CurrentUser.avatarSprites.Clear();
        CurrentUser.TapAuthAccessToken = CurrentUser.TapAuthMacKey = CurrentUser.TapAuthOpenid = "";
        CurrentUser.isTestUsers = false;
        TapDataStorage.Instance.ClearMemoryData();                  // also rows that have arrived during the sign-out
        CurrentUser.Chat = null;
        CurrentUser.CurrentUser = null;
        CurrentUser.ObjectId = "";
    }
}
