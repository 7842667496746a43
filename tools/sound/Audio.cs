using System.Diagnostics;

namespace Velmora.Tools.Sound;

/// <summary>Channels of samples, and their way into and out of files.</summary>
sealed class Audio(params double[][] channels)
{
    public const int Rate = 44100;

    public double[][] Channels { get; } = channels;
    public int Length => Channels[0].Length;

    public void Scale(double by)
    {
        foreach (var channel in Channels)
            for (var i = 0; i < channel.Length; i++) channel[i] *= by;
    }

    public void SaveWav(string path)
    {
        using var w = new BinaryWriter(File.Create(path));
        int n = Channels.Length, bytes = Length * n * 2;
        w.Write("RIFF"u8); w.Write(36 + bytes); w.Write("WAVEfmt "u8); w.Write(16);
        w.Write((short)1); w.Write((short)n); w.Write(Rate); w.Write(Rate * n * 2); w.Write((short)(n * 2)); w.Write((short)16);
        w.Write("data"u8); w.Write(bytes);
        var dither = new Random(1);
        for (var i = 0; i < Length; i++)
            foreach (var channel in Channels)
                w.Write((short)Math.Clamp(Math.Round(channel[i] * 32767 + (channel[i] == 0 ? 0 : dither.NextDouble() - dither.NextDouble())), -32768, 32767));
    }

    public static Audio LoadWav(string path, out int rate)
    {
        using var r = new BinaryReader(File.OpenRead(path));
        r.ReadBytes(12);
        int n = 1; rate = Rate;
        while (true)
        {
            var id = new string(r.ReadChars(4));
            var size = r.ReadInt32();
            if (id == "fmt ")
            {
                r.ReadInt16(); n = r.ReadInt16(); rate = r.ReadInt32(); r.ReadBytes(size - 8);
            }
            else if (id == "data")
            {
                // a speaking program that writes to a pipe leaves the size open
                var frames = (int)Math.Min((uint)size, r.BaseStream.Length - r.BaseStream.Position) / 2 / n;
                var all = Enumerable.Range(0, n).Select(_ => new double[frames]).ToArray();
                for (var i = 0; i < frames; i++)
                    for (var c = 0; c < n; c++) all[c][i] = r.ReadInt16() / 32768.0;
                return new Audio(all);
            }
            else r.ReadBytes(size);
        }
    }

    /// <summary>Writes Ogg Vorbis. The fixed serial keeps unchanged sounds unchanged to the byte.</summary>
    public void SaveOgg(string path, double quality)
    {
        Directory.CreateDirectory(Path.GetDirectoryName(path)!);
        var wav = Path.GetTempFileName();
        SaveWav(wav);
        Run("oggenc", "-Q", "--serial", "1", "-q", quality.ToString("0.0"), "-o", path, wav);
        File.Delete(wav);
    }

    public static Audio LoadOgg(string path)
    {
        var wav = Path.GetTempFileName();
        Run("oggdec", "-Q", "-o", wav, path);
        var audio = LoadWav(wav, out _);
        File.Delete(wav);
        return audio;
    }

    public static void Run(string program, params string[] arguments)
    {
        using var process = new Process { StartInfo = new(program, arguments) { RedirectStandardError = true } };
        try { process.Start(); }
        catch (System.ComponentModel.Win32Exception) { throw new InvalidOperationException($"{program} is missing: install vorbis-tools and espeak-ng"); }
        var error = process.StandardError.ReadToEnd();
        process.WaitForExit();
        if (process.ExitCode != 0) throw new InvalidOperationException($"{program}: {error}");
    }
}
