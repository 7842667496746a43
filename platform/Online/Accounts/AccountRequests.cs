namespace Velmora.Online;

/// <summary>A request for a challenge to sign. The challenge is valid once, on the same connection.</summary>
public sealed record GetChallenge : IRequest<string>;

/// <summary>
/// A sign-in with this device's key. The server rejects an unknown key unless <c>IsNew</c> asks for a new account.
/// </summary>
/// <param name="Key">The public key.</param>
/// <param name="Signature">Covers the challenge, and the address by which this device reaches the server.</param>
public sealed record SignInWithKey([MaxSize(200)] byte[] Key, [MaxSize(200)] byte[] Signature, bool IsNew)
    : IRequest<SignedIn>;

/// <summary>
/// A sign-in with a platform account: the server verifies the proof with the platform. Afterwards the key alone is
/// enough.
/// </summary>
/// <param name="Name">The nickname for a new account, used if it is valid and not taken.</param>
public sealed record SignInWithPlatform([MaxSize(50)] string Platform,
    [MaxSize(10, Each = 4000)] Dictionary<string, string> Proof, [MaxSize(200)] byte[] Key,
    [MaxSize(200)] byte[] Signature, [MaxSize(100)] string Name = "") : IRequest<SignedIn>;

/// <summary>A request to resume a session on a new connection.</summary>
public sealed record ResumeSession([MaxSize(MaxSize.Id)] string Session) : IRequest<User>;

/// <summary>A request to end a session, even one that belongs to another connection.</summary>
public sealed record SignOut([MaxSize(MaxSize.Id)] string Session) : IRequest<bool>;

public sealed record SignedIn(string Session, User User)
{
    /// <summary>Whether the account has no avatar yet.</summary>
    public bool IsNew => User.Avatar.Length == 0;
}

/// <summary>A request to set the caller's avatar.</summary>
public sealed record SetAvatar([MaxSize(500)] string Avatar) : IChange<User>;

/// <summary>An account as other players see it.</summary>
public sealed record User(string Id, string Nickname, string Avatar, string ShortId, string Username, bool IsAnonymous);
