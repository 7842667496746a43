using Velmora.Client.Core;
using Velmora.Client.Match;
using Velmora.Screen;
using Velmora.Screen.Sound;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Tools.Sound;

/// <summary>
/// Hears a fight as the player of one hero does, and measures whether he can tell what concerns him. The game plays without a window, its
/// sound library mixes into memory, and each kind of sound is mixed apart, so that one can be held against the others.
/// </summary>
sealed class Listening : IDisposable
{
    const float Picture = 1 / 60f;

    /// <summary>An ear sums up what it hears within so many pictures, which are 400 ms.</summary>
    const int Moment = 24;

    /// <summary>In dB: how far what concerns the player stands above all else. In the thick of a fight it counts, so nine of ten times it has to.</summary>
    const double Apart = 6;

    /// <summary>What has to stand out, and against what: a hero who strikes is often struck, too.</summary>
    static readonly (SoundKind Kind, string Name, SoundKind[] Others)[] asked =
    [
        (SoundKind.Own, "what the own hero does", [SoundKind.Around, SoundKind.Screen, SoundKind.Music]),
        (SoundKind.Pain, "what is done to him", [SoundKind.Around, SoundKind.Screen, SoundKind.Music]),
        (SoundKind.Speech, "who speaks", [SoundKind.Around, SoundKind.Screen, SoundKind.Music, SoundKind.Own, SoundKind.Pain]),
    ];

    sealed class Stem
    {
        public readonly Output Output = Output.InMemory(Audio.Rate);
        public readonly Dictionary<string, uint> Kept = [];
        public readonly float[] Sound = new float[2 * Audio.Rate / 60];
        public readonly Meter Meter = new();
        public readonly List<int> Starts = [];
    }

    readonly Dictionary<SoundKind, Stem> stems = Enum.GetValues<SoundKind>().ToDictionary(static kind => kind, static _ => new Stem());
    readonly Dictionary<AudioSource, (Stem Stem, uint Voice)> playing = [];
    readonly List<string> faults = [];
    readonly Audio? kept;
    int picture;
    float peak;

    /// <param name="save">where to keep it, to be heard with one's own ears</param>
    public static int Run(int seconds, int seed, string? save)
    {
        using var listening = new Listening(save == null ? 0 : seconds);
        for (int match = seed; listening.picture < seconds * 60; match++) listening.Play(match, seconds * 60);
        if (save != null) listening.kept!.SaveWav(save);
        return listening.Tell() ? 0 : 1;
    }

    Listening(int kept) => this.kept = kept == 0 ? null : new(new double[kept * Audio.Rate], new double[kept * Audio.Rate]);

    void Play(int seed, int end)
    {
        using var app = new App(silent: true) { Texts = { Language = "en" } };
        LocalizationUtil.Use(app.Texts);
        // Here time runs faster than files are read.
        app.Sound.Prepare(Directory.GetFiles(DataPath.Root, "*.ogg", SearchOption.AllDirectories).Select(NameOf)).Wait();
        app.Scenes.Load(LocalMatch.Make(null, MatchModeType.CreateRoom, 0, seed));       // with no beginner on one side
        while (MatchSimulation.Verified!.Global.Status != GamePlayStatus.Game) app.Update(Picture);
        app.Sound.Listener = Hear;
        while (picture < end && MatchSimulation.Verified!.Global.Status == GamePlayStatus.Game)
        {
            app.Update(Picture);
            Render();
        }
        app.Sound.Listener = null;
        foreach (var source in playing.Keys.ToArray()) Hear(new(source, 0, 0, 0, Ends: true));
    }

    static string NameOf(string file)
    {
        string name = Path.ChangeExtension(Path.GetRelativePath(DataPath.Root, file), null).Replace('\\', '/');
        return name.StartsWith("sounds/", StringComparison.Ordinal) ? name[7..] : name;
    }

    void Hear(Heard heard)
    {
        if (!playing.TryGetValue(heard.Source, out var known))
        {
            if (heard.Volume > 0) Begin(heard);
        }
        else if (!heard.Ends) known.Stem.Output.Set(known.Voice, heard);
        else
        {
            known.Stem.Output.Stop(known.Voice);
            playing.Remove(heard.Source);
        }
    }

    void Begin(in Heard heard)
    {
        var (stem, clip) = (stems[heard.Source.Kind], heard.Source.Clip);
        if (heard.Source.Kind == SoundKind.Speech && playing.Values.Any(other => other.Stem == stem)) faults.Add($"{At(picture)}: {clip} speaks over somebody");
        if (!stem.Kept.TryGetValue(clip, out uint sound)) stem.Kept[clip] = sound = stem.Output.Keep(Recording.Read(FileOf(clip)));
        playing[heard.Source] = (stem, stem.Output.Start(sound, heard));
        stem.Starts.Add(picture);
    }

    static string FileOf(string clip)
    {
        string common = Path.Combine(DataPath.Root, "sounds", clip + ".ogg");
        return File.Exists(common) ? common : Path.Combine(DataPath.Root, clip + ".ogg");
    }

    void Render()
    {
        foreach (var stem in stems.Values)
        {
            stem.Output.Render(stem.Sound);
            stem.Meter.Add(stem.Sound);
        }
        for (int i = 0; i < 2 * Audio.Rate / 60; i++)
        {
            float all = 0;
            foreach (var stem in stems.Values) all += stem.Sound[i];
            if (Math.Abs(all) > 1) faults.Add($"{At(picture)}: it clips");
            peak = Math.Max(peak, Math.Abs(all));
            if (kept != null) kept.Channels[i % 2][picture * (Audio.Rate / 60) + i / 2] = all;
        }
        picture++;
    }

    static string At(int picture) => $"{picture / 3600:00}:{picture / 60 % 60:00}";

    bool Tell()
    {
        Console.WriteLine(FormattableString.Invariant($"{At(picture)} heard; the highest peak is {20 * Math.Log10(peak):0.0} dB"));
        foreach (var (kind, stem) in stems)
            Console.WriteLine(FormattableString.Invariant($"{kind,-7} {stem.Starts.Count,5} sounds, {stem.Meter.Usual(Moment),6:0.0} LUFS"));
        foreach (var (kind, name, rest) in asked)
        {
            double[] above = [.. stems[kind].Starts.Where(start => start + Moment <= picture).Select(start => Above(kind, rest, start)).Order()];
            if (above.Length == 0) throw new InvalidOperationException($"nothing was heard of {name}: listen longer");
            double thick = above[above.Length / 10];
            Console.WriteLine(FormattableString.Invariant($"{name}: {above[above.Length / 2]:0.0} dB above the rest, nine of ten times {thick:0.0} or more"));
            if (thick < Apart) faults.Add(FormattableString.Invariant($"{name} is too soft in the thick of a fight: {Apart} dB are needed"));
        }
        foreach (var fault in faults.Distinct().Take(20)) Console.WriteLine(fault);
        return faults.Count == 0;
    }

    double Above(SoundKind kind, SoundKind[] rest, int start) =>
        10 * Math.Log10((stems[kind].Meter.Power(start, Moment) + 1e-9) / (rest.Sum(other => stems[other].Meter.Power(start, Moment)) + 1e-9));

    public void Dispose()
    {
        foreach (var stem in stems.Values) stem.Output.Dispose();
    }
}
