using System.Buffers.Binary;
using System.Runtime.CompilerServices;
using System.Runtime.Intrinsics;
using System.Runtime.Intrinsics.X86;
using System.Security.Cryptography;
using Aes = System.Runtime.Intrinsics.X86.Aes;

namespace Velmora.Online;

/// <summary>
/// AES-GCM with a key of 128 bits for short packets. Computes the same as <see cref="AesGcm"/> with the processor's
/// instructions for it. That class takes six times as long, because each call prepares the system's library first.
/// Processors without these instructions still use it. Any thread may encrypt, and one may decrypt.
/// </summary>
/// <remarks>
/// NIST SP 800-38D describes the algorithm, and RFC 8452, appendix A, the form in which it is computed here: with the
/// bytes of each block reversed. The time that it takes doesn't depend on the key or the data.
/// </remarks>
sealed class FastAesGcm
{
    public const int KeyBytes = 16, TagBytes = 16;

    const int BlockBytes = 16, Rounds = 10, NonceBytes = 12;

    /// <summary>Blocks whose products are added up before they are reduced together.</summary>
    const int BlocksPerReduction = 8;

    /// <summary>The upper half of x^128 + x^127 + x^126 + x^121 + 1. All products are reduced by it.</summary>
    const ulong Polynomial = 0xC2000000_00000000;

    static readonly Vector128<byte> reversed =
        Vector128.Create((byte)15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0);

    readonly Vector128<byte>[] roundKeys = new Vector128<byte>[Rounds + 1];

    /// <summary>The powers of the key with which the tag is computed, beginning with the first.</summary>
    readonly Vector128<ulong>[] powers = new Vector128<ulong>[BlocksPerReduction];

    /// <summary>Null: the processor has the instructions.</summary>
    readonly AesGcm? library;

    /// <param name="usesLibrary">Uses <see cref="AesGcm"/> even if the processor has the instructions.</param>
    public FastAesGcm(ReadOnlySpan<byte> key, bool usesLibrary = false)
    {
        if (usesLibrary || !Aes.IsSupported || !Pclmulqdq.IsSupported)
        {
            library = new(key, TagBytes);
            return;
        }
        ExpandKey(key);
        var hashKey = Reverse(EncryptBlock(default)).AsUInt64();
        var first = new UInt128(hashKey[1], hashKey[0]);
        first = first << 1 ^ (first >> 127) * new UInt128(Polynomial, 1);
        powers[0] = Vector128.Create((ulong)first, (ulong)(first >> 64));
        for (int i = 1; i < powers.Length; i++)
        {
            Vector128<ulong> low = default, high = default;
            AddProduct(powers[i - 1], powers[0], ref low, ref high);
            powers[i] = Reduce(low, high);
        }
    }

    void ExpandKey(ReadOnlySpan<byte> key)
    {
        var roundKey = Vector128.Create(key);
        roundKeys[0] = roundKey;
        int constant = 1;
        for (int round = 1; round <= Rounds; round++)
        {
            var last = Sse2.Shuffle(Aes.KeygenAssist(roundKey, 0).AsInt32(), 0xFF);
            roundKey ^= Sse2.ShiftLeftLogical128BitLane(roundKey, 4);
            roundKey ^= Sse2.ShiftLeftLogical128BitLane(roundKey, 8);
            roundKey ^= (last ^ Vector128.Create(constant)).AsByte();
            roundKeys[round] = roundKey;
            constant = constant == 0x80 ? 0x1B : constant << 1;
        }
    }

    /// <summary>Encrypts data in place.</summary>
    /// <param name="nonce">The first eight bytes of the nonce; the others are 0. Never use one twice.</param>
    public void Encrypt(ulong nonce, Span<byte> data, Span<byte> tag)
    {
        if (library != null)
        {
            lock (library) library.Encrypt(GetBytes(nonce), data, data, tag);
            return;
        }
        ApplyKeyStream(nonce, data);
        ComputeTag(nonce, data).CopyTo(tag);
    }

    /// <summary>Decrypts data in place.</summary>
    /// <returns>False if the tag is wrong. The data is invalid then.</returns>
    public bool TryDecrypt(ulong nonce, Span<byte> data, ReadOnlySpan<byte> tag)
    {
        if (library != null)
        {
            try { library.Decrypt(GetBytes(nonce), data, tag, data); }
            catch (AuthenticationTagMismatchException) { return false; }
            return true;
        }
        Span<byte> expected = stackalloc byte[TagBytes];
        ComputeTag(nonce, data).CopyTo(expected);
        if (!CryptographicOperations.FixedTimeEquals(expected, tag)) return false;
        ApplyKeyStream(nonce, data);
        return true;
    }

