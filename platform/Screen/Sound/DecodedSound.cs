using System.Buffers.Binary;
using NVorbis;

namespace Velmora.Screen.Sound;

/// <summary>A sound file, decoded to 16 bits.</summary>
public sealed class DecodedSound
{
    /// <summary>Maximum size of a page in an Ogg file, and the size of its header, in bytes.</summary>
    const int MaxPageLength = 65_307, PageHeaderLength = 27;

    public required int Rate { get; init; }
    public required int Channels { get; init; }
    public required byte[] Samples { get; init; }
    public float Seconds => Samples.Length / 2f / Channels / Rate;

    public static DecodedSound Read(string file) => file.EndsWith(".wav") ? ReadWave(file) : ReadOgg(file);

    /// <summary>
    /// Returns the length in seconds without decoding the sound,
    /// which takes long for a song. Silent games need nothing else.
    /// </summary>
    public static float GetSeconds(string file)
    {
        if (file.EndsWith(".wav")) return ReadWave(file).Seconds;
        // The first page contains the sample rate, and each page the number of samples up to its end.
        using var stream = File.OpenRead(file);
        var page = new byte[Math.Min(MaxPageLength, stream.Length)];
        stream.ReadExactly(page);
        int rate = 0;
        if (page.Length >= PageHeaderLength)
        {
            // The header's last byte is the length of the table that follows. Behind it, the content begins.
            int contentStart = PageHeaderLength + page[PageHeaderLength - 1];
            rate = BinaryPrimitives.ReadInt32LittleEndian(page.AsSpan(contentStart + 12));
        }
        stream.Seek(-page.Length, SeekOrigin.End);
        stream.ReadExactly(page);
        int lastPage = page.AsSpan().LastIndexOf("OggS"u8);
        if (lastPage < 0 || rate <= 0) throw new InvalidDataException($"{file} isn't an Ogg file");
        return (float)BinaryPrimitives.ReadInt64LittleEndian(page.AsSpan(lastPage + 6)) / rate;
    }

    static DecodedSound ReadOgg(string file)
    {
        using var reader = new VorbisReader(file);
        // Some files return a few more samples than their header says. The additional samples are noise.
        var samples = new byte[reader.TotalSamples * reader.Channels * 2];
        var buffer = new float[8192 * reader.Channels];
        int position = 0;
        while (position < samples.Length)
        {
            int count = reader.ReadSamples(buffer, 0, buffer.Length);
            if (count <= 0) break;
            for (int i = 0; i < count && position < samples.Length; i++, position += 2)
            {
                short sample = (short)Math.Clamp(buffer[i] * 32767, short.MinValue, short.MaxValue);
                BinaryPrimitives.WriteInt16LittleEndian(samples.AsSpan(position), sample);
            }
        }
        return new() { Rate = reader.SampleRate, Channels = reader.Channels, Samples = samples };
    }

    static DecodedSound ReadWave(string file)
    {
        var bytes = File.ReadAllBytes(file);
        int rate = 0, channels = 0;
        for (int position = 12; position + 8 <= bytes.Length;)
        {
            var kind = bytes.AsSpan(position, 4);
            int size = BinaryPrimitives.ReadInt32LittleEndian(bytes.AsSpan(position + 4));
            position += 8;
            if (size < 0 || size > bytes.Length - position) size = bytes.Length - position;
            if (kind.SequenceEqual("fmt "u8))
            {
                channels = BinaryPrimitives.ReadInt16LittleEndian(bytes.AsSpan(position + 2));
                rate = BinaryPrimitives.ReadInt32LittleEndian(bytes.AsSpan(position + 4));
                if (bytes[position] != 1 || bytes[position + 14] != 16) break;          // not PCM, or not 16 bits
            }
            if (kind.SequenceEqual("data"u8) && rate > 0)
                return new() { Rate = rate, Channels = channels, Samples = bytes[position..(position + size)] };
            position += size + size % 2;
        }
        throw new InvalidDataException($"{file}: only uncompressed 16-bit sounds can be played");
    }
}
