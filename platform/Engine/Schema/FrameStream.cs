/*
 * Collects a frame in a growing byte array and reads one back from a position that only moves
 * forward; the bytes carry no types or names, so reads must repeat the order and sizes of the
 * writes.
 */
using System.Buffers.Binary;

namespace Velmora.Engine;

/// <summary>Writes a saved frame as little-endian values, one after the other.</summary>
public sealed unsafe class FrameWriter
{
    byte[] buffer = new byte[1 << 16];
    int usedBytes;

    public byte[] ToArray() => buffer[..usedBytes];

    public void WriteInt(int value) => BinaryPrimitives.WriteInt32LittleEndian(Reserve(4), value);

    public void WriteBytes(byte* data, int count) => new ReadOnlySpan<byte>(data, count).CopyTo(Reserve(count));

    public void WriteBytes(ReadOnlySpan<byte> data) => data.CopyTo(Reserve(data.Length));

    /// <summary>
    /// Doubles the array until count more bytes fit: 65,000 used and 1,000 wanted grows 65,536 to
    /// 131,072. Fill the span before reserving again, since growing replaces the array.
    /// </summary>
    Span<byte> Reserve(int count)
    {
        while (usedBytes + count > buffer.Length) Array.Resize(ref buffer, buffer.Length * 2);
        usedBytes += count;
        return buffer.AsSpan(usedBytes - count, count);
    }
}

public sealed unsafe class FrameReader(byte[] buffer)
{
    int position;

    public int BytesLeft => buffer.Length - position;

    public int ReadInt() => BinaryPrimitives.ReadInt32LittleEndian(ReadBytes(4));

    public void ReadInto(byte* data, int count) => ReadBytes(count).CopyTo(new Span<byte>(data, count));

    public ReadOnlySpan<byte> ReadBytes(int count)
    {
        // Checked before position moves, so a failed read consumes nothing.
        if (count < 0 || count > BytesLeft) throw new InvalidDataException("the saved frame ends too early");
        position += count;
        return buffer.AsSpan(position - count, count);
    }
}
