using System.Security.Cryptography;
using System.Text;

namespace Velmora.Server;

/// <summary>A device key of the account that owns the row. The row's ID is the key's hash.</summary>
sealed record KnownDevice : IRow { public static string Class => "_Key"; }

/// <summary>
/// A player's account on a platform, such as a social network. The row's ID is the platform's name and the player's ID
/// on that platform.
/// </summary>
sealed record PlatformLink : IRow { public static string Class => "_Link"; }

/// <summary>The session of a device that stays signed in.</summary>
sealed record LoginSession : IRow { public static string Class => "_Session"; }

/// <summary>
/// Accounts, the keys of their devices and their sessions. A device signs the server's challenge together with the
/// address that it called, so no other server can reuse the signature.
/// </summary>
sealed class Accounts(Database database, RowStore store, IdGenerator ids, ConnectedPlayers players, NameRegistry names,
    ServerNames serverNames, QuotaTracker quotas, TimeProvider clock, Func<string, IPlatform?> findPlatform)
{
    readonly NewAccountQueue newAccountQueue = new(quotas, clock);

    /// <summary>
    /// SQL conditions that find rows of <see cref="PlayerProfile"/> by short ID, or by nickname regardless of case.
    /// </summary>
    public const string HasShortIdSql = $"data->>'{nameof(PlayerProfile.shortId)}' = @shortId",
        HasNicknameSql = $"lower(data->>'{nameof(PlayerProfile.nickname)}') = lower(@name)";

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        // The client may repeat this request. All repetitions get the same challenge until it is used, because they may
        // arrive in any order.
        dispatcher.HandleAnonymous<GetChallenge, string>((client, _) =>
            Task.FromResult(client.Challenge ??= CreateSecret()));
        dispatcher.HandleAnonymous<SignInWithKey, SignedIn>(async (client, request) =>
        {
            string key = Verify(client, request.Key, request.Signature);
            return await CreateSession(client, async transaction =>
            {
                if (await FindOwner<KnownDevice>(transaction, key) is { } account) return account;
                if (!request.IsNew) throw new CloudException(CloudError.NotFound, "unknown device key");
                return await CreateAccount<KnownDevice>(transaction, client, key);
            });
        });
        dispatcher.HandleAnonymous<SignInWithPlatform, SignedIn>(async (client, request) =>
        {
            string key = Verify(client, request.Key, request.Signature);
            var platform = findPlatform(request.Platform)
                ?? throw new CloudException(CloudError.NotAvailable,
                    $"signing in with {request.Platform} is not available here");
            string platformAccountId = request.Platform + ":" + await platform.Verify(request.Proof);
            return await CreateSession(client, async transaction =>
            {
                string account = await FindOwner<PlatformLink>(transaction, platformAccountId)
                    ?? await CreateAccount<PlatformLink>(transaction, client, platformAccountId, request.Name);
                await store.Add(transaction, account, new KnownDevice(), key);
                if (await FindOwner<KnownDevice>(transaction, key) != account)
                    throw new CloudException(CloudError.Forbidden, "this key belongs to another account");
                return account;
            });
        });
        dispatcher.HandleAnonymous<ResumeSession, User>(async (client, request) =>
        {
            string session = Hash(Encoding.UTF8.GetBytes(request.Session));
            var (user, hasPlayed) = await database.RunTransaction(async transaction =>
            {
                string account = await transaction.QueryFirst<string>($"""
                    update record set updated = @now where class = '{LoginSession.Class}' and id = @session
                    returning owner
                    """, new { session, now = clock.GetUtcNow().ToUnixTimeMilliseconds() })
                    ?? throw new CloudException(CloudError.NotSignedIn, "this session has ended");
                return (await GetUser(transaction, account), await HasPlayed(transaction, account));
            });
            players.AddSignedInClient(client, user, session, hasPlayed);
            return user;
        });
        dispatcher.HandleAnonymous<SignOut, bool>(async (client, request) =>
        {
            string session = Hash(Encoding.UTF8.GetBytes(request.Session));
            if (client.Session == session) players.RemoveSignedInClient(client);
            return await database.RunTransaction(transaction => RowStore.Remove<LoginSession>(transaction, session));
        });
        dispatcher.Handle<GetPlatformAvatar, string>((_, request) =>
            findPlatform(Platforms.Store)?.FindAvatar(request.AccessToken, request.MacKey)
            ?? throw new CloudException(CloudError.NotAvailable, "no store platform is configured on this server"));
        dispatcher.HandleChange<SetAvatar, User>(async (accountId, request, transaction) =>
        {
            if (request.Avatar != "") Limits.CheckText(request.Avatar, Limits.MaxAvatarLength, "an avatar's address");
            var profile = await store.Lock<PlayerProfile>(transaction, accountId);
            return ToUser(await store.SaveFields(transaction, PlayerProfile.Class, accountId, profile,
                new Fields { [nameof(PlayerProfile.avatar)] = request.Avatar }));
        });
    }

    async Task<SignedIn> CreateSession(ClientConnection client, Func<Transaction, Task<string>> findOrCreateAccount)
    {
        await Task.Delay(quotas.Reserve(Limits.SignIns, client.ConnectionId, client.IpAddress));
        string secret = CreateSecret();
        string session = Hash(Encoding.UTF8.GetBytes(secret));
        var (user, hasPlayed) = await database.RunTransaction(async transaction =>
        {
            string account = await findOrCreateAccount(transaction);
            await store.Add(transaction, account, new LoginSession(), session);
            // The account keeps its latest sessions, and always this one.
            await transaction.Execute($"""
                delete from record
                where class = '{LoginSession.Class}' and owner = @account and id <> @session and id not in (
                    select id from record where class = '{LoginSession.Class}' and owner = @account
                    order by updated desc limit @maxSessions)
                """, new { account, session, maxSessions = Limits.Sessions.PerAccount });
            return (await GetUser(transaction, account), await HasPlayed(transaction, account));
        });
        players.AddSignedInClient(client, user, session, hasPlayed);
        return new(secret, user);
    }

    /// <typeparam name="T">
    /// The row by which later sign-ins find the account: a device key or a platform account.
    /// </typeparam>
    async Task<string> CreateAccount<T>(Transaction transaction, ClientConnection client, string credentialId,
        string preferredName = "")
        where T : class, IRow, new()
    {
        newAccountQueue.RequireTurn(client);
        string account = ids.Next();
        string? name = await names.TryReserve(transaction, account, preferredName) ? preferredName : null;
        StoredRow? user = null;
        while (user == null)                // another player may have the same short ID
        {
            string shortId = RandomNumberGenerator.GetInt32(10_000_000, 100_000_000).ToString();
            user = await store.Add(transaction, account, new PlayerProfile
            {
                nickname = name ?? "cat" + shortId,
                shortId = shortId,
                username = "cat" + shortId,
                isAnonymous = typeof(T) == typeof(KnownDevice)
            }, account);
        }
        if (await store.Add(transaction, account, new T(), credentialId) != null) return account;
        // A concurrent request has created the account first, so this one isn't needed.
        await RowStore.Remove<PlayerProfile>(transaction, account);
        await NameRegistry.Release(transaction, account);
        return (await FindOwner<T>(transaction, credentialId))!;
    }

    static async Task<string?> FindOwner<T>(Transaction transaction, string id) where T : IRow =>
        (await RowStore.Find<T>(transaction, id))?.Owner;

    /// <summary>Returns whether the account has played a match to its end. Mass-created accounts haven't.</summary>
    public static async Task<bool> HasPlayed(Transaction transaction, string account) =>
        (await RowStore.Read<MatchStatistics>(transaction, account))?.matchData.Played > 0;

    public static async Task<User> GetUser(Transaction transaction, string account) =>
        ToUser((await RowStore.Find<PlayerProfile>(transaction, account))!);

    public static User ToUser(StoredRow row)
    {
        var user = row.As<PlayerProfile>();
        return new(row.Id, user.nickname, user.avatar, user.shortId, user.username, user.isAnonymous);
    }

    string Verify(ClientConnection client, byte[] key, byte[] signature)
    {
        serverNames.Check(client.ServerHost, client.IpAddress);
        string? challenge = client.Challenge;
        client.Challenge = null;
        if (challenge == null) throw new CloudException(CloudError.StaleChallenge, "this connection has no challenge");
        // On a slow connection, an abandoned request may have replaced the challenge that the device has signed.
        if (!IsSigned(DeviceKey.GetBytesToSign(challenge, client.ServerHost), signature, key))
            throw new CloudException(CloudError.StaleChallenge, "the signature doesn't match the challenge");
        return Hash(key);
    }

    static bool IsSigned(byte[] data, byte[] signature, byte[] key)
    {
        using var device = ECDsa.Create();
        try
        {
            device.ImportSubjectPublicKeyInfo(key, out _);
            return device.VerifyData(data, signature, HashAlgorithmName.SHA256);
        }
        catch (CryptographicException) { return false; }
    }

    static string CreateSecret() => Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(32));
    static string Hash(byte[] data) => Convert.ToHexStringLower(SHA256.HashData(data));
}
