/*
 * Synthesises sound effects sample by sample and adds them to arrays of doubles. All maps a name
 * to the method that plays one Note. Struck and plucked instruments combine Ring, a sum of fading
 * sine waves, with Knock, a short burst of filtered noise; Noise, Hold and Grains do the work for
 * the windy, sustained and grainy ones, and the rest run loops of their own. Methods add to what
 * the channel already holds, so notes can overlap. Random numbers come from the note's Seed alone,
 * so the same note gives the same samples again.
 */
namespace Velmora.Tools.Sound;

/// <summary>A note to play. Its pitch glides from <c>From</c> to <c>To</c>. All numbers are in Hz or seconds.</summary>
readonly record struct Note(double At, double From, double To, double Length, double Gain,
    Func<string, double, double> Option, int Seed)
{
    /// <summary>
    /// At must not be negative: the loops stop at the end of the channel, but nothing guards its
    /// beginning.
    /// </summary>
    public int Start => (int)(At * Audio.Rate);
    public int Count => (int)(Length * Audio.Rate);
    /// <summary>
    /// Interpolates by ratio, so that equal times give equal musical intervals: from 200 to 800 Hz,
    /// the middle (part .5) is 400 Hz, not 500. Both pitches have to be above 0.
    /// </summary>
    public double HzAt(double part) => From * Math.Pow(To / From, part);
}

/// <summary>The instruments of the sound effects. Each adds a note to a channel.</summary>
static class Instruments
{
    /// <summary>
    /// A double, although Audio.Rate is an integer: otherwise (i - n.Start) / Rate would be cut to
    /// whole seconds.
    /// </summary>
    const double Rate = Audio.Rate;

    /// <summary>
    /// The methods are private, so an instrument can be reached only by its name in this table.
    /// Names are case-sensitive.
    /// </summary>
    public static readonly Dictionary<string, Action<double[], Note>> All = new()
    {
        ["pluck"] = Pluck, ["bass"] = Bass, ["box"] = Box, ["bell"] = Bell, ["wood"] = Wood, ["glass"] = Glass,
        ["pan"] = Pan, ["drum"] = Drum, ["brush"] = Brush, ["air"] = Air, ["flute"] = Flute, ["reed"] = Reed,
        ["spring"] = Spring, ["zap"] = Zap, ["crackle"] = Crackle, ["paper"] = Paper, ["bubble"] = Bubble,
        ["purr"] = Purr, ["pad"] = Pad,
    };

    /// <summary>Adds the sound of a body that was hit or plucked, as partials that fade at different speeds.</summary>
    /// <param name="riseSeconds">seconds until the full volume; longer for a finger than for a stick</param>
    static void Ring(double[] output, Note n, double riseSeconds, params (double Ratio, double Level,
        double Tail)[] partials)
    {
        foreach (var (ratio, level, tail) in partials)
        {
            // Only From counts here; a struck body doesn't glide to To.
            double hz = n.From * ratio;
            // Leaves out partials near the upper limit of hearing and of the sample rate. The loop
            // goes on, because the partials needn't be in rising order.
            if (hz > 17000) continue;
            // The fade is a factor per sample. After tail * Rate samples it has multiplied to
            // 10^-3, so tail is the time in which a partial falls by 60 dB.
            double turn = 2 * Math.PI * hz / Rate, fade = Math.Pow(10, -3 / (tail * Rate));
            // A resonator with two poles: each sample follows from the two before it.
            double a = 2 * fade * Math.Cos(turn), b = -fade * fade;
            // These are the values of a sine at samples 0 and 1. Sample 0 is silent, which is why
            // the loop begins at Start + 1.
            double previousSample = 0, sample = Math.Sin(turn) * level * n.Gain;
            // At 1.2 times the tail the partial is 72 dB down, so the cut can't be heard. The end
            // depends on the tail and not on Count, so a note may ring beyond its Length.
            int end = Math.Min(output.Length, n.Start + (int)(tail * 1.2 * Rate));
            double rise = riseSeconds * Rate;
            for (int i = n.Start + 1; i < end; i++)
            {
                // The rise shapes only what is added to the channel. If it went into the
                // recurrence, it would change all later samples.
                output[i] += i - n.Start < rise ? sample * Swell((i - n.Start) / rise) : sample;
                (previousSample, sample) = (sample, a * sample + b * previousSample);
            }
        }
    }

