namespace Velmora.Tools.Sound;

/// <summary>Measures loudness according to EBU R128 (ITU-R BS.1770). All values are in dB.</summary>
static class Loudness
{
    /// <summary>The two weighting filters of the standard, calculated for 44.1 kHz.</summary>
    public static (Biquad Shelf, Biquad Low) WeightingFilters => (
        Biquad.Raw(1.5308412300498355, -2.6509799951536985, 1.1690790799210682, -1.6636551132560204, .7125954280732254),
        Biquad.Raw(1, -2, 1, -1.9891696236297957, .9891990357870394));

    /// <summary>Returns the loudness of the loudest 400 ms. Shorter sounds are extended with silence.</summary>
    public static double Momentary(Audio audio) => Db(GetBlockPowers(audio, .025).Max());

    /// <summary>Returns the loudness of the whole piece, without its quiet parts.</summary>
    public static double Integrated(Audio audio)
    {
        double[] blocks = GetBlockPowers(audio, .1).Where(p => Db(p) > -70).ToArray();
        if (blocks.Length == 0) return -99;
        double gate = Db(blocks.Average()) - 10;
        return Db(blocks.Where(p => Db(p) > gate).Average());
    }

    static double Db(double power) => 10 * Math.Log10(power + 1e-12) - .691;

    static List<double> GetBlockPowers(Audio audio, double hop)
    {
        int size = (int)(.4 * Audio.Rate);
        int step = (int)(hop * Audio.Rate);
        int length = Math.Max(size, audio.Length);
        double[] sums = new double[length + 1];
        foreach (double[] channel in audio.Channels)
        {
            var (shelf, low) = WeightingFilters;
            double sum = 0;
            for (int i = 0; i < length; i++)
            {
                double y = low.Next(shelf.Next(i < channel.Length ? channel[i] : 0));
                sum += y * y;
                sums[i + 1] += sum;
            }
        }
        var blocks = new List<double>();
        for (int i = 0; i + size <= length; i += step) blocks.Add((sums[i + size] - sums[i]) / size);
        return blocks;
    }

    /// <summary>Returns the highest peak of the wave, including three interpolated points between samples.</summary>
    public static double TruePeak(Audio audio)
    {
        const int half = 12;
        double peak = 0;
        foreach (double[] x in audio.Channels)
            for (int i = 0; i < x.Length; i++)
            {
                peak = Math.Max(peak, Math.Abs(x[i]));
                if (Math.Abs(x[i]) < peak * .5) continue;
                for (int part = 1; part < 4; part++)
                {
                    double sum = 0;
                    for (int k = -half + 1; k <= half; k++)
                    {
                        if (i + k < 0 || i + k >= x.Length) continue;
                        double t = k - part / 4.0, w = .5 + .5 * Math.Cos(Math.PI * t / half);
                        sum += x[i + k] * Math.Sin(Math.PI * t) / (Math.PI * t) * w;
                    }
                    peak = Math.Max(peak, Math.Abs(sum));
                }
            }
        return 20 * Math.Log10(peak + 1e-9);
    }
}
