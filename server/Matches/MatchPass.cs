using System.Buffers.Binary;
using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>
/// The pass for a seat in a match. Any server can issue it. The server that runs the match can check it, because both
/// know the match's key.
/// </summary>
/// <param name="Slot">-1 for spectators.</param>
/// <param name="ExpiresAt">When the pass expires, in Unix milliseconds.</param>
readonly record struct MatchPass(string Match, string AccountId, int Slot, long ExpiresAt)
{
    const int IdBytes = 12, NumberBytes = 8, SignatureBytes = 16;
    const int SlotPosition = 2 * IdBytes, ExpiresAtPosition = SlotPosition + 1, NumberPosition = ExpiresAtPosition + 8,
        SignedBytes = NumberPosition + NumberBytes;

    public const int Length = SignedBytes + SignatureBytes;

    /// <summary>
    /// Writes the pass, with a random number so that each pass is different and can be used only once.
    /// </summary>
    public byte[] Write(byte[] key)
    {
        var bytes = new byte[Length];
        Convert.FromHexString(Match).CopyTo(bytes, 0);
        Convert.FromHexString(AccountId).CopyTo(bytes, IdBytes);
        bytes[SlotPosition] = (byte)Slot;
        BinaryPrimitives.WriteInt64LittleEndian(bytes.AsSpan(ExpiresAtPosition), ExpiresAt);
        RandomNumberGenerator.Fill(bytes.AsSpan(NumberPosition, NumberBytes));
        HMACSHA256.HashData(key, bytes.AsSpan(0, SignedBytes)).AsSpan(0, SignatureBytes)
            .CopyTo(bytes.AsSpan(SignedBytes));
        return bytes;
    }

    /// <summary>
    /// Returns the key for the packets of the connection that the pass opens. The player gets it with the pass.
    /// </summary>
    public static byte[] DerivePacketKey(ReadOnlySpan<byte> pass, byte[] key) =>
        HKDF.DeriveKey(HashAlgorithmName.SHA256, key, PacketCipher.KeyBytes, info: pass.ToArray());

    public static MatchPass Read(ReadOnlySpan<byte> bytes)
    {
        string match = Convert.ToHexStringLower(bytes[..IdBytes]);
        string player = Convert.ToHexStringLower(bytes[IdBytes..SlotPosition]);
        long expiresAt = BinaryPrimitives.ReadInt64LittleEndian(bytes[ExpiresAtPosition..]);
        return new(match, player, (sbyte)bytes[SlotPosition], expiresAt);
    }

    public static bool IsGenuine(ReadOnlySpan<byte> bytes, byte[] key)
    {
        var signature = HMACSHA256.HashData(key, bytes[..SignedBytes]).AsSpan(0, SignatureBytes);
        return CryptographicOperations.FixedTimeEquals(signature, bytes[SignedBytes..Length]);
    }
}
