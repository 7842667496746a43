using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>Creates IDs for rows and accounts: 24 hexadecimal digits, in ascending order.</summary>
sealed class IdGenerator(TimeProvider clock)
{
    readonly Lock turn = new();
    long last;

    public string Next()
    {
        long now = clock.GetUtcNow().ToUnixTimeMilliseconds();
        lock (turn)
        {
            if (now <= last) now = last + 1;                               // also ascending within a millisecond
            last = now;
        }
        return $"{now:x12}{Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(6))}";
    }
}
