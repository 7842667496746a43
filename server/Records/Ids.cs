using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>Names for rows and accounts: 24 hexadecimal digits, the older the smaller.</summary>
sealed class Ids(TimeProvider clock)
{
    public string Next() => $"{clock.GetUtcNow().ToUnixTimeMilliseconds():x12}{Convert.ToHexStringLower(RandomNumberGenerator.GetBytes(6))}";
}
