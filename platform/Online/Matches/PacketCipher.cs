using System.Buffers.Binary;
using System.Runtime.InteropServices;
using System.Security.Cryptography;
using Geralt;

namespace Velmora.Online;

/// <summary>
/// Encrypts the packets of one connection to a match, and drops those that somebody else has sent, changed or repeated.
/// Any thread may send, and one may receive.
/// </summary>
/// <remarks>
/// A packet consists of its encrypted data, a tag that proves who has sent it, and its number. In a client's first
/// packets, the match pass stands before the number, and identifies the player. The server encrypts hundreds of short
/// packets per second for each match. AEGIS takes a tenth of the time that <see cref="AesGcm"/> needs for them.
/// </remarks>
/// <param name="key">The first half encrypts packets to the relay, the second half packets from it.</param>
public sealed class PacketCipher(ReadOnlySpan<byte> key, bool isRelay)
{
    public const int KeyBytes = 32;

    /// <summary>Number of bytes by which a packet is longer than its data.</summary>
    public const int ExtraBytes = TagBytes + NumberBytes;

    const int TagBytes = AEGIS128L.TagSize, NumberBytes = 8, RememberedNumbers = 64;

    /// <summary>Marks the number of a packet that contains a pass.</summary>
    const ulong PassMark = 1UL << 63;

    /// <summary>Highest difference between the numbers of a packet and the previous one, if packets are lost.</summary>
    const ulong MaxLostPackets = 1 << 16;

    // The keys are stored in this object itself. Fetching an array from memory for each packet would take longer than
    // encrypting the packet.
    readonly UInt128 outgoingKey = MemoryMarshal.Read<UInt128>(isRelay ? key[(KeyBytes / 2)..] : key);
    readonly UInt128 incomingKey = MemoryMarshal.Read<UInt128>(isRelay ? key : key[(KeyBytes / 2)..]);

    /// <summary>
    /// The number of the last packet that was sent. The first number is random, so attackers can't guess it. A server
    /// that restarts and gets the same pass therefore uses other numbers. Repeated numbers would reveal the data.
    /// </summary>
    /// <remarks>The shift leaves the highest bit free for <see cref="PassMark"/>, and room to count.</remarks>
    ulong lastSentNumber = BitConverter.ToUInt64(RandomNumberGenerator.GetBytes(NumberBytes)) >> 2;

    /// <summary>The highest number of a packet that has arrived.</summary>
    ulong highestNumber;

    /// <summary>
    /// Which of the last 64 numbers have arrived, one bit each. The lowest bit stands for the highest number.
    /// </summary>
    ulong arrivedBits;

    /// <summary>Encrypts a packet in place, and moves it to a larger array if it doesn't fit.</summary>
    public void Encrypt(ref byte[] data, int start, ref int length, ReadOnlySpan<byte> pass = default)
    {
        int passStart = start + length + TagBytes;
        int numberStart = passStart + pass.Length;
        if (data.Length < numberStart + NumberBytes) Array.Resize(ref data, numberStart + NumberBytes);
        ulong number = Interlocked.Increment(ref lastSentNumber) | (pass.IsEmpty ? 0 : PassMark);
        AEGIS128L.Encrypt(data.AsSpan(start, length + TagBytes), data.AsSpan(start, length),
            WriteNonce(stackalloc byte[AEGIS128L.NonceSize], number), GetBytes(in outgoingKey));
        pass.CopyTo(data.AsSpan(passStart));
        BinaryPrimitives.WriteUInt64LittleEndian(data.AsSpan(numberStart), number);
        length += pass.Length + ExtraBytes;
    }

    /// <summary>Returns whether a packet claims to contain a pass.</summary>
    public static bool HasPass(ReadOnlySpan<byte> packet) =>
        packet.Length > ExtraBytes && (BinaryPrimitives.ReadUInt64LittleEndian(packet[^NumberBytes..]) & PassMark) != 0;

    /// <summary>Returns the pass in a packet; empty if the packet is too short.</summary>
    public static ReadOnlySpan<byte> GetPass(ReadOnlySpan<byte> packet, int passBytes) =>
        packet.Length > ExtraBytes + passBytes ? packet[^(passBytes + NumberBytes)..^NumberBytes] : default;

    /// <summary>Decrypts a packet in place, and removes its pass.</summary>
    /// <param name="passBytes">Length of the pass; 0 if the packet contains none.</param>
    /// <returns>False if somebody else has sent, changed or repeated the packet. The data is invalid then.</returns>
    public bool TryDecrypt(byte[] data, ref int length, int passBytes = 0)
    {
        int textBytes = length - ExtraBytes - passBytes;
        if (textBytes <= 0) return false;
        ulong markedNumber = BinaryPrimitives.ReadUInt64LittleEndian(data.AsSpan(length - NumberBytes));
        ulong number = markedNumber & ~PassMark;
        if (!IsExpected(number)) return false;
        try
        {
            AEGIS128L.Decrypt(data.AsSpan(0, textBytes), data.AsSpan(0, textBytes + TagBytes),
                WriteNonce(stackalloc byte[AEGIS128L.NonceSize], markedNumber), GetBytes(in incomingKey));
        }
        catch (CryptographicException) { return false; }
        MarkArrived(number);
        length = textBytes;
        return true;
    }

    static ReadOnlySpan<byte> GetBytes(in UInt128 key) => MemoryMarshal.AsBytes(new ReadOnlySpan<UInt128>(in key));

    /// <summary>Returns the nonce of a packet, which no other packet with the same key has: its number.</summary>
    static Span<byte> WriteNonce(Span<byte> nonce, ulong number)
    {
        nonce.Clear();
        BinaryPrimitives.WriteUInt64LittleEndian(nonce, number);
        return nonce;
    }

    /// <summary>
    /// Returns whether a packet may have this number. This check is fast, so it comes before decryption.
    /// </summary>
    bool IsExpected(ulong number)
    {
        if (arrivedBits == 0) return true;
        if (number > highestNumber) return number - highestNumber <= MaxLostPackets;
        ulong age = highestNumber - number;
        return age < RememberedNumbers && ((arrivedBits >> (int)age) & 1) == 0;
    }

    void MarkArrived(ulong number)
    {
        if (arrivedBits != 0 && number <= highestNumber)
        {
            arrivedBits |= 1UL << (int)(highestNumber - number);
            return;
        }
        ulong newNumbers = number - highestNumber;
        arrivedBits = newNumbers < RememberedNumbers ? arrivedBits << (int)newNumbers : 0;
        arrivedBits |= 1;
        highestNumber = number;
    }
}
