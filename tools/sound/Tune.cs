namespace Velmora.Tools.Sound;

/// <summary>A mix of a tune. Its end continues into its beginning, so that it can be repeated.</summary>
sealed record Tune(string Name, string Layer, SheetMusic Sheet)
{
    /// <summary>The loudness of all tunes, in LUFS.</summary>
    const double Level = -18;

    const int BeatsPerBar = 4, EighthsPerBar = 8;

    /// <summary>
    /// Seconds by which everything starts late, so that the first note isn't cut off where the loop begins.
    /// </summary>
    const double StartDelay = .012;

    /// <summary>People don't play exactly: notes start up to half of these seconds too early or too late.</summary>
    const double TimeVariation = .007;

    /// <summary>The force of a note is multiplied by at least the first number, and by up to the sum of both.</summary>
    const double MinForce = .93, ForceVariation = .14;

    /// <summary>The echo of the room: its volume, and the seconds until it is 60 dB quieter.</summary>
    const double EchoGain = 1.6, EchoSeconds = 1.1;

    double SecondsPerBar => BeatsPerBar * 60 / Sheet.Tempo;

    /// <summary>Samples until the tune is repeated.</summary>
    int LoopLength => (int)Math.Round(Sheet.Bars * SecondsPerBar * Audio.Rate);

    public static IEnumerable<Tune> Read(string file)
    {
        var sheet = new SheetMusic(file);
        return sheet.Mixes.Select(mix => new Tune(mix.Name, mix.Layer, sheet));
    }

    public Audio Render()
    {
        var audio = Mix();
        Mastering.SetLoudness(audio, Level, Loudness.Integrated);
        return audio;
    }

    Audio Mix()
    {
        // The tune is played twice. Only the second round is kept, because the end of the first one fades into it.
        int length = 2 * LoopLength;
        double[][] mix = [new double[length], new double[length]];
        double[][] echoInput = [new double[length], new double[length]];
        var parts = Sheet.Notes.GroupBy(static note => note.Part)
            .Where(part => part.Key.Layer == "" || part.Key.Layer == Layer);
        foreach (var notes in parts)
        {
            var part = notes.Key;
            double[] sound = Play(part, notes);
            double angle = (part.Pan + 1) * Math.PI / 4;
            double[] gains = [Math.Cos(angle), Math.Sin(angle)];            // left, right
            for (int channel = 0; channel < 2; channel++)
                for (int i = 0; i < length; i++)
                {
                    mix[channel][i] += sound[i] * gains[channel];
                    echoInput[channel][i] += sound[i] * gains[channel] * part.Room;
                }
        }
        for (int channel = 0; channel < 2; channel++)
        {
            double[] echo = Echo.Of(echoInput[channel], EchoSeconds, shift: channel * 23);
            for (int i = 0; i < length; i++) mix[channel][i] += echo[i] * EchoGain;
            Biquad.HighPass(38).Run(mix[channel]);
        }
        return new Audio([.. mix.Select(channel => channel[LoopLength..])]);
    }

    /// <summary>Plays a part twice, without the echo of the room.</summary>
    double[] Play(Part part, IEnumerable<TuneNote> notes)
    {
        if (!Instruments.All.TryGetValue(part.Instrument, out var play))
            throw new FormatException($"{Name}: no instrument '{part.Instrument}'");
        double[] sound = new double[2 * LoopLength];
        // The same in every process, unlike string.GetHashCode.
        var random = new Random(part.Name.Aggregate(7, (hash, character) => hash * 31 + character));
        bool isHeld = part.Instrument is "pad" or "flute" or "reed";        // the others fade by themselves
        int index = 0;
        foreach (var note in notes)
        {
            double start = StartDelay + GetSwungStep(note.Step) * SecondsPerBar / EighthsPerBar
                + (random.NextDouble() - .5) * TimeVariation;
            int startSample = (int)(start * Audio.Rate);
            double force = note.Force * (MinForce + random.NextDouble() * ForceVariation) * part.Gain;
            double pitch = Pitch.Hz(note.Midi);
            double length = isHeld ? note.Length * SecondsPerBar / EighthsPerBar * 1.08 : part.Ring;
            for (int round = 0; round < 2; round++)
            {
                double roundStart = (startSample + round * LoopLength + .5) / Audio.Rate;
                play(sound, new(roundStart, pitch, pitch, length, force, GetOption, Seed: index));
            }
            index++;
        }
        return sound;

        double GetOption(string name, double defaultValue) => name == "bright" ? part.Bright : defaultValue;
    }

    /// <summary>Returns when a note is played with swing: eighths off the beat are delayed.</summary>
    double GetSwungStep(double step)
    {
        double delay = Sheet.Swing - .5;
        if (Math.Floor(step) % 2 == 1) return step + delay * 2 * (1 - step % 1);
        return step % 2 < 1 ? step + step % 1 * delay * 2 : step;
    }
}
