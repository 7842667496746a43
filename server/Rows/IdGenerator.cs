using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>Creates IDs for rows and accounts: 24 hexadecimal digits, in ascending order.</summary>
sealed class IdGenerator(TimeProvider clock)
{
    readonly Lock idLock = new();
    long lastTime;

    public string Next()
    {
        long now = clock.GetUtcNow().ToUnixTimeMilliseconds();
        lock (idLock)
        {
            if (now <= lastTime)
                now = lastTime + 1;                               // also ascending within a millisecond
            lastTime = now;
        }
        return $"{now:x12}{Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(6))}";
    }
}
