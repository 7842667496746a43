using System.Security.Cryptography;
using System.Text;

namespace Velmora.Server;

/// <summary>A device key of the account that owns the row. The row's ID is the key's hash.</summary>
sealed record KnownDevice : IRow { public static string Class => "_Key"; }

/// <summary>A platform account of the row's owner. The row's ID is the platform's name and the user's ID there.</summary>
sealed record PlatformLink : IRow { public static string Class => "_Link"; }

/// <summary>The session of a device that stays signed in.</summary>
sealed record Login : IRow { public static string Class => "_Session"; }

/// <summary>
/// Accounts, the keys of their devices and their sessions. A device signs the server's challenge together with the address that it
/// called, so no other server can reuse the signature.
/// </summary>
sealed class Accounts(Database database, RowStore store, Ids ids, Players players, Names names, OwnNames ownNames, Ledger ledger, TimeProvider clock,
    Func<string, IPlatform?> platforms)
{
    readonly Newcomers newcomers = new(ledger, clock);

    /// <summary>SQL conditions that find rows of <see cref="Person"/> by short ID, or by nickname regardless of case.</summary>
    public const string ByCode = $"data->>'{nameof(Person.shortId)}' = @code", ByName = $"lower(data->>'{nameof(Person.nickname)}') = lower(@name)";

    public void Open(Desk desk)
    {
        // An unused challenge stays valid: an abandoned request may arrive after its repeat, and must not replace the challenge.
        desk.Opens<AskChallenge, string>((visitor, _) => Task.FromResult(visitor.Challenge ??= Secret()));
        desk.Opens<SignInWithKey, SignedIn>(async (visitor, request) =>
        {
            string key = Verify(visitor, request.Key, request.Signature);
            return await Enter(visitor, async work => await Owner<KnownDevice>(work, key)
                ?? (request.IsNew ? await Make<KnownDevice>(work, visitor, key) : throw new CloudException(Refused.NotFound, "unknown device key")));
        });
        desk.Opens<SignInWithPlatform, SignedIn>(async (visitor, request) =>
        {
            string key = Verify(visitor, request.Key, request.Signature);
            var platform = platforms(request.Platform)
                ?? throw new CloudException(Refused.NotAvailable, $"signing in with {request.Platform} is not available here");
            string link = request.Platform + ":" + await platform.Verify(request.Proof);
            return await Enter(visitor, async work =>
            {
                string account = await Owner<PlatformLink>(work, link) ?? await Make<PlatformLink>(work, visitor, link, request.Name);
                await store.Add(work, account, new KnownDevice(), key);
                return await Owner<KnownDevice>(work, key) == account
                    ? account : throw new CloudException(Refused.Forbidden, "this key belongs to another account");
            });
        });
        desk.Opens<ResumeSession, User>(async (visitor, request) =>
        {
            string session = Hash(Encoding.UTF8.GetBytes(request.Session));
            var user = await database.Change(async work =>
                await work.First<string>($"update record set updated = @now where class = '{Login.Class}' and id = @session returning owner",
                    new { session, now = clock.GetUtcNow().ToUnixTimeMilliseconds() })
                    is { } account ? await Read(work, account) : null)
                ?? throw new CloudException(Refused.NotSignedIn, "this session has ended");
            players.Entered(visitor, user, session);
            return user;
        });
        desk.Opens<SignOut, bool>(async (visitor, request) =>
        {
            string session = Hash(Encoding.UTF8.GetBytes(request.Session));
            if (visitor.Session == session) players.Left(visitor);
            return await database.Change(work => RowStore.Remove<Login>(work, session));
        });
        desk.Answers<AskStoreFace, string>((_, ask) => platforms(Platforms.Store)?.FindAvatar(ask.AccessToken, ask.MacKey)
            ?? throw new CloudException(Refused.NotAvailable, "no store platform is configured on this server"));
        desk.Changes<SaveFace, User>(async (who, face, work) =>
        {
            if (face.Avatar != "") Limits.Check(face.Avatar, Limits.Avatar, "an avatar's address");
            return AsUser(await store.Keep(work, Person.Class, who, await store.Lock<Person>(work, who),
                new Fields { [nameof(Person.avatar)] = face.Avatar }));
        });
    }

    async Task<SignedIn> Enter(Visitor visitor, Func<Work, Task<string>> find)
    {
        await Task.Delay(ledger.Wait(Limits.SignIns, visitor.Connection, visitor.From));
        string secret = Secret(), session = Hash(Encoding.UTF8.GetBytes(secret));
        var user = await database.Change(async work =>
        {
            string account = await find(work);
            await store.Add(work, account, new Login(), session);
            await work.Execute($"""
                delete from record where class = '{Login.Class}' and owner = @account and id <> @session and id not in
                (select id from record where class = '{Login.Class}' and owner = @account order by updated desc limit @most)
                """, new { account, session, most = Limits.Sessions.Account });
            return await Read(work, account);
        });
        players.Entered(visitor, user, session);
        return new(secret, user);
    }

    /// <typeparam name="T">What identifies the account from now on: a device key or a platform account.</typeparam>
    async Task<string> Make<T>(Work work, Visitor visitor, string proof, string wish = "") where T : class, IRow, new()
    {
        newcomers.Enter(visitor);
        string account = ids.Next();
        string? name = await names.MayTake(work, account, wish) ? wish : null;
        Stored? user = null;
        while (user == null)
        {
            string code = RandomNumberGenerator.GetInt32(10_000_000, 100_000_000).ToString();
            user = await store.Add(work, account, new Person
            {
                nickname = name ?? "cat" + code, shortId = code, username = "cat" + code, isAnonymous = typeof(T) == typeof(KnownDevice)
            }, account);
        }
        if (await store.Add(work, account, new T(), proof) != null) return account;
        await RowStore.Remove<Person>(work, account);                   // another request has created it meanwhile
        await Names.Leave(work, account);
        return (await Owner<T>(work, proof))!;
    }

    static async Task<string?> Owner<T>(Work work, string id) where T : IRow => (await RowStore.Find<T>(work, id))?.Owner;

    public static async Task<User> Read(Work work, string account) => AsUser((await RowStore.Find<Person>(work, account))!);

    public static User AsUser(Stored row)
    {
        var user = row.As<Person>();
        return new(row.Id, user.nickname, user.avatar, user.shortId, user.username, user.isAnonymous);
    }

    string Verify(Visitor visitor, byte[] key, byte[] signature)
    {
        ownNames.Check(visitor.Address, visitor.From);
        var (challenge, refusal) = (visitor.Challenge, new CloudException(Refused.Forbidden, "the device's signature is invalid"));
        visitor.Challenge = null;
        if (challenge == null) throw new CloudException(Refused.StaleChallenge, "this connection has no challenge");
        using var device = ECDsa.Create();
        try
        {
            device.ImportSubjectPublicKeyInfo(key, out _);
            if (!device.VerifyData(DeviceKey.Challenge(challenge, visitor.Address), signature, HashAlgorithmName.SHA256)) throw refusal;
        }
        catch (CryptographicException) { throw refusal; }
        return Hash(key);
    }

    static string Secret() => Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(32));
    static string Hash(byte[] what) => Convert.ToHexStringLower(SHA256.HashData(what));
}
