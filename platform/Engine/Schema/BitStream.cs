/*
 * Turns a message into a compact run of bits and back. Write and Read each create a stream for a
 * single pass and hand it to the message's Serialize, which calls an overload here for each value.
 * The overloads all end in SerializeBits, which moves the shared position forward and never back.
 * No names or types are stored, so reader and writer must make the same calls in the same order. A
 * call added, removed or moved on one side shifts every later value.
 */
using System.Runtime.CompilerServices;
using System.Text;

namespace Velmora.Engine;

/// <summary>
/// Writes and reads the bits that are sent over the network. <see cref="INetworkMessage.Serialize"/> uses the same
/// calls for both directions. If data don't fit or are incomplete, an exception is thrown.
/// </summary>
public sealed class BitStream
{
    public const int Capacity = 8192;

    readonly byte[] buffer;
    /// <summary>
    /// Counted in bits like the position, not in bytes.
    /// </summary>
    readonly int end;
    int position;

    BitStream(byte[] buffer, int bytes, bool writing)
    {
        this.buffer = buffer;
        end = bytes * 8;
        IsWriting = writing;
    }

    public bool IsWriting { get; }
    public bool IsReading => !IsWriting;

    public static byte[] Write(INetworkMessage message)
    {
        var stream = new BitStream(new byte[Capacity], Capacity, writing: true);
        message.Serialize(stream);
        // Rounds up to whole bytes, so 9 bits take 2 bytes. The unused high bits of the last byte
        // stay 0.
        return stream.buffer[..((stream.position + 7) / 8)];
    }

    /// <summary>
    /// Use the returned message: if T is a struct, the argument itself stays unchanged.
    /// </summary>
    public static T Read<T>(T message, ReadOnlySpan<byte> bytes) where T : INetworkMessage
    {
        message.Serialize(new(bytes.ToArray(), bytes.Length, writing: false));
        return message;
    }

    int BitsLeft => end - position;

    /// <summary>
    /// Handles the lowest bits first, in parts that end at byte borders. With 8 bits at position 5,
    /// the first part puts 3 bits into the top of the current byte, and the second puts 5 into the
    /// bottom of the next. Writing only sets bits, which relies on a buffer that starts as zeros.
    /// It returns the value unchanged when writing, so callers can assign the result in both
    /// directions.
    /// </summary>
    ulong SerializeBits(ulong value, int count)
    {
        if (count > BitsLeft)
            throw new InvalidDataException(IsWriting ? $"the data exceed {Capacity} bytes" : "the data end too early");
        ulong result = 0;
        for (int doneBits = 0; doneBits < count;)
        {
            int shift = position & 7, part = Math.Min(8 - shift, count - doneBits);
            uint mask = (1u << part) - 1;
            if (IsWriting) buffer[position >> 3] |= (byte)(((uint)(value >> doneBits) & mask) << shift);
            else result |= (ulong)((buffer[position >> 3] >> shift) & mask) << doneBits;
            position += part;
            doneBits += part;
        }
        return IsWriting ? value : result;
    }

    public void Serialize(ref bool value) => value = SerializeBits(value ? 1UL : 0, 1) != 0;
    public void Serialize(ref byte value) => value = (byte)SerializeBits(value, 8);
    public void Serialize(ref int value) => value = (int)SerializeBits((uint)value, 32);

    /// <summary>Writes or reads an enum as 32 bits.</summary>
    public void SerializeEnum<T>(ref T value) where T : unmanaged, Enum
    {
        // BitCast needs types of equal size, so the enum must be based on a 4-byte type.
        int number = Unsafe.BitCast<T, int>(value);
        Serialize(ref number);
        value = Unsafe.BitCast<int, T>(number);
    }

    /// <summary>Writes or reads an enum as 8 bits.</summary>
    public void SerializeByte<T>(ref T value) where T : unmanaged, Enum
    {
        // Keeps only the low 8 bits, so values must lie between 0 and 255: 256 would arrive as 0.
        byte number = (byte)Unsafe.BitCast<T, int>(value);
        Serialize(ref number);
        value = Unsafe.BitCast<int, T>(number);
    }

