namespace Velmora.Client.Core;

/// <summary>
/// Signs in and out. The device has a key for each account that it was signed in with; the last one comes first. A new
/// account, or one of a platform, gets a key of its own. It serves only where it was made: another server could pass on to that
/// one what this device signs.
/// </summary>
public sealed class SignIn(Secrets secrets)
{
    /// <summary>What a server on this machine is called: its port may be another one each time.</summary>
    public const string ThisMachine = "localhost";

    const string KeyOf = "key-", At = "at-", Last = "last-account", Platform = "platform-", Test = "test";
    const string AccessToken = "last-tapAuthAccessToken", MacKey = "last-tapAuthMacKey", Openid = "last-tapAuthOpenid";

    readonly SemaphoreSlim entering = new(1);
    Task leaving = Task.CompletedTask;

    static UserManager Player => UserManager.Instance;
    static CloudException SignedOut => new(Refused.NotSignedIn, "the player has signed out");

    /// <summary>So long a player who signs out waits for what he has changed last.</summary>
    public TimeSpan Farewell { get; set; } = TimeSpan.FromSeconds(3);

    /// <summary>The player has signed out. Nobody signs him in again but he himself, or the next start.</summary>
    public bool IsSignedOut { get; private set; }

    /// <summary>What the player is asked before he gets a new account; null: nothing.</summary>
    public MoveQuestion? Question { get; private set; }

    /// <summary>What he has answered, until he is signed in.</summary>
    bool? takesAlong;

    /// <summary>With the account that this device knows, or with a new one. Whoever has another one already is asked first.</summary>
    /// <param name="isOwn">with one that only this device has, also when somebody of a platform was here last</param>
    public async Task OfThisDevice(bool isTestUser = false, bool isOwn = false)
    {
        if (await Resume(isTestUser, isOwn)) return;
        string[] here = await Here(), known = Accounts(isTestUser, isOwn);
        string[] elsewhere = [.. known.Where(account => !IsAt(account, here) && !IsOfThisMachine(account)).SelectMany(HomesOf).Distinct()];
        // On this machine it may be another server each time.
        bool isForgotten = known.Any(account => IsAt(account, here)) && here.Any(static server => server != ThisMachine);
        if (takesAlong == null && (isForgotten || elsewhere.Length > 0)) takesAlong = await Decide(isForgotten ? [] : elsewhere);
        if (takesAlong == true)
        {
            if (await Resume(isTestUser, isOwn, hasMoved: true)) return;
            takesAlong = await Decide([]);
        }
        await Anew(isTestUser);
    }

    async Task<bool> Decide(string[] elsewhere)
    {
        Question?.Drop();
        var own = Question = new(elsewhere);
        try { return await own.Answer; }
        finally
        {
            if (Question == own) Question = null;
        }
    }

    /// <summary>With an account that this device knows. False: this server knows none of them.</summary>
    /// <param name="isTestUser">with one of a build for testers, which other builds leave alone</param>
    /// <param name="hasMoved">also with those of other addresses: the player has said that one of them is this server's</param>
    public async Task<bool> Resume(bool isTestUser = false, bool isOwn = false, bool hasMoved = false)
    {
        string[] here = await Here();
        foreach (string account in Accounts(isTestUser, isOwn).OrderByDescending(account => IsAt(account, here)))
        {
            if (!hasMoved && !IsAt(account, here) && !IsOfThisMachine(account)) continue;
            if (DeviceKey.Read(secrets[KeyOf + account]!) is not { } key) continue;
            using (key)
                try
                {
                    await Adopt(await Ask(() => Cloud.Connection.SignIn(key)), key);
                    return true;
                }
                catch (CloudException refusal) when (refusal.Code == Refused.NotFound) { }
        }
        return false;
    }

    /// <summary>Of which this device has a key, the last one first.</summary>
    string[] Accounts(bool isTestUser, bool isOwn) => [.. secrets.Names.Where(static name => name.StartsWith(KeyOf)).Select(static name => name[KeyOf.Length..])
        .Where(account => secrets[Platform + account] is var platform && platform == Test == isTestUser && (!isOwn || platform is null or Test))
        .OrderByDescending(account => account == secrets[Last])];

    /// <summary>What the server was called when he was last signed in; empty: nobody has noted that, and it may be any.</summary>
    string[] HomesOf(string account) => secrets[At + account]?.Split(',') ?? [];

    bool IsAt(string account, string[] here) => HomesOf(account) is var homes && (homes.Length == 0 || homes.Intersect(here).Any());

    /// <summary>
    /// The account is at a server on this machine. That may be the one here: its operator now uses the address that others do. No other server could
    /// use the key there, because it is called differently.
    /// </summary>
    bool IsOfThisMachine(string account) => HomesOf(account).Contains(ThisMachine);

    /// <summary>With a new account that only this device has.</summary>
    public async Task Anew(bool isTestUser = false)
    {
        using var key = DeviceKey.Make();
        var user = await Ask(() => Cloud.Connection.SignIn(key, isNew: true));
        if (isTestUser) secrets[Platform + user.Id] = Test;
        await Adopt(user, key);
    }

