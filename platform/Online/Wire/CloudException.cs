namespace Velmora.Online;

/// <summary>The server refused a request, or it couldn't be reached.</summary>
public sealed class CloudException(int code, string message) : Exception(message)
{
    public int Code => code;

    /// <summary>Asked again later, it may go well.</summary>
    public bool MayPass => Passes(code);

    public static bool Passes(int code) => code is Refused.NoAnswer or Refused.NotSignedIn or Refused.TooOften or Refused.Later
        or Refused.Elsewhere;
}

/// <summary>
/// Codes of refusals. "Elsewhere" is the same as "Later", said by a server that can't do it while others may: whoever knows them goes there, and
/// nobody who asks hears of it. "OtherName": whoever asks calls a server by a name that it hasn't.
/// </summary>
public static class Refused
{
    public const int NoAnswer = 1, NotAvailable = 2, StaleChallenge = 3, OtherName = 4, BadRequest = 400, NotSignedIn = 401, TooLittle = 402,
        Forbidden = 403, NotFound = 404, Already = 409, Gone = 410, Changed = 412, TooLarge = 413, Elsewhere = 421, Outdated = 426,
        TooOften = 429, Fault = 500, Later = 503;
}
