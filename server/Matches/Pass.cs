using System.Buffers.Binary;
using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>What opens a seat of a match. Any machine writes it, the one that runs the match reads it: both have the match's key.</summary>
/// <param name="Until">Unix milliseconds.</param>
readonly record struct Pass(string Match, int Slot, long Until)
{
    const int IdBytes = 12, NumberBytes = 8, Signed = IdBytes + 1 + 8 + NumberBytes, SignatureBytes = 16;

    public const int Bytes = Signed + SignatureBytes;

    /// <summary>Two passes are never alike, so that each serves once.</summary>
    public byte[] Write(byte[] key)
    {
        var bytes = new byte[Bytes];
        Convert.FromHexString(Match).CopyTo(bytes, 0);
        bytes[IdBytes] = (byte)Slot;
        BinaryPrimitives.WriteInt64LittleEndian(bytes.AsSpan(IdBytes + 1), Until);
        RandomNumberGenerator.Fill(bytes.AsSpan(IdBytes + 1 + 8, NumberBytes));
        HMACSHA256.HashData(key, bytes.AsSpan(0, Signed)).AsSpan(0, SignatureBytes).CopyTo(bytes.AsSpan(Signed));
        return bytes;
    }

    public static Pass Read(ReadOnlySpan<byte> bytes) => new(Convert.ToHexStringLower(bytes[..IdBytes]), (sbyte)bytes[IdBytes],
        BinaryPrimitives.ReadInt64LittleEndian(bytes[(IdBytes + 1)..]));

    public static bool IsGenuine(ReadOnlySpan<byte> bytes, byte[] key) =>
        CryptographicOperations.FixedTimeEquals(HMACSHA256.HashData(key, bytes[..Signed]).AsSpan(0, SignatureBytes), bytes[Signed..Bytes]);
}
