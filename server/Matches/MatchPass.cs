using System.Buffers.Binary;
using System.Security.Cryptography;

namespace Velmora.Server;

/// <summary>
/// The pass for a seat in a match. Any server can issue it. The server that runs the match can check it, because both
/// know the match's key.
/// </summary>
/// <param name="Slot">-1 for spectators.</param>
/// <param name="Until">When the pass expires, in Unix milliseconds.</param>
readonly record struct MatchPass(string Match, string AccountId, int Slot, long Until)
{
    const int IdBytes = 12, NumberBytes = 8, SignatureBytes = 16;
    const int SlotAt = 2 * IdBytes, UntilAt = SlotAt + 1, NumberAt = UntilAt + 8, Signed = NumberAt + NumberBytes;

    public const int Bytes = Signed + SignatureBytes;

    /// <summary>
    /// Writes the pass, with a random number so that each pass is different and can be used only once.
    /// </summary>
    public byte[] Write(byte[] key)
    {
        var bytes = new byte[Bytes];
        Convert.FromHexString(Match).CopyTo(bytes, 0);
        Convert.FromHexString(AccountId).CopyTo(bytes, IdBytes);
        bytes[SlotAt] = (byte)Slot;
        BinaryPrimitives.WriteInt64LittleEndian(bytes.AsSpan(UntilAt), Until);
        RandomNumberGenerator.Fill(bytes.AsSpan(NumberAt, NumberBytes));
        HMACSHA256.HashData(key, bytes.AsSpan(0, Signed)).AsSpan(0, SignatureBytes).CopyTo(bytes.AsSpan(Signed));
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
        string player = Convert.ToHexStringLower(bytes[IdBytes..SlotAt]);
        long until = BinaryPrimitives.ReadInt64LittleEndian(bytes[UntilAt..]);
        return new(match, player, (sbyte)bytes[SlotAt], until);
    }

    public static bool IsGenuine(ReadOnlySpan<byte> bytes, byte[] key)
    {
        var signature = HMACSHA256.HashData(key, bytes[..Signed]).AsSpan(0, SignatureBytes);
        return CryptographicOperations.FixedTimeEquals(signature, bytes[Signed..Bytes]);
    }
}
