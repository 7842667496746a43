using System.Buffers.Binary;

namespace Velmora.Engine;

/// <summary>Writes a saved frame as little-endian values, one after the other.</summary>
public sealed unsafe class FrameWriter
{
    byte[] buffer = new byte[1 << 16];
    int used;

    public byte[] ToArray() => buffer[..used];

    public void WriteInt(int value) => BinaryPrimitives.WriteInt32LittleEndian(Reserve(4), value);

    public void Bytes(byte* data, int count) => new ReadOnlySpan<byte>(data, count).CopyTo(Reserve(count));

    public void Bytes(ReadOnlySpan<byte> data) => data.CopyTo(Reserve(data.Length));

    Span<byte> Reserve(int count)
    {
        while (used + count > buffer.Length) Array.Resize(ref buffer, buffer.Length * 2);
        used += count;
        return buffer.AsSpan(used - count, count);
    }
}

public sealed unsafe class FrameReader(byte[] buffer)
{
    int position;

    public int BytesLeft => buffer.Length - position;

    public int ReadInt() => BinaryPrimitives.ReadInt32LittleEndian(ReadBytes(4));

    public void Bytes(byte* data, int count) => ReadBytes(count).CopyTo(new Span<byte>(data, count));

    public ReadOnlySpan<byte> ReadBytes(int count)
    {
        if (count < 0 || count > BytesLeft) throw new InvalidDataException("the saved frame ends too early");
        position += count;
        return buffer.AsSpan(position - count, count);
    }
}
