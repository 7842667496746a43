namespace Velmora.Tools.Sound;

/// <summary>A mix of a tune. Its end continues into its beginning, so that it can be repeated.</summary>
sealed record Tune(string Name, string Layer, SheetMusic Sheet)
{
    const double Level = -18;

    public static IEnumerable<Tune> Read(string file)
    {
        var sheet = new SheetMusic(file);
        return sheet.Mixes.Select(m => new Tune(m.Name, m.Layer, sheet));
    }

    public Audio Render()
    {
        var audio = Mix();
        Mastering.SetLoudness(audio, Level, Loudness.Integrated);
        return audio;
    }

    Audio Mix()
    {
        var bar = 240 / Sheet.Tempo;
        var loop = (int)Math.Round(Sheet.Bars * bar * Audio.Rate);
        // The tune is played twice. Only the second round is kept, because the end of the first one fades into it.
        var mix = new[] { new double[2 * loop], new double[2 * loop] };
        var send = new[] { new double[2 * loop], new double[2 * loop] };
        var parts = Sheet.Notes.GroupBy(n => n.Part)
            .Where(p => p.Key.Layer.Length == 0 || p.Key.Layer == Layer);
        foreach (var part in parts)
        {
            var dry = new double[2 * loop];
            if (!Instruments.All.TryGetValue(part.Key.Instrument, out var play))
                throw new FormatException($"{Name}: no instrument '{part.Key.Instrument}'");
            // The same in every process, unlike string.GetHashCode.
            var random = new Random(part.Key.Name.Aggregate(7, (h, c) => h * 31 + c));
            double Setting(string name, double otherwise) => name == "bright" ? part.Key.Bright : otherwise;
            var index = 0;
            foreach (var n in part)
            {
                // swing: eighths off the beat are delayed
                var step = n.Step;
                if (Math.Floor(n.Step) % 2 == 1) step += (Sheet.Swing - .5) * 2 * (1 - n.Step % 1);
                else if (n.Step % 2 < 1) step += n.Step % 1 * (Sheet.Swing - .5) * 2;
                // everything starts slightly late, so that the first note isn't cut off where the loop begins
                var startSample = (int)((.012 + step * bar / 8 + (random.NextDouble() - .5) * .007) * Audio.Rate);
                var force = n.Force * (.93 + random.NextDouble() * .14) * part.Key.Gain;
                var hz = Pitch.Hz(n.Midi);
                var length = part.Key.Instrument is "pad" or "flute" or "reed" ? n.Length * bar / 8 * 1.08
                    : part.Key.Ring;
                var seed = index;
                index++;
                for (var round = 0; round < 2; round++)
                {
                    var start = (startSample + round * loop + .5) / Audio.Rate;
                    play(dry, new(start, hz, hz, length, force, Setting, seed));
                }
            }
            var angle = (part.Key.Pan + 1) * Math.PI / 4;
            for (var c = 0; c < 2; c++)
            {
                var side = c == 0 ? Math.Cos(angle) : Math.Sin(angle);
                for (var i = 0; i < dry.Length; i++)
                {
                    mix[c][i] += dry[i] * side;
                    send[c][i] += dry[i] * side * part.Key.Room;
                }
            }
        }
        for (var c = 0; c < 2; c++)
        {
            var wet = Echo.Of(send[c], 1.1, c * 23);
            for (var i = 0; i < wet.Length; i++) mix[c][i] += wet[i] * 1.6;
            Biquad.HighPass(38).Run(mix[c]);
        }
        return new Audio([.. mix.Select(x => x[loop..])]);
    }
}
