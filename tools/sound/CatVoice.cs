namespace Velmora.Tools.Sound;

/// <summary>
/// The voice of a cat. A call consists of letters, each with its own shape of the mouth, and a tune in semitones above
/// the cat's normal pitch. It is built from partials that are weighted by the mouth's resonances, so it has no
/// aliasing.
/// </summary>
/// <param name="Hz">normal pitch</param>
/// <param name="Size">size of the head; 1 for an adult cat, and less for a higher sound</param>
/// <param name="Rough">hoarseness, from 0 to 1</param>
/// <param name="Breath">share of breath in the sound</param>
/// <param name="Vibrato">depth in percent</param>
sealed record CatVoice(double Hz, double Size, double Rough, double Breath, double Vibrato)
{
    /// <summary>
    /// The mouth at a letter: its three lowest resonances in Hz, its volume, the shares of voice and breath, the
    /// strength of the trill, and the duration in relation to other letters.
    /// </summary>
    readonly record struct Mouth(double Resonance1, double Resonance2, double Resonance3, double Level, double Tone,
        double Air, double Roll, double RelativeDuration);

    static readonly Dictionary<char, Mouth> Mouths = new()
    {
        ['m'] = new(300, 1150, 2300, .30, 1, 0, 0, .5),
        ['n'] = new(330, 1700, 2600, .32, 1, 0, 0, .45),
        ['i'] = new(360, 2350, 3100, .75, 1, 0, 0, 1),
        ['e'] = new(560, 1950, 2700, .9, 1, 0, 0, 1),
        ['a'] = new(900, 1400, 2600, 1, 1, 0, 0, 1.2),
        ['o'] = new(560, 950, 2500, .9, 1, 0, 0, 1),
        ['u'] = new(380, 800, 2300, .65, 1, 0, 0, 1),
        ['w'] = new(340, 700, 2300, .45, 1, 0, 0, .5),
        ['r'] = new(480, 1350, 2100, .7, 1, .1, .85, 1.1),
        ['h'] = new(700, 1600, 2800, .35, .1, .4, 0, .4),
        ['x'] = new(1400, 3200, 5200, .7, 0, 1, 0, 1),
        ['-'] = new(500, 1500, 2500, 0, 1, 0, 0, .4),
    };

