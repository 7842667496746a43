namespace Velmora.Online;

/// <summary>A request that the server refused, or a server that couldn't be reached.</summary>
public sealed class CloudException(int code, string message) : Exception(message)
{
    public int Code => code;

    /// <summary>Whether the same request may succeed later.</summary>
    public bool IsTransient => IsTransientCode(code);

    public static bool IsTransientCode(int code) => code is CloudError.NoResponse or CloudError.NotSignedIn
        or CloudError.RateLimited or CloudError.TryLater or CloudError.TryOtherServer;
}

/// <summary>
/// Error codes of refused requests. <see cref="TooLarge"/> also stands for "too many". With
/// <see cref="TryOtherServer"/>, clients switch to another server of the cluster if there is one, and callers see
/// <see cref="TryLater"/>. <see cref="WrongHostName"/>: the client used a host name that the server doesn't have.
/// </summary>
public static class CloudError
{
    public const int NoResponse = 1, NotAvailable = 2, StaleChallenge = 3, WrongHostName = 4,
        BadRequest = 400, NotSignedIn = 401, InsufficientBalance = 402, Forbidden = 403, NotFound = 404,
        AlreadyDone = 409, Gone = 410, Changed = 412, TooLarge = 413, TryOtherServer = 421, Outdated = 426,
        RateLimited = 429, InternalError = 500, TryLater = 503;
}
