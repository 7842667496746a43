/*
 * Keeps a text inside the struct, as a byte count and a fixed buffer, so it is copied along with
 * the record's bytes and needs no heap. Comparing, hashing, converting and saving go through
 * Units, which ends at the byte count. Save writes the count and then only the used units, and
 * Load reads them in that order.
 */
using System.Runtime.InteropServices;

namespace Velmora.Engine;

/// <summary>A short text that is stored in the frame itself: at most 31 UTF-16 units.</summary>
public unsafe struct QString64 : IEquatable<QString64>
{
    public const int MaxUnits = 31;

    public ushort ByteCount;
    fixed char units[MaxUnits];

    public QString64(string str)
    {
        if (str.Length > MaxUnits) throw new ArgumentException("String is too long", nameof(str));
        ByteCount = (ushort)(str.Length * 2);
        fixed (char* target = units) str.CopyTo(new Span<char>(target, MaxUnits));
    }

    /// <summary>
    /// Converts a text of any length. A text that is too long is truncated between two characters, and null becomes an
    /// empty text.
    /// </summary>
    public static QString64 Truncate(string? text)
    {
        text ??= "";
        if (text.Length <= MaxUnits) return new(text);
        // A pair of surrogates must not be split. With 30 letters and then an emoji of two units,
        // the cut falls at 30 instead of 31.
        int end = char.IsHighSurrogate(text[MaxUnits - 1]) ? MaxUnits - 1 : MaxUnits;
        return new(text[..end]);
    }

    public static implicit operator QString64(string str) => new(str);
    public static implicit operator string(QString64 text) => text.ToString();

    public readonly ReadOnlySpan<char> Units =>
        MemoryMarshal.CreateReadOnlySpan(ref System.Runtime.CompilerServices.Unsafe.AsRef(in units[0]), ByteCount / 2);

    public readonly bool Equals(QString64 other) => Units.SequenceEqual(other.Units);
    public override readonly bool Equals(object? other) => other is QString64 text && Equals(text);

    public override readonly int GetHashCode()
    {
        // Depends only on the text, unlike string.GetHashCode, which varies between processes.
        int hash = ByteCount;
        foreach (char unit in Units) hash = hash * 31 + unit;
        return hash;
    }

    public override readonly string ToString() => new(Units);

    internal void Save(FrameWriter writer)
    {
        ushort count = ByteCount;
        writer.WriteBytes((byte*)&count, 2);
        writer.WriteBytes(MemoryMarshal.AsBytes(Units));
    }

    internal void Load(FrameReader reader)
    {
        ushort bytes;
        reader.ReadInto((byte*)&bytes, 2);
        // At most 62 bytes fit; more would make the loop below write past the buffer.
        if (bytes > MaxUnits * 2) throw new InvalidDataException($"a short text can't have {bytes} bytes");
        // Clears the units behind the new text, because Shape's checksum and Difference cover all
        // bytes of the struct, not only the used ones.
        this = default;
        var characters = MemoryMarshal.Cast<byte, char>(reader.ReadBytes(bytes));
        ByteCount = bytes;
        for (int i = 0; i < characters.Length; i++) units[i] = characters[i];
    }
}
