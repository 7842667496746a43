namespace Velmora.Tools.Sound;

/// <summary>
/// The last steps for every sound: removes rumble, fades both ends, and sets the loudness with some headroom for peaks.
/// </summary>
static class Mastering
{
    const double Ceiling = -3;

    public static Audio Finish(double[] data, double level)
    {
        Biquad.HighPass(45).Run(data);
        double peak = data.Max(Math.Abs);
        if (peak == 0) throw new FormatException("silence");
        int last = Array.FindLastIndex(data, x => Math.Abs(x) > peak * .0025);
        // The sound begins with a few milliseconds of silence, because file compression adds noise just before a hit.
        var audio = new Audio([.. new double[Audio.Rate / 250],
            .. data[..Math.Min(data.Length, last + Audio.Rate / 50)], .. new double[Audio.Rate / 500]]);
        FadeEnds(audio, .0015, Math.Min(.05, audio.Length * .3 / Audio.Rate));
        SetLoudness(audio, level, Loudness.Momentary);
        return audio;
    }

    public static void FadeEnds(Audio audio, double rise, double fall)
    {
        int a = (int)(rise * Audio.Rate), b = (int)(fall * Audio.Rate);
        foreach (double[] x in audio.Channels)
        {
            for (int i = 0; i < a; i++) x[i] *= .5 - .5 * Math.Cos(Math.PI * i / a);
            for (int i = 0; i < b; i++) x[^(i + 1)] *= .5 - .5 * Math.Cos(Math.PI * i / b);
        }
    }

    /// <summary>
    /// Brings a sound to its loudness. Peaks that would be too high are turned down smoothly instead of being cut off.
    /// </summary>
    public static void SetLoudness(Audio audio, double level, Func<Audio, double> measure)
    {
        for (int round = 0; round < 12; round++)
        {
            double error = level - measure(audio);
            audio.Scale(Math.Pow(10, error / 20));
            double excess = Loudness.TruePeak(audio) - Ceiling;
            if (Math.Abs(error) < .05 && excess <= 0) return;
            if (excess > 0) LowerPeaks(audio, Math.Pow(10, (Ceiling - .1) / 20));
        }
    }

    /// <summary>Lowers the gain around each peak, with a soft fade before and after it.</summary>
    static void LowerPeaks(Audio audio, double ceiling)
    {
        int reach = Audio.Rate / 200;
        // The gain that each sample needs.
        double[] gain = new double[audio.Length];
        for (int i = 0; i < gain.Length; i++)
            gain[i] = Math.Min(1, ceiling / Math.Max(1e-9, audio.Channels.Max(c => Math.Abs(c[i])) * 1.02));
        // The lowest gain near each sample, so that it is reached before the peak.
        double[] low = new double[gain.Length];
        for (int i = 0; i < low.Length; i++)
        {
            low[i] = 1;
            for (int k = Math.Max(0, i - reach), end = Math.Min(low.Length - 1, i + reach); k <= end; k++)
                low[i] = Math.Min(low[i], gain[k]);
        }
        // The average of these, which fades from one to the next. Beyond both ends, the gain is 1.
        double sum = 0;
        for (int i = -reach; i < low.Length; i++)
        {
            sum += At(i + reach) - At(i - reach - 1);
            if (i >= 0)
                foreach (double[] c in audio.Channels) c[i] *= (sum + 2 * reach + 1 - Width(i)) / (2 * reach + 1);
        }
        double At(int i) => i < 0 || i >= low.Length ? 0 : low[i];
        int Width(int i) => Math.Min(low.Length - 1, i + reach) - Math.Max(0, i - reach) + 1;
    }
}