    /// <summary>With an account of a platform, the same one on every device.</summary>
    /// <param name="name">that he would like, when he is new</param>
    /// <returns>whether nobody has played with it yet</returns>
    public async Task<bool> With(string platform, Dictionary<string, string> proof, string name = "")
    {
        using var key = DeviceKey.Make();
        var signed = await Ask(() => Cloud.Connection.SignIn(key, platform, proof, name));
        secrets[Platform + signed.User.Id] = platform;
        await Adopt(signed.User, key);
        return signed.IsNew;
    }

    /// <summary>The names of the servers that he plays at. One on this machine has another port each time.</summary>
    static async Task<string[]> Here() => [.. (await Cloud.Connection.Servers).Select(static server => server.IsLoopback ? ThisMachine : server.Authority)];

    /// <summary>One after the other. Whoever signs out while the answer is on its way stays outside.</summary>
    async Task<T> Ask<T>(Func<Task<T>> signIn)
    {
        await entering.WaitAsync();
        try
        {
            IsSignedOut = false;
            var answer = await InLine(signIn);
            if (!IsSignedOut) return answer;
            _ = Cloud.Alone(Cloud.Connection.SignOut);
            throw SignedOut;
        }
        finally { entering.Release(); }
    }

    /// <summary>Where many come from his address, he asks again until it is his turn.</summary>
    async Task<T> InLine<T>(Func<Task<T>> signIn)
    {
        try
        {
            return await Retry.Run(signIn, int.MaxValue,
                mayPass: refusal => Cloud.Line.IsCrowded = refusal is CloudException { Code: Refused.TooOften } && !IsSignedOut);
        }
        finally { Cloud.Line.IsCrowded = false; }
    }

    /// <summary>The store lets whoever has these ask for the player's picture there.</summary>
    /// <param name="openid">whose they are: nobody else on this device gets them</param>
    public void Keep(string accessToken, string macKey, string openid)
    {
        (secrets[AccessToken], secrets[MacKey], secrets[Openid]) = (accessToken, macKey, openid);
        TakeTokens();
    }

    void TakeTokens() => (Player.TapAuthAccessToken, Player.TapAuthMacKey, Player.TapAuthOpenid) =
        secrets[Openid] is { } owner && owner == Player.ObjectId ? (secrets[AccessToken] ?? "", secrets[MacKey] ?? "", owner) : ("", "", "");

    async Task Adopt(User user, DeviceKey key)
    {
        secrets[KeyOf + user.Id] = key.Secret;
        secrets[At + user.Id] = string.Join(',', (await Here()).Union(IsOfThisMachine(user.Id) ? [ThisMachine] : []));
        secrets[Last] = user.Id;
        takesAlong = null;
        TapFriendsAPI.Instance.ForgetRichPresence();
        Player.ForgetAccount();
        Player.CurrentUser = user;
        (Player.UserName, Player.ObjectId) = (user.Nickname, user.Id);
        (Player.Avatar, Player.ShortId) = (user.Avatar, user.ShortId);
        Player.isTestUsers = secrets[Platform + user.Id] == Test;
        TakeTokens();
        Player.Chat = new(Cloud.Connection);
        await Cloud.Alone(Player.Chat.Open);
        if (IsSignedOut) throw SignedOut;
    }

    /// <summary>What was written before still arrives, if the server answers soon; then nobody is signed in, in any case.</summary>
    /// <param name="farewell">what else he has said last</param>
    public Task Out(Task? farewell = null)
    {
        IsSignedOut = true;
        Question?.Drop();
        return !leaving.IsCompleted || Player.ObjectId.Length == 0 ? leaving : leaving = Leave(farewell ?? Task.CompletedTask);
    }

    async Task Leave(Task farewell)
    {
        var end = Task.Delay(Farewell);
        TapFriendsAPI.Instance.RemoveFriendStatusChangedDelegate();
        TapFriendsAPI.Instance.ForgetRichPresence();
        await Task.WhenAny(end, TapDataStorage.Instance.Settled());
        TapChatAPI.Instance.RemoveListener();
        await Task.WhenAny(end, Task.WhenAll(farewell, TapFriendsAPI.Instance.Offline()));
        await Task.WhenAny(end, Cloud.Alone(Cloud.Connection.SignOut));
        Player.friendInfos.Clear();
        Player.friendRequests.Clear();
        Player.recentlyInfos.Clear();
        Player.avatarSprites.Clear();
        (Player.TapAuthAccessToken, Player.TapAuthMacKey, Player.TapAuthOpenid) = ("", "", "");
        Player.isTestUsers = false;
        TapDataStorage.Instance.ClearMemoryData();                  // what came while he said goodbye was his, too
        (Player.Chat, Player.CurrentUser, Player.ObjectId) = (null, null, "");
    }
}
