using System.Text.RegularExpressions;

namespace Velmora.Tools.Sound;

/// <summary>Measures the finished sound files as players hear them, after compression.</summary>
static partial class SoundFileCheck
{
    /// <summary>Small speakers can't play frequencies below this, in Hz.</summary>
    const double SmallSpeakerHz = 250;

    /// <summary>The most that a sound may lose on small speakers, in dB.</summary>
    const double MaxLoss = 5;

    /// <summary>
    /// The highest loudness of each kind of sound, as in the table in README.md. Frequent sounds are no louder
    /// than an attack, and only speech and music are louder than a triumph.
    /// </summary>
    const double MaxFrequent = -24.5, MaxRare = -20.5, MaxSpeech = -17.5, MinSpeech = -18.5;

    const string Heavy = "sounds/hits/PhysicalHeavy.ogg", Light = "sounds/hits/PhysicalLight.ogg";

    [GeneratedRegex("/(announcer|signals)/")] private static partial Regex IsSpoken();

    [GeneratedRegex("/(hits|gear)/|/(attack|sparks|TowerShot|MinionDeath|Coins)")]
    private static partial Regex IsFrequent();

    /// <summary>
    /// What was measured in a file. First and last are samples. The seam is the jump of the wave when a loop restarts.
    /// </summary>
    sealed record FileMeasurement(string Name, int Channels, double Seconds, double Loud, double Peak, double Dc,
        double First, double Last, double Centre, double Seam, double Lost, long Bytes);

    public static bool CheckFiles(string root, string word)
    {
        string[] files = Directory.GetFiles(root, "*.ogg", SearchOption.AllDirectories)
            .Select(f => Path.GetRelativePath(root, f)).Where(f => f.Contains(word))
            .Order().ToArray();
        if (files.Length == 0) throw new FormatException($"there is no sound with \"{word}\" in its path");
        var rows = files.AsParallel().AsOrdered().Select(f => Measure(root, f)).ToArray();
        Console.WriteLine($"{"file",-46} s      LUFS   peak   centre  small  ends");
        foreach (var r in rows)
        {
            string seam = r.Channels > 1 ? $"  seam {r.Seam:0.0}" : "";
            string errors = string.Concat(FindErrors(r).Select(f => "  " + f));
            Console.WriteLine($"{r.Name,-46} {r.Seconds,5:0.00} {r.Loud,7:0.0} {r.Peak,6:0.0} {r.Centre,7:0} "
                + $"{r.Lost,6:0.0}  {Math.Max(r.First, r.Last):0.0000}{seam}{errors}");
        }
        foreach (var g in rows.GroupBy(r => Path.GetDirectoryName(r.Name)))
            Console.WriteLine($"{g.Key}: {g.Count()} files, {g.Min(r => r.Loud):0.0} to {g.Max(r => r.Loud):0.0} LUFS, "
                + $"peak {g.Max(r => r.Peak):0.0} dB, {g.Sum(r => r.Bytes) / 1024} KB");
        Console.WriteLine($"all: {rows.Length} files, {rows.Sum(r => r.Bytes) / 1e6:0.00} MB, "
            + $"highest peak {rows.Max(r => r.Peak):0.0} dB");
        bool isHeavyWeak = rows.FirstOrDefault(static r => r.Name == Heavy) is { } heavy
            && rows.FirstOrDefault(static r => r.Name == Light) is { } light
            && heavy.Loud - heavy.Lost <= light.Loud - light.Lost;
        if (isHeavyWeak) Console.WriteLine("HEAVY: on small speakers, a heavy hit isn't louder than a light one");
        return !isHeavyWeak && !rows.SelectMany(FindErrors).Any();
    }

    static IEnumerable<string> FindErrors(FileMeasurement r)
    {
        if (r.Peak > -1) yield return "PEAK";
        if (Math.Abs(r.Dc) > .002) yield return "DC";
        if (r.Channels > 1 && r.Seam > 4) yield return "SEAM";
        if (r.Channels == 1 && r.Lost > MaxLoss) yield return "DEEP";
        bool isSpoken = IsSpoken().IsMatch(r.Name);
        double max = IsFrequent().IsMatch(r.Name) ? MaxFrequent : MaxRare;
        if (isSpoken || r.Channels > 1) max = MaxSpeech;
        if (r.Loud > max) yield return "LOUD";
        if (isSpoken && r.Loud < MinSpeech) yield return "SOFT";
        if (r.Channels == 1 && Math.Max(r.First, r.Last) > .01) yield return "CLICK";
    }

    static FileMeasurement Measure(string root, string file)
    {
        string path = Path.Combine(root, file);
        var audio = Audio.Load(path, out _);
        double[] x = audio.Channels[0];
        double loud = audio.Channels.Length > 1 ? Loudness.Integrated(audio) : Loudness.Momentary(audio);
        return new(file, audio.Channels.Length, audio.Length / (double)Audio.Rate, loud, Loudness.TruePeak(audio),
            x.Average(), Math.Abs(x[0]), Math.Abs(x[^1]),
            GetCentreFrequency(x), GetSeam(x), GetLossOnSmallSpeakers(audio), new FileInfo(path).Length);
    }

    static double GetLossOnSmallSpeakers(Audio audio)
    {
        if (audio.Channels.Length > 1) return 0;
        double fullLoudness = Loudness.Momentary(audio);
        Biquad.HighPass(SmallSpeakerHz).Run(audio.Channels[0]);
        return fullLoudness - Loudness.Momentary(audio);
    }

    /// <summary>
    /// Returns how far the wave jumps from the last to the first sample, compared with its usual steps near both ends.
    /// </summary>
    static double GetSeam(double[] x)
    {
        const int SampleCount = 2000;
        double squaredSteps = 1e-6;
        for (int i = 1; i < SampleCount; i++)
            squaredSteps += Math.Pow(x[i] - x[i - 1], 2) + Math.Pow(x[^i] - x[^(i + 1)], 2);
        return Math.Abs(x[0] - x[^1]) / Math.Sqrt(squaredSteps / (2 * SampleCount));
    }

    /// <summary>Returns the average frequency, estimated from the steepness of the wave.</summary>
    static double GetCentreFrequency(double[] x)
    {
        double steepness = 0, power = 1e-12;
        for (int i = 1; i < x.Length; i++)
        {
            double d = x[i] - x[i - 1];
            steepness += d * d;
            power += x[i] * x[i];
        }
        return Audio.Rate / Math.PI * Math.Asin(Math.Min(1, Math.Sqrt(steepness / power) / 2));
    }
}