    /// <summary>Adds the noise with which a finger, stick or hammer hits something.</summary>
    static void Knock(double[] output, Note n, double hz, double q, double tail, double level)
    {
        var random = new Random(n.Seed);
        var band = Biquad.BandPass(hz, q);
        int end = Math.Min(output.Length, n.Start + (int)(tail * Rate));
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate;
            double noise = band.Next(random.NextDouble() * 2 - 1);
            // Full volume is reached after half a millisecond. Exp(-6.9) is about .001, so the
            // noise is 60 dB down when the loop ends at tail.
            output[i] += noise * Math.Min(1, t * 2000) * Math.Exp(-6.9 * t / tail) * level * n.Gain;
        }
    }

    /// <summary>A nylon string. It is plucked at a fifth of its length, so every fifth partial is missing.</summary>
    static void Pluck(double[] output, Note n)
    {
        // varies the brightness, because no two strokes are the same
        double bright = n.Option("bright", 1) + (n.Seed * 37 % 101 / 101.0 - .5) * .3;
        var partials = new List<(double, double, double)>();
        for (int k = 1; k <= 18; k++)
        {
            // The sine is the strength of partial k for a string plucked at .21 of its length:
            // partial 5 keeps about .16 of its strength, partial 2 about .97. More brightness
            // lowers the exponent, 1.4 at bright 1, so high partials lose less.
            double level = .42 * Math.Abs(Math.Sin(Math.PI * k * .21)) / Math.Pow(k, 1.75 - .35 * bright);
            // High partials die sooner: the first lasts 1.1 times the Length, the 18th about .23
            // times.
            double tail = n.Length * 1.1 / (1 + .22 * (k - 1));
            // A stiff string sounds its upper partials slightly sharp: the 18th lies at 18.35
            // times the pitch instead of 18.
            double stretch = k * Math.Sqrt(1 + .00012 * k * k);
            partials.Add((stretch, level * .7, tail));
            // A weaker twin, .09 % higher, makes the low partials beat slowly: at 440 Hz about
            // once in 2.5 seconds. It also lasts longer than its partner.
            if (k < 6) partials.Add((stretch * 1.0009, level * .3, tail * 1.25));
        }
        Ring(output, n, .0016, [.. partials]);
        Knock(output, n, 1400, .8, .018, .10);
    }

    /// <summary>
    /// Unlike Pluck, this uses exact multiples of the pitch without twins. The factor .28 nearly
    /// silences partial 7, whose sine is about .13.
    /// </summary>
    static void Bass(double[] output, Note n)
    {
        var partials = new List<(double, double, double)>();
        for (int k = 1; k <= 9; k++)
        {
            double level = .55 * Math.Abs(Math.Sin(Math.PI * k * .28)) / Math.Pow(k, 1.55);
            partials.Add((k, level, n.Length / (1 + .35 * (k - 1))));
        }
        Ring(output, n, .003, [.. partials]);
        Knock(output, n, 420, .7, .03, .12);
    }

    /// <summary>A music box: a steel tooth that is fixed at one end, on a wooden lid.</summary>
    static void Box(double[] output, Note n)
    {
        // Short notes still ring for half a second: a Length of .2 gives .5, a Length of 1 gives
        // 1.6. The option replaces this value altogether.
        double tail = n.Option("tail", Math.Max(.5, n.Length * 1.6));
        // The two lowest partials lie close together and beat. The highest is a 30 ms tick, which
        // Ring leaves out for notes above about 971 Hz.
        Ring(output, n, .0008, (1, .36, tail), (1.0013, .12, tail * 1.3), (2.003, .075, tail * .6),
            (3.01, .045, tail * .35), (6.27, .075, tail * .14), (17.5, .02, .03));
        Knock(output, n, 3600, 1.2, .008, .12);
    }

    /// <summary>The bell of a collar, which stands for luck and for signals.</summary>
    static void Bell(double[] output, Note n) =>
        Ring(output, n, .0008, (1, .3, n.Length), (1.003, .12, n.Length * .9), (2.01, .16, n.Length * .7),
            (2.76, .12, n.Length * .5), (3.98, .07, n.Length * .33), (5.41, .06, n.Length * .22),
            (8.1, .03, n.Length * .1));

    static void Wood(double[] output, Note n)
    {
        Ring(output, n, .0004, (1, .6, n.Length), (2.72, .2, n.Length * .45), (4.9, .1, n.Length * .25));
        // The knock follows the pitch, so small pieces of wood click higher, up to 5000 Hz, which
        // is reached at about 1613 Hz.
        Knock(output, n, Math.Min(5000, n.From * 3.1), 1, .012, .5);
    }

    static void Glass(double[] output, Note n)
    {
        Ring(output, n, .0005, (1, .3, n.Length), (2.32, .15, n.Length * .6), (4.25, .08, n.Length * .35),
            (6.63, .04, n.Length * .2));
        Knock(output, n, 6500, 2, .006, .1);
    }

    /// <summary>Wok, lid, tin and blade: the partials belong to no scale.</summary>
    static void Pan(double[] output, Note n)
    {
        Ring(output, n, .0005, (1, .2, n.Length), (1.51, .16, n.Length * .8), (2.03, .12, n.Length * .9),
            (2.74, .13, n.Length * .6), (3.37, .1, n.Length * .5), (4.11, .08, n.Length * .45),
            (5.43, .07, n.Length * .35), (6.79, .06, n.Length * .25), (8.21, .04, n.Length * .2));
        Knock(output, n, 4200, .7, .025, .4);
    }

    /// <summary>A soft drum, a thump, or a paw on the ground: the pitch quickly falls to half.</summary>
    static void Drum(double[] output, Note n)
    {
        // The phase is summed up step by step, because the pitch changes: 2π * hz * t with a
        // changing hz would make the wave jump.
        double phase = 0;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate;
            // The pitch falls from From towards .55 of it, whatever To says: 100 Hz becomes about
            // 77 Hz after 25 ms and then nears 55 Hz.
            phase += 2 * Math.PI * n.From * (.55 + .45 * Math.Exp(-t * 28)) / Rate;
            output[i] += Math.Sin(phase) * Math.Min(1, t * 900) * Math.Exp(-5.5 * t / n.Length) * .9 * n.Gain;
        }
        Knock(output, n, Math.Min(2600, n.From * 9), .6, .035, n.Option("snap", .5));
    }

    /// <summary>
    /// The attack "a" is in seconds and has to be above 0, since the first sample divides 0 by it.
    /// The fade goes by the share of the note and ends at Exp(-5), under 1 %.
    /// </summary>
    static void Brush(double[] output, Note n) =>
        Noise(output, n, n.Option("q", .8), (t, part) => Math.Min(1, t / n.Option("a", .012)) * Math.Exp(-5 * part),
            1.1);

    /// <summary>Something that cuts the air: the noise swells and fades.</summary>
    static void Air(double[] output, Note n)
    {
        double peak = n.Option("peak", .45);
        Noise(output, n, n.Option("q", 1.6), (_, part) =>
        {
            // Squared sine up to the peak, squared cosine after it, so both halves meet at 1
            // without a kink. With the peak at .45, the volume is one half at .225 and at .725 of
            // the note.
            double turn = part < peak ? Math.Sin(Math.PI / 2 * part / peak)
                : Math.Cos(Math.PI / 2 * (part - peak) / (1 - peak));
            return Math.Pow(turn, 2);
        }, 1.4);
    }

    /// <summary>
    /// The shape gets the time in seconds and the share of the note that has passed, from 0 to just
    /// below 1, and returns the volume.
    /// </summary>
    static void Noise(double[] output, Note n, double q, Func<double, double, double> shape, double level)
    {
        var random = new Random(n.Seed);
        Biquad firstFilter = default, secondFilter = default;
        double compensation = 1;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double part = (i - n.Start) / (double)n.Count;
            // Recalculating the filters for each sample would be slow, and 32 samples are too
            // short to hear steps in the glide. The first pass always sets them, before they are
            // used.
            if ((i - n.Start) % 32 == 0)
            {
                double hz = n.HzAt(part);
                firstFilter.Set(hz, q, FilterKind.BandPass);
                secondFilter.Set(hz * 1.2, q * .7, FilterKind.BandPass);
                // The factor is 1 at 1800 Hz, 2 at 450 Hz and .5 from 7200 Hz upwards; below 112.5
                // Hz it stays at 4.
                compensation = Math.Clamp(Math.Sqrt(1800 / hz), .5, 4); // low frequency bands contain less noise
            }
            double noise = secondFilter.Next(firstFilter.Next(random.NextDouble() * 2 - 1));
            output[i] += noise * shape((i - n.Start) / Rate, part) * compensation * level * n.Gain;
        }
    }

    /// <summary>Adds a sustained tone with these partials, breath, vibrato and soft ends.</summary>
    static void Hold(double[] output, Note n, double[] partials, double attack, double release, double vibrato,
        double breath)
    {
        // The options "a" and "vib" take precedence over the instrument's own values. The attack
        // has to be above 0, since it divides the time.
        attack = n.Option("a", attack);
        vibrato = n.Option("vib", vibrato);
        // In a short note the release takes at most the second half.
        release = Math.Min(release, n.Length / 2);
        var random = new Random(n.Seed);
        var wind = Biquad.BandPass(n.From * 2, 2);
        double phase = 0;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate, part = t / n.Length;
            // Vibrato is in percent: .5 sways the pitch by half a percent, 5.6 times per second.
            // It grows during the first quarter of a second.
            double sway = 1 + vibrato * .01 * Math.Min(1, t * 4) * Math.Sin(2 * Math.PI * 5.6 * t);
            phase += 2 * Math.PI * n.HzAt(part) * sway / Rate;
            double sum = 0;
            // Index k holds the strength of partial k + 1, so the first entry is the fundamental.
            for (int k = 0; k < partials.Length; k++)
                if (partials[k] != 0) sum += partials[k] * Math.Sin(phase * (k + 1));
            sum += wind.Next(random.NextDouble() * 2 - 1) * breath;
            output[i] += sum * Swell(Math.Min(1, t / attack)) * Swell(Math.Min(1, (n.Length - t) / release)) * n.Gain;
        }
    }

    /// <summary>
    /// A smooth step from 0 to 1: .25 gives about .16 and .5 gives .5. It is flat at both ends,
    /// which avoids clicks, and values outside the range are clamped, so callers may pass (1 -
    /// part) * 6 to fade only the last sixth.
    /// </summary>
    static double Swell(double x)
    {
        if (x <= 0) return 0;
        return x >= 1 ? 1 : x * x * (3 - 2 * x);
    }

    static void Flute(double[] output, Note n) => Hold(output, n, [.24, .04, .02, .006], .03, .07, .5, .12);

    /// <summary>A toy trumpet or kazoo, with odd partials.</summary>
    static void Reed(double[] output, Note n) =>
        Hold(output, n, [.12, .05, .1, .03, .06, .02, .04, .012, .02], .015, .05, .6, .05);

    static void Pad(double[] output, Note n)
    {
        // Three voices, slightly apart in pitch, beat against each other. From and To get the same
        // factor, so the glide keeps its interval.
        foreach (double detune in (double[])[-5, 0, 6])
        {
            double pitch = Pitch.Semitones(detune / 100);
            var detuned = n with { From = n.From * pitch, To = n.To * pitch };
            Hold(output, detuned, [.1, .035, .018, .008], n.Length * .3, n.Length * .45, .2, 0);
        }
    }

    /// <summary>A spring that is released: the tone wobbles faster and faster.</summary>
    static void Spring(double[] output, Note n)
    {
        double phase = 0, wobble = 0;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate, part = t / n.Length;
            // The speed grows from "rate" to twice that, by default from 14 to 28 wobbles per
            // second. It is summed up like the phase.
            wobble += 2 * Math.PI * (n.Option("rate", 14) * (1 + part)) / Rate;
            // The wobble bends the pitch by 16 % at first and by nothing at the end.
            phase += 2 * Math.PI * n.HzAt(part) * (1 + .16 * Math.Sin(wobble) * (1 - part)) / Rate;
            double tone = Math.Sin(phase) * .5 + Math.Sin(2 * phase) * .16 + Math.Sin(3 * phase) * .1;
            output[i] += tone * Math.Min(1, t * 400) * Math.Exp(-4 * part) * Swell((1 - part) * 6) * n.Gain;
        }
    }

    /// <summary>Electricity: a buzz that jumps and stutters.</summary>
    static void Zap(double[] output, Note n)
    {
        var random = new Random(n.Seed);
        double phase = 0, jump = 1, open = 1, gate = 1;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate, part = t / n.Length;
            // Every 260 samples the pitch jumps to between .8 and 1.3 times its value, and in 22 %
            // of cases the volume drops to a tenth.
            if ((i - n.Start) % 260 == 0)
            {
                jump = .8 + random.NextDouble() * .5;
                gate = random.NextDouble() < .22 ? .1 : 1;
            }
            // The volume moves 2 % of the way to the gate with each sample. It arrives well within
            // 260 samples, but without a click.
            open += (gate - open) * .02;
            // This phase counts whole turns, not radians; 2π comes in below.
            phase += n.HzAt(part) * jump / Rate;
            double x = phase % 1, buzz = 0;
            for (int k = 1; k <= 7; k++) buzz += Math.Sin(2 * Math.PI * x * k) / k;
            // The hiss grows with the buzz and vanishes where the wave crosses zero, so both sound
            // like one source.
            double tone = buzz * .3 + (random.NextDouble() - .5) * .22 * Math.Abs(buzz);
            output[i] += tone * open * Math.Min(1, t * 500) * Math.Exp(-3 * part) * Swell((1 - part) * 8) * n.Gain;
        }
    }

    /// <summary>Sparks and embers: short clicks at random times. The pitch determines their brightness.</summary>
    static void Crackle(double[] output, Note n) => Grains(output, n, n.Option("rate", 60), .004, .011, 3, 7);

    /// <summary>
    /// Compared with Crackle, the grains are denser, longer and wider in frequency, so they merge
    /// into a rustle.
    /// </summary>
    static void Paper(double[] output, Note n) => Grains(output, n, n.Option("rate", 130), .008, .03, .9, 1.6);

    /// <summary>
    /// Scatters Knocks over the note. The factor .98 limits the logarithm, so no pause exceeds 3.9
    /// / perSecond, which is 65 ms at 60 per second. The rate has to be above 0.
    /// </summary>
    static void Grains(double[] output, Note n, double perSecond, double shortest, double longest, double q,
        double level)
    {
        var random = new Random(n.Seed);
        // The pauses are random, as between raindrops (a Poisson process).
        for (double t = 0; t < n.Length; t -= Math.Log(1 - random.NextDouble() * .98) / perSecond)
        {
            double part = t / n.Length;
            // Rises over the first eighth of the note, then falls to 0; a "fall" above 1 sinks
            // faster at first. The grain at time 0 is silent.
            double envelope = Math.Min(1, part * 8) * Math.Pow(1 - part, n.Option("fall", .8));
            double hz = n.HzAt(part) * (.7 + random.NextDouble() * .8);
            // Each grain needs its own seed, or all would repeat the same noise. It keeps the
            // Gain, which Knock applies, so the loudness below leaves it out.
            var grain = n with { At = n.At + t, Seed = random.Next() };
            double tail = shortest + random.NextDouble() * (longest - shortest);
            double loudness = level * envelope * (.3 + random.NextDouble()) * Math.Clamp(Math.Sqrt(1800 / hz), .5, 4);
            Knock(output, grain, hz, q, tail, loudness);
        }
    }

    static void Bubble(double[] output, Note n)
    {
        double phase = 0;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate, part = t / n.Length;
            // The pitch rises ever faster to 2.1 times From, and To isn't used: 400 Hz is 510 Hz
            // halfway and 840 Hz at the end.
            phase += 2 * Math.PI * n.From * (1 + 1.1 * part * part) / Rate;
            output[i] += Math.Sin(phase) * Math.Min(1,
                t * 500) * Math.Exp(-4 * part) * Swell((1 - part) * 5) * .7 * n.Gain;
        }
    }

    /// <summary>Purring: more than twenty soft puffs per second, in the rhythm of the breath.</summary>
    static void Purr(double[] output, Note n)
    {
        var random = new Random(n.Seed);
        // Both filters hear the same puffs side by side: one gives the dull rumble, the other the
        // tone around the note's pitch.
        Biquad chest = Biquad.LowPass(520), body = Biquad.BandPass(n.From, 1.2);
        double beat = 0;
        int end = Math.Min(output.Length, n.Start + n.Count);
        for (int i = n.Start; i < end; i++)
        {
            double t = (i - n.Start) / Rate, part = t / n.Length;
            // Counts puffs, between 20 and 26 per second: faster in the first half of the note,
            // slower in the second.
            beat += (23 + 3 * Math.Sin(2 * Math.PI * part)) / Rate;
            // Each puff starts at full strength and fades to about .001 before the next.
            double puff = Math.Exp(-7 * (beat % 1));
            double x = (random.NextDouble() * 2 - 1) * puff;
            // The volume swells and sinks once per note, as one breath. The share stays below 1,
            // so the sine is never negative, which Pow with .6 would turn into NaN.
            output[i] += (chest.Next(x) * 1.6 + body.Next(x) * 1.4) * Math.Pow(Math.Sin(Math.PI * part), .6) * n.Gain;
        }
    }
}
