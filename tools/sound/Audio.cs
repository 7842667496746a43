/*
 * Keeps sound as one array of doubles per channel, with full scale at 1, and converts it from and
 * to 16-bit files. Loading reports the file's own sample rate, but both writers assume the fixed
 * one, so other rates must be resampled first. Ogg output passes through a temporary WAV file to
 * an external encoder.
 */
using System.Diagnostics;
using System.Runtime.InteropServices;
using Velmora.Screen.Sound;

namespace Velmora.Tools.Sound;

/// <summary>Audio samples by channel. They can be read from files and written to files.</summary>
sealed class Audio(params double[][] channels)
{
    public const int Rate = 44100;

    public double[][] Channels { get; } = channels;
    public int Length => Channels[0].Length;

    /// <summary>
    /// Changes the arrays in place. AnnouncerLine.Speak relies on this: it scales a wrapper and
    /// then returns the array it wrapped.
    /// </summary>
    public void Scale(double factor)
    {
        foreach (double[] channel in Channels)
            for (int i = 0; i < channel.Length; i++) channel[i] *= factor;
    }

    public void SaveWav(string path)
    {
        using var w = new BinaryWriter(File.Create(path));
        int n = Channels.Length;
        int bytes = Length * n * 2;
        w.Write("RIFF"u8);
        // The size leaves out the first 8 of the 44 header bytes.
        w.Write(36 + bytes);
        w.Write("WAVEfmt "u8);
        w.Write(16);
        w.Write((short)1);
        w.Write((short)n);
        w.Write(Rate);
        w.Write(Rate * n * 2);
        w.Write((short)(n * 2));
        w.Write((short)16);
        w.Write("data"u8);
        w.Write(bytes);
        var dither = new Random(1);
        for (int i = 0; i < Length; i++)
            foreach (double[] channel in Channels)
            {
                // The noise stays within one 16-bit step either way and hides rounding distortion.
                // Exact zeros get none, so silence stays silent.
                double noise = channel[i] == 0 ? 0 : dither.NextDouble() - dither.NextDouble();
                // Without the clamp, a sample above 1 could wrap round to a negative value.
                w.Write((short)Math.Clamp(Math.Round(channel[i] * 32767 + noise), -32768, 32767));
            }
    }

    /// <summary>Reads a file with the client's own decoder.</summary>
    public static Audio Load(string path, out int rate)
    {
        var recording = DecodedSound.Read(path);
        rate = recording.Rate;
        var samples = MemoryMarshal.Cast<byte, short>(recording.Samples);
        double[][] channels = new double[recording.Channels][];
        for (int c = 0; c < channels.Length; c++)
        {
            channels[c] = new double[samples.Length / channels.Length];
            // Samples are interleaved: in stereo, index 3 of the second channel is read from 3 * 2
            // + 1 = 7.
            for (int i = 0; i < channels[c].Length; i++) channels[c][i] = samples[i * channels.Length + c] / 32768.0;
        }
        return new Audio(channels);
    }

    /// <summary>
    /// Writes an Ogg Vorbis file. The serial number is fixed, so that unchanged sounds give identical files.
    /// </summary>
    public void SaveOgg(string path, double quality)
    {
        Directory.CreateDirectory(Path.GetDirectoryName(path)!);
        string wav = Path.GetTempFileName();
        SaveWav(wav);
        Run("oggenc", "-Q", "--serial", "1", "-q", quality.ToString("0.0"), "-o", path, wav);
        File.Delete(wav);
    }

    public static void Run(string program, params string[] arguments)
    {
        using var process = new Process { StartInfo = new(program, arguments) { RedirectStandardError = true } };
        try { process.Start(); }
        catch (System.ComponentModel.Win32Exception)
        {
            throw new InvalidOperationException($"{program} is missing: install vorbis-tools and espeak-ng");
        }
        // Reading comes before waiting, because a program that fills the error pipe would block
        // and never exit.
        string error = process.StandardError.ReadToEnd();
        process.WaitForExit();
        if (process.ExitCode != 0) throw new InvalidOperationException($"{program}: {error}");
    }
}
