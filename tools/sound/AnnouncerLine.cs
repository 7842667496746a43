namespace Velmora.Tools.Sound;

/// <summary>The settings of a speaker for one language.</summary>
/// <param name="Small">how much smaller than an adult man; the speech gets faster and higher by this factor</param>
/// <param name="Pitch">from 0 to 99</param>
/// <param name="Range">how much the pitch of the voice varies, in percent</param>
/// <param name="Speed">words per minute, before the voice is made smaller</param>
/// <param name="Twin">volume of the second voice</param>
/// <param name="Room">volume of the echo</param>
sealed record Speaker(string Voice, double Small, int Pitch, int Range, int Speed, double Twin, double Room);

/// <summary>
/// A line of the announcer. A speech synthesizer speaks it slowly and in a low voice. Playing the recording faster
/// makes the speaker sound small. A second voice slightly behind, a bell and the echo of a hall make the announcer
/// pompous.
/// </summary>
sealed record AnnouncerLine(string Name, string Text, Speaker Speaker, Recipe Sign, double Level)
{
    /// <summary>
    /// Reads lines of the forms "speaker folder voice …", "sign name layers" and "name sign | text | text", with one
    /// text for each speaker. A sign is the short sound before the speech.
    /// </summary>
    public static List<AnnouncerLine> Read(string file)
    {
        var lines = new List<AnnouncerLine>();
        var speakers = new List<(string Folder, Speaker Speaker)>();
        var signs = new Dictionary<string, Recipe>();
        double level = -18;
        int number = 0;
        foreach (string raw in File.ReadLines(file))
        {
            string line = raw.Trim();
            number++;
            string location = $"{Path.GetFileName(file)}:{number}";
            if (line.Length == 0 || line[0] == '#') continue;
            string[] words = line.Split(' ', StringSplitOptions.RemoveEmptyEntries);
            switch (words[0])
            {
                case "level": level = Pitch.ParseNumber(words[1]); break;
                case "group": speakers.Clear(); break;
                case "speaker":
                    speakers.Add((words[1], new(words[2], GetNumber(words, "small"), (int)GetNumber(words, "pitch"),
                        (int)GetNumber(words, "range"), (int)GetNumber(words, "speed"), GetNumber(words, "twin"),
                        GetNumber(words, "room"))));
                    break;
                case "sign":
                    string[] layers = line[(line.IndexOf(words[1]) + words[1].Length)..]
                        .Split(';', StringSplitOptions.TrimEntries | StringSplitOptions.RemoveEmptyEntries);
                    signs[words[1]] = new(words[1], -26, new(760, .8, .05, .05, .5), layers, location);
                    break;
                default:
                    string[] texts = line.Split('|', StringSplitOptions.TrimEntries);
                    if (texts.Length != speakers.Count + 1 || words.Length < 2
                        || !signs.TryGetValue(words[1], out var sign))
                        throw new FormatException($"{location}: expected 'name sign | text | text' with a known sign "
                            + $"and {speakers.Count} texts");
                    for (int i = 0; i < speakers.Count; i++)
                    {
                        var (folder, speaker) = speakers[i];
                        lines.Add(new($"{folder}/{words[0]}", texts[i + 1], speaker, sign, level));
                    }
                    break;
            }
        }
        return lines;
    }

    static double GetNumber(string[] words, string key) =>
        Pitch.ParseNumber(words.First(w => w.StartsWith(key + "="))[(key.Length + 1)..]);

    public Audio Render()
    {
        double[] speech = Speak();
        double[] bell = Sign.Layers.Length == 0 ? [] : Sign.MixLayers();
        int start = bell.Length == 0 ? 0 : (int)(.26 * Audio.Rate);
        double[] mix = new double[start + speech.Length + Audio.Rate];
        if (bell.Length > 0)
        {
            var sign = new Audio(bell);
            sign.Scale(Math.Pow(10, (Sign.Level - Loudness.Momentary(sign)) / 20));
            // fades the bell out when the speech begins
            for (int i = 0; i < Math.Min(bell.Length, mix.Length); i++)
                mix[i] = sign.Channels[0][i] * (i < start ? 1 : .2 + .8 * Math.Exp((start - i) / (.06 * Audio.Rate)));
        }
        for (int i = 0; i < speech.Length; i++) mix[start + i] += speech[i];
        double[] wet = Echo.Of(mix, .9);
        for (int i = 0; i < mix.Length; i++) mix[i] += wet[i] * Speaker.Room;
        return Mastering.Finish(mix, Level);
    }

    double[] Speak()
    {
        string wav = Path.Combine(Path.GetTempPath(), Guid.NewGuid() + ".wav");
        string spoken = System.Security.SecurityElement.Escape(Text);
        string text = $"<speak><prosody range=\"{Speaker.Range}%\">{spoken}</prosody></speak>";
        Audio.Run("espeak-ng", "-m", "-v", Speaker.Voice, "-p", Speaker.Pitch.ToString(), "-s",
            Speaker.Speed.ToString(), "-w", wav, text);
        double[] raw = Audio.Load(wav, out int rate).Channels[0];
        File.Delete(wav);
        int firstAudible = Array.FindIndex(raw, x => Math.Abs(x) > .01);
        int lastAudible = Array.FindLastIndex(raw, x => Math.Abs(x) > .01);
        if (firstAudible < 0) throw new InvalidOperationException($"{Name}: the speech synthesizer returned silence");
        raw = raw[Math.Max(0, firstAudible - 200)..Math.Min(raw.Length, lastAudible + 600)];

        double step = Speaker.Small * rate / Audio.Rate;
        double[] x = new double[(int)(raw.Length / step)];
        for (int i = 0; i < x.Length; i++)
        {
            double t = i / (double)Audio.Rate;
            // Both voices have a vibrato. The second one is 11 ms behind.
            x[i] = Sample(raw, i * step + .0009 * rate * Math.Sin(2 * Math.PI * 5.2 * t))
                + Speaker.Twin * Sample(raw, i * step - .011 * rate + .0016 * rate * Math.Sin(2 * Math.PI * .9 * t));
        }
        Biquad.HighPass(190).Run(x);
        Biquad.Peak(420, .9, -3).Run(x);
        Biquad.Peak(2900, .8, 5).Run(x);
        Biquad.Peak(6500, .8, 3).Run(x);
        Compress(x);
        var speech = new Audio(x);
        speech.Scale(Math.Pow(10, (-20 - Loudness.Momentary(speech)) / 20));
        return x;
    }

    /// <summary>Interpolates the wave between two samples, from eight samples on each side.</summary>
    static double Sample(double[] x, double position)
    {
        int index = (int)Math.Floor(position);
        double fraction = position - index, sum = 0;
        for (int k = -7; k <= 8; k++)
        {
            if (index + k < 0 || index + k >= x.Length) continue;
            double t = k - fraction;
            double wave = Math.Abs(t) < 1e-9 ? 1 : Math.Sin(Math.PI * t) / (Math.PI * t);
            sum += x[index + k] * wave * (.5 + .5 * Math.Cos(Math.PI * t / 8.5));
        }
        return sum;
    }

    /// <summary>
    /// Makes loud syllables quieter and quiet ones louder, so that players understand the line during a fight.
    /// </summary>
    static void Compress(double[] x)
    {
        double level = 0;
        double peak = x.Max(Math.Abs);
        for (int i = 0; i < x.Length; i++)
        {
            double loudness = Math.Abs(x[i]) / peak;
            level += (loudness - level) * (loudness > level ? .006 : .0006);
            x[i] *= Math.Pow(Math.Max(level, .03), -.45);
        }
    }
}
