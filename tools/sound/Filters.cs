namespace Velmora.Tools.Sound;

enum FilterKind { LowPass, HighPass, BandPass }

/// <summary>A second-order filter, with the usual cookbook formulas.</summary>
struct Biquad
{
    double b0, b1, b2, a1, a2, x1, x2, y1, y2;

    public static Biquad LowPass(double hz, double q = .707) => default(Biquad).Set(hz, q, FilterKind.LowPass);
    public static Biquad HighPass(double hz, double q = .707) => default(Biquad).Set(hz, q, FilterKind.HighPass);
    public static Biquad BandPass(double hz, double q) => default(Biquad).Set(hz, q, FilterKind.BandPass);

    public static Biquad Peak(double hz, double q, double db)
    {
        double a = Math.Pow(10, db / 40);
        double w = 2 * Math.PI * hz / Audio.Rate;
        double s = Math.Sin(w) / (2 * q), c = Math.Cos(w);
        return new Biquad().Normalize(1 + s * a, -2 * c, 1 - s * a, 1 + s / a, -2 * c, 1 - s / a);
    }

    /// <summary>Creates a filter from coefficients with a0 = 1, as standards print them.</summary>
    public static Biquad Raw(double b0, double b1, double b2, double a1, double a2) =>
        new Biquad().Normalize(b0, b1, b2, 1, a1, a2);

    /// <summary>Changes the filter while it is running, without resetting its memory.</summary>
    public Biquad Set(double hz, double q, FilterKind kind)
    {
        double w = 2 * Math.PI * Math.Clamp(hz, 10, Audio.Rate * .45) / Audio.Rate;
        double s = Math.Sin(w) / (2 * q), c = Math.Cos(w);
        return kind switch
        {
            FilterKind.LowPass => Normalize((1 - c) / 2, 1 - c, (1 - c) / 2, 1 + s, -2 * c, 1 - s),
            FilterKind.HighPass => Normalize((1 + c) / 2, -1 - c, (1 + c) / 2, 1 + s, -2 * c, 1 - s),
            _ => Normalize(s, 0, -s, 1 + s, -2 * c, 1 - s),
        };
    }

    Biquad Normalize(double c0, double c1, double c2, double d0, double d1, double d2)
    {
        b0 = c0 / d0;
        b1 = c1 / d0;
        b2 = c2 / d0;
        a1 = d1 / d0;
        a2 = d2 / d0;
        return this;
    }

    /// <summary>Filters the next sample.</summary>
    public double Next(double x)
    {
        double y = b0 * x + b1 * x1 + b2 * x2 - a1 * y1 - a2 * y2;
        x2 = x1;
        x1 = x;
        y2 = y1;
        y1 = y;
        return y;
    }

    public void Run(double[] data)
    {
        for (int i = 0; i < data.Length; i++) data[i] = Next(data[i]);
    }
}

/// <summary>The echo of a small wooden room: eight echoes that get darker, and two filters that blur them.</summary>
static class Echo
{
    static readonly int[] CombDelays = [1116, 1188, 1277, 1356, 1422, 1491, 1557, 1617], AllPassDelays = [556, 225];

    /// <summary>Returns the echo of a sound, without the sound itself.</summary>
    /// <param name="tail">seconds until the echo is 60 dB quieter</param>
    /// <param name="shift">moves the echoes, so that the left and right channels differ</param>
    public static double[] Of(double[] dry, double tail, int shift = 0)
    {
        double[] wet = new double[dry.Length];
        foreach (int combDelay in CombDelays)
        {
            int length = combDelay + shift;
            double[] line = new double[length];
            double feedback = Math.Pow(10, -3.0 * length / (tail * Audio.Rate)), damped = 0;
            for (int i = 0, p = 0; i < dry.Length; i++, p = p + 1 == length ? 0 : p + 1)
            {
                double delayed = line[p];
                wet[i] += delayed;
                damped = delayed * .7 + damped * .3;
                line[p] = dry[i] * .12 + damped * feedback;
            }
        }
        foreach (int allPassDelay in AllPassDelays)
        {
            int length = allPassDelay + shift;
            double[] line = new double[length];
            for (int i = 0, p = 0; i < wet.Length; i++, p = p + 1 == length ? 0 : p + 1)
            {
                double delayedSample = line[p];
                double x = wet[i];
                wet[i] = delayedSample - .5 * x;
                line[p] = x + .5 * wet[i];
            }
        }
        Biquad.HighPass(180).Run(wet);
        return wet;
    }
}
