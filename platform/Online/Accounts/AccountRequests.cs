namespace Velmora.Online;

/// <summary>A number to sign. It serves once, on the connection that asked for it.</summary>
public sealed record AskChallenge : IRequest<string>;

/// <summary>
/// Signs in with the key of this device. An unknown key is refused, unless a new account is wanted for it.
/// </summary>
/// <param name="Key">The public half.</param>
/// <param name="Signature">Over the challenge and the server's address as this device called it.</param>
public sealed record SignInWithKey([Most(200)] byte[] Key, [Most(200)] byte[] Signature, bool IsNew) : IRequest<SignedIn>;

/// <summary>Signs in with an account of a platform, which is asked whether the proof is good. The key serves from then on.</summary>
/// <param name="Name">that a newcomer would like; he gets it when he may and nobody else has it</param>
public sealed record SignInWithPlatform([Most(50)] string Platform, [Most(10, Each = 4000)] Dictionary<string, string> Proof,
    [Most(200)] byte[] Key, [Most(200)] byte[] Signature, [Most(100)] string Name = "") : IRequest<SignedIn>;

/// <summary>Takes up a session on a new connection.</summary>
public sealed record ResumeSession([Most(Most.Id)] string Session) : IRequest<User>;

/// <summary>Ends a session, also over another connection than the one that it was used on.</summary>
public sealed record SignOut([Most(Most.Id)] string Session) : IRequest<bool>;

public sealed record SignedIn(string Session, User User)
{
    /// <summary>Nobody has given the account a face yet.</summary>
    public bool IsNew => User.Avatar.Length == 0;
}

/// <summary>Shows others this picture of the caller.</summary>
public sealed record SaveFace([Most(500)] string Avatar) : IChange<User>;

/// <summary>An account as others see it.</summary>
public sealed record User(string Id, string Nickname, string Avatar, string ShortId, string Username, bool IsAnonymous);
