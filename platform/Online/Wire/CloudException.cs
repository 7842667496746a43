namespace Velmora.Online;

/// <summary>A request that the server refused, or a server that couldn't be reached.</summary>
public sealed class CloudException(int code, string message) : Exception(message)
{
    public int Code => code;

    /// <summary>Whether the same request may succeed later.</summary>
    public bool MayPass => Passes(code);

    public static bool Passes(int code) => code is Refused.NoAnswer or Refused.NotSignedIn or Refused.TooOften or Refused.Later
        or Refused.Elsewhere;
}

/// <summary>
/// Error codes of refused requests. <see cref="Elsewhere"/> means <see cref="Later"/>, but another server may be able to help: clients that know
/// one switch to it, and callers only see <see cref="Later"/>. <see cref="OtherName"/>: the client used a host name that the server doesn't have.
/// </summary>
public static class Refused
{
    public const int NoAnswer = 1, NotAvailable = 2, StaleChallenge = 3, OtherName = 4, BadRequest = 400, NotSignedIn = 401, TooLittle = 402,
        Forbidden = 403, NotFound = 404, Already = 409, Gone = 410, Changed = 412, TooLarge = 413, Elsewhere = 421, Outdated = 426,
        TooOften = 429, Fault = 500, Later = 503;
}