    public void Serialize(ref long value)
    {
        uint low = (uint)SerializeBits((uint)value, 32);
        uint high = (uint)SerializeBits((uint)(value >> 32), 32);
        // Both halves are unsigned, so a low half with its top bit set can't spill ones into the
        // high half.
        value = (long)high << 32 | low;
    }

    public void Serialize(ref Fp value)
    {
        long raw = value.Raw;
        Serialize(ref raw);
        value = Fp.FromRaw(raw);
    }

    public void Serialize(ref FpVec2 value)
    {
        Serialize(ref value.X);
        Serialize(ref value.Y);
    }

    public void Serialize<T>(ref AssetRef<T> value)
    {
        long id = value.Id;
        Serialize(ref id);
        value = new(id);
    }

    /// <summary>Writes or reads a text: one bit that is 1 for null, then the length and the UTF-8 bytes.</summary>
    public void Serialize(ref string? value)
    {
        bool absent = value == null;
        Serialize(ref absent);
        if (absent)
        {
            value = null;
            return;
        }
        byte[] bytes = IsWriting ? Encoding.UTF8.GetBytes(value!) : [];
        // The length field has 16 bits. Capacity is the tighter limit: after the 17 bits for null
        // and length, even an otherwise empty message has room for only 8189 bytes.
        if (bytes.Length > ushort.MaxValue)
            throw new InvalidDataException($"a text of {bytes.Length} bytes is too long");
        int count = (int)SerializeBits((uint)bytes.Length, 16);
        if (IsReading) bytes = new byte[CheckCount(count, 8)];
        for (int i = 0; i < count; i++) Serialize(ref bytes[i]);
        if (IsReading) value = Encoding.UTF8.GetString(bytes);
    }

    /// <summary>Writes or reads numbers: one bit that is 0 for null, then the count and each number.</summary>
    public void Serialize(ref int[]? value)
    {
        bool present = value != null;
        Serialize(ref present);
        if (!present)
        {
            value = null;
            return;
        }
        if (IsWriting && value!.Length > ushort.MaxValue)
            throw new InvalidDataException($"a list of {value.Length} numbers is too long");
        // When reading, the old list may be null and its length is ignored.
        int count = (int)SerializeBits((uint)(value?.Length ?? 0), 16);
        if (IsReading) value = new int[CheckCount(count, 32)];
        for (int i = 0; i < count; i++) Serialize(ref value![i]);
    }

    /// <summary>
    /// Null is written as count 0, so it arrives as an empty array. Each reference takes 64 bits,
    /// the size of its id.
    /// </summary>
    public void Serialize<T>(ref AssetRef<T>[] value)
    {
        int count = SerializeCount(value, 64);
        if (IsReading) value = new AssetRef<T>[count];
        for (int i = 0; i < count; i++) Serialize(ref value[i]);
    }

    public void Serialize(ref string?[] value)
    {
        // A null text takes just 1 bit, so that is the least that each entry needs.
        int count = SerializeCount(value, 1);
        if (IsReading) value = new string?[count];
        for (int i = 0; i < count; i++) Serialize(ref value[i]);
    }

    int SerializeCount(Array value, int bitsEach)
    {
        int count = IsWriting ? value?.Length ?? 0 : 0;
        Serialize(ref count);
        // The check multiplies as long, because 67108864 entries of 64 bits would wrap to 0 in an
        // int and pass.
        return CheckCount(count, bitsEach);
    }

    // Without this check, a damaged length could make the program reserve gigabytes.
    int CheckCount(int count, int bitsEach) => count >= 0 && (IsWriting || (long)count * bitsEach <= BitsLeft)
        ? count
        : throw new InvalidDataException($"the data can't hold {count} entries");
}
