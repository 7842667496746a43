namespace Velmora.Client.Core;

/// <summary>
/// Signs in and out. The device has a key for each account that it was signed in with; the last one comes first. A new
/// account, or one of a platform, gets a key of its own. It serves only where it was made: another server could pass on to that
/// one what this device signs.
/// </summary>
public sealed class SignIn(Secrets secrets)
{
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

    /// <summary>With the account that this device knows, or with a new one.</summary>
    /// <param name="isOwn">with one that only this device has, also when somebody of a platform was here last</param>
    public async Task OfThisDevice(bool isTestUser = false, bool isOwn = false)
    {
        if (!await Resume(isTestUser, isOwn)) await Anew(isTestUser);
    }

    /// <summary>With an account that this device knows. False: this server knows none of them.</summary>
    /// <param name="isTestUser">with one of a build for testers, which other builds leave alone</param>
    public async Task<bool> Resume(bool isTestUser = false, bool isOwn = false)
    {
        string last = KeyOf + secrets[Last];
        string[] here = await Here();
        foreach (var name in secrets.Names.Where(n => n.StartsWith(KeyOf)).OrderByDescending(n => n == last).ToArray())
        {
            string? platform = secrets[Platform + name[KeyOf.Length..]];
            if (secrets[At + name[KeyOf.Length..]] is { } home && !home.Split(',').Intersect(here).Any()) continue;
            if (platform == Test != isTestUser || isOwn && platform is not (null or Test) || DeviceKey.Read(secrets[name]!) is not { } key) continue;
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
    static async Task<string[]> Here() => [.. (await Cloud.Connection.Servers).Select(static server => server.IsLoopback ? "localhost" : server.Authority)];

    /// <summary>One after the other. Whoever signs out while the answer is on its way stays outside.</summary>
    async Task<T> Ask<T>(Func<Task<T>> signIn)
    {
        await entering.WaitAsync();
        try
        {
            IsSignedOut = false;
            var answer = await signIn();
            if (!IsSignedOut) return answer;
            _ = Cloud.Alone(Cloud.Connection.SignOut);
            throw SignedOut;
        }
        finally { entering.Release(); }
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
        secrets[At + user.Id] = string.Join(',', await Here());
        secrets[Last] = user.Id;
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