    static byte[] GetBytes(ulong nonce)
    {
        byte[] bytes = new byte[NonceBytes];
        BinaryPrimitives.WriteUInt64LittleEndian(bytes, nonce);
        return bytes;
    }

    /// <summary>Returns a block of the key stream. The first one encrypts the tag, the others the data.</summary>
    [MethodImpl(MethodImplOptions.AggressiveInlining)]
    Vector128<byte> GetKeyStream(ulong nonce, int number)
    {
        ulong counter = (ulong)(uint)BinaryPrimitives.ReverseEndianness(number) << 32;
        return EncryptBlock(Vector128.Create(nonce, counter).AsByte());
    }

    [MethodImpl(MethodImplOptions.AggressiveInlining)]
    Vector128<byte> EncryptBlock(Vector128<byte> block)
    {
        var keys = roundKeys;
        block ^= keys[0];
        for (int round = 1; round < Rounds; round++) block = Aes.Encrypt(block, keys[round]);
        return Aes.EncryptLast(block, keys[Rounds]);
    }

    void ApplyKeyStream(ulong nonce, Span<byte> data)
    {
        int number = 2;
        for (; data.Length >= BlockBytes; data = data[BlockBytes..])
        {
            (Vector128.Create<byte>(data) ^ GetKeyStream(nonce, number)).CopyTo(data);
            number++;
        }
        var last = GetKeyStream(nonce, number);
        for (int i = 0; i < data.Length; i++) data[i] ^= last[i];
    }

    /// <summary>Computes the tag of encrypted data.</summary>
    Vector128<byte> ComputeTag(ulong nonce, ReadOnlySpan<byte> data)
    {
        Span<byte> rest = stackalloc byte[BlockBytes];
        data[^(data.Length % BlockBytes)..].CopyTo(rest);
        var length = Vector128.Create((ulong)data.Length * 8, 0);
        Vector128<ulong> hash = default, low = default, high = default;
        int restBlocks = data.Length % BlockBytes == 0 ? 0 : 1;
        for (int left = data.Length / BlockBytes + restBlocks; left >= 0; left--)
        {
            var block = length;
            if (data.Length >= BlockBytes)
            {
                block = Reverse(Vector128.Create(data)).AsUInt64();
                data = data[BlockBytes..];
            }
            else if (left > 0) block = Reverse(Vector128.Create<byte>(rest)).AsUInt64();
            int power = left % BlocksPerReduction;
            AddProduct(block ^ hash, powers[power], ref low, ref high);
            hash = default;
            if (power > 0) continue;
            hash = Reduce(low, high);
            low = default;
            high = default;
        }
        return Reverse(hash.AsByte()) ^ GetKeyStream(nonce, 1);
    }

    static Vector128<byte> Reverse(Vector128<byte> block) => Vector128.Shuffle(block, reversed);

    /// <summary>Adds a product of 256 bits.</summary>
    [MethodImpl(MethodImplOptions.AggressiveInlining)]
    static void AddProduct(Vector128<ulong> a, Vector128<ulong> b, ref Vector128<ulong> low, ref Vector128<ulong> high)
    {
        var middle = Pclmulqdq.CarrylessMultiply(a, b, 0x01) ^ Pclmulqdq.CarrylessMultiply(a, b, 0x10);
        low ^= Pclmulqdq.CarrylessMultiply(a, b, 0x00) ^ Sse2.ShiftLeftLogical128BitLane(middle, 8);
        high ^= Pclmulqdq.CarrylessMultiply(a, b, 0x11) ^ Sse2.ShiftRightLogical128BitLane(middle, 8);
    }

    static Vector128<ulong> Reduce(Vector128<ulong> low, Vector128<ulong> high) => high ^ Fold(Fold(low));

    static Vector128<ulong> Fold(Vector128<ulong> low)
    {
        var swapped = Vector128.Shuffle(low, Vector128.Create(1UL, 0));
        return swapped ^ Pclmulqdq.CarrylessMultiply(low, Vector128.Create(Polynomial, 0), 0x00);
    }
}