    public void Sing(double[] output, Note n, string letters, double[] tune)
    {
        char unknownLetter = letters.FirstOrDefault(l => !Mouths.ContainsKey(l));
        if (unknownLetter != '\0') throw new FormatException($"the voice has no letter '{unknownLetter}'");
        var mouths = letters.Select(l => Mouths[l]).ToArray();
        double totalDuration = mouths.Sum(m => m.RelativeDuration);
        var random = new Random(n.Seed);
        // The table contains the resonances of a man's mouth. Those of a cat are higher, because its mouth is smaller.
        double resonanceFactor = 1.5 / Size;
        Biquad air1 = default, air2 = default;
        double[] call = new double[Math.Min(n.Count, output.Length - n.Start)];
        double phase = 0, roll = 0, wander = 0, drift = 0;
        int partials = (int)Math.Min(40, 15000 / Hz);
        double[] levels = new double[partials + 1], targets = new double[partials + 1];
        var mouth = mouths[0];
        for (int i = 0; i < call.Length; i++)
        {
            double t = i / (double)Audio.Rate, progress = i / (double)n.Count;
            double hz =
                Hz * Pitch.Semitones(GetPitch(tune, progress)) * (1 + Vibrato * .01 * Math.Sin(2 * Math.PI * 6.2 * t)
                + drift * (.006 + .03 * Rough));
            if (i % 64 == 0)
            {
                mouth = Shape(mouths, progress * totalDuration, .45);
                wander += (random.NextDouble() * 2 - 1 - wander) * .25;
                drift += (wander - drift) * .3;
                air1.Set(mouth.Resonance2 * resonanceFactor, 2, FilterKind.BandPass);
                air2.Set(mouth.Resonance3 * resonanceFactor, 1.4, FilterKind.BandPass);
                for (int k = 1; k <= partials; k++)
                {
                    double pitch = hz * k;
                    double resonance = Resonance(pitch, mouth.Resonance1 * resonanceFactor, 140)
                        * Resonance(pitch, mouth.Resonance2 * resonanceFactor, 200)
                        * Resonance(pitch, mouth.Resonance3 * resonanceFactor, 320)
                        * Resonance(pitch, 4300 * resonanceFactor, 600)
                        * Resonance(pitch, 5500 * resonanceFactor, 900)
                        * Resonance(pitch, 6800 * resonanceFactor, 1300);
                    targets[k] = resonance / Math.Pow(k, .6) * (pitch > 16000 ? 0 : 1);
                }
            }
            phase += 2 * Math.PI * hz / Audio.Rate;
            roll += 26.0 / Audio.Rate;
            // The sine of each partial follows from the sines of the two partials below it.
            double tone = 0, sine = Math.Sin(phase), previousSine = 0;
            double doubleCosine = 2 * Math.Cos(phase);
            for (int k = 1; k <= partials; k++)
            {
                levels[k] += (targets[k] - levels[k]) * .01;
                tone += sine * levels[k];
                (previousSine, sine) = (sine, doubleCosine * sine - previousSine);
            }
            // weakens every second period, which sounds like hoarseness an octave below
            tone *= 1 - Rough * .45 * (.5 + .5 * Math.Sin(phase / 2));
            double noise = random.NextDouble() * 2 - 1;
            double wind = (air1.Next(noise) + air2.Next(noise)) * (mouth.Air + Breath * mouth.Tone);
            double flutter = 1 - mouth.Roll * Math.Pow(.5 + .5 * Math.Cos(2 * Math.PI * roll), 2);
            double fade = Math.Min(1, t / .012) * Math.Min(1, (n.Length - t) / Math.Min(.09, n.Length * .35));
            call[i] = (tone * mouth.Tone * .2 + wind * .9) * mouth.Level * flutter * fade * fade;
        }
        // all calls are equally loud, whatever their pitch
        double level = Math.Pow(10, (-20 - Loudness.Momentary(new(call))) / 20) * n.Gain;
        for (int i = 0; i < call.Length; i++) output[n.Start + i] += call[i] * level;
    }

    /// <summary>
    /// Returns the shape of the mouth at a position of the call. The mouth keeps the shape of each letter for a while,
    /// and then moves to that of the next letter.
    /// </summary>
    static Mouth Shape(Mouth[] mouths, double position, double glide)
    {
        int i = 0;
        while (i < mouths.Length - 1 && position > mouths[i].RelativeDuration)
        {
            position -= mouths[i].RelativeDuration;
            i++;
        }
        var currentMouth = mouths[i];
        var nextMouth = mouths[Math.Min(i + 1, mouths.Length - 1)];
        double x = Math.Clamp((position / currentMouth.RelativeDuration - 1 + glide) / glide, 0, 1);
        x = x * x * (3 - 2 * x);
        double Mix(double a, double b) => a + (b - a) * x;
        return new(Mix(currentMouth.Resonance1, nextMouth.Resonance1),
            Mix(currentMouth.Resonance2, nextMouth.Resonance2),
            Mix(currentMouth.Resonance3, nextMouth.Resonance3),
            Mix(currentMouth.Level, nextMouth.Level),
            Mix(currentMouth.Tone, nextMouth.Tone),
            Mix(currentMouth.Air, nextMouth.Air),
            Mix(currentMouth.Roll, nextMouth.Roll), 1);
    }

    static double Resonance(double hz, double centre, double width)
    {
        double x = hz / centre, a = 1 - x * x, b = hz * width / (centre * centre);
        return 1 / Math.Sqrt(a * a + b * b);
    }

    static double GetPitch(double[] tune, double progress)
    {
        if (tune.Length == 1) return tune[0];
        double x = Math.Clamp(progress, 0, .9999) * (tune.Length - 1);
        int i = (int)x;
        x -= i;
        x = x * x * (3 - 2 * x);
        return tune[i] + (tune[i + 1] - tune[i]) * x;
    }
}
