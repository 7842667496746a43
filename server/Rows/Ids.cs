using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>Names for rows and accounts: 24 hexadecimal digits, the older the smaller.</summary>
sealed class Ids(TimeProvider clock)
{
    readonly Lock turn = new();
    long last;

    public string Next()
    {
        long now = clock.GetUtcNow().ToUnixTimeMilliseconds();
        lock (turn) last = now = now > last ? now : last + 1;              // also of two in the same millisecond
        return $"{now:x12}{Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(6))}";
    }
}
