using System.Security.Cryptography;
using System.Text;

namespace Velmora.Server;

/// <summary>
/// Who somebody is: accounts, the keys of their devices, their sessions. A device signs a number of ours together with the
/// address that it called, so what one server hears is worth nothing at another.
/// </summary>
sealed class Accounts(Database database, RowStore store, Ids ids, Players players, Names names, OwnNames ownNames, Ledger ledger, TimeProvider clock,
    Func<string, IPlatform?> platforms)
{
    const string Keys = "_Key", Sessions = "_Session", Links = "_Link";

    public void Open(Desk desk)
    {
        // One that hasn't served yet stays: a question whose answer nobody waited for may be read after the next one.
        desk.Opens<AskChallenge, string>((visitor, _) => Task.FromResult(visitor.Challenge ??= Secret()));
        desk.Opens<SignInWithKey, SignedIn>(async (visitor, request) =>
        {
            string key = Verify(visitor, request.Key, request.Signature);
            return await Enter(visitor, async work => await Owner(work, Keys, key)
                ?? (request.IsNew ? await Make(work, visitor, Keys, key) : throw new CloudException(Refused.NotFound, "nobody here knows this device")));
        });
        desk.Opens<SignInWithPlatform, SignedIn>(async (visitor, request) =>
        {
            string key = Verify(visitor, request.Key, request.Signature);
            var platform = platforms(request.Platform)
                ?? throw new CloudException(Refused.NotAvailable, $"signing in with {request.Platform} is not available here");
            string link = request.Platform + ":" + await platform.Verify(request.Proof);
            return await Enter(visitor, async work =>
            {
                string account = await Owner(work, Links, link) ?? await Make(work, visitor, Links, link, request.Name);
                await store.Insert(work, Keys, key, account, [], isOnly: false);
                return await Owner(work, Keys, key) == account ? account : throw new CloudException(Refused.Forbidden, "this key belongs to another account");
            });
        });
        desk.Opens<ResumeSession, User>(async (visitor, request) =>
        {
            string session = Hash(Encoding.UTF8.GetBytes(request.Session));
            var user = await database.Change(async work =>
                await work.First<string>("update record set updated = @now where class = '_Session' and id = @session returning owner",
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
            return await database.Change(work => work.Execute("delete from record where class = '_Session' and id = @session", new { session })) > 0;
        });
        desk.Changes<SaveFace, User>(async (who, face, work) =>
        {
            if (face.Avatar != "") Limits.Check(face.Avatar, Limits.Avatar, "a picture's address");
            return AsUser(await store.Keep(work, Person.Class, who, await store.Lock(work, Person.Class, who, who),
                new Fields { [nameof(Person.avatar)] = face.Avatar }));
        });
    }

    async Task<SignedIn> Enter(Visitor visitor, Func<Work, Task<string>> find)
    {
        await Task.Delay(ledger.Wait(Limits.SignIns, null, visitor.From));
        string secret = Secret(), session = Hash(Encoding.UTF8.GetBytes(secret));
        var user = await database.Change(async work =>
        {
            string account = await find(work);
            await store.Insert(work, Sessions, session, account, [], isOnly: false);
            await work.Execute("""
                delete from record where class = '_Session' and owner = @account and id <> @session and id not in
                (select id from record where class = '_Session' and owner = @account order by updated desc limit @most)
                """, new { account, session, most = Limits.Sessions.Account });
            return await Read(work, account);
        });
        players.Entered(visitor, user, session);
        return new(secret, user);
    }

    async Task<string> Make(Work work, Visitor visitor, string proofClass, string proof, string wish = "")
    {
        ledger.Wait(Limits.NewAccounts, null, visitor.From);
        string account = ids.Next();
        string? name = await names.MayHave(work, account, wish) ? wish : null;
        Stored? user = null;
        while (user == null)
        {
            string code = RandomNumberGenerator.GetInt32(10_000_000, 100_000_000).ToString();
            user = await store.Insert(work, Person.Class, account, account, Fields.Of(new Person
            {
                nickname = name ?? "cat" + code, shortId = code, username = "cat" + code, isAnonymous = proofClass == Keys
            }), isOnly: true);
        }
        if (await store.Insert(work, proofClass, proof, account, [], isOnly: false) != null) return account;
        await work.Execute("delete from record where class = '_User' and id = @account", new { account });      // made twice at the same moment
        return (await Owner(work, proofClass, proof))!;
    }

    static Task<string?> Owner(Work work, string className, string id) =>
        work.First<string>("select owner from record where class = @className and id = @id", new { className, id });

    static async Task<User> Read(Work work, string account) =>
        AsUser((await work.First<Stored>($"{Stored.Where} class = '_User' and id = @account", new { account }))!);

    public static User AsUser(Stored row)
    {
        var user = row.As<Person>();
        return new(row.Id, user.nickname, user.avatar, user.shortId, user.username, user.isAnonymous);
    }

    string Verify(Visitor visitor, byte[] key, byte[] signature)
    {
        ownNames.Check(visitor.Address);
        var (challenge, refusal) = (visitor.Challenge, new CloudException(Refused.Forbidden, "the device's signature isn't good"));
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
