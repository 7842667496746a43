using Velmora.Client.Core;
using Velmora.Client.Match;
using Velmora.Screen;
using Velmora.Screen.Sound;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Tools.Sound;

/// <summary>
/// Measures whether the player of a hero can hear what matters in a fight. The client plays without a window, its sound
/// library mixes into memory, and each kind of sound is mixed separately, so that it can be compared with the others.
/// </summary>
sealed class AudibilityCheck : IDisposable
{
    const float FrameSeconds = 1 / 60f;

    /// <summary>Number of frames over which the ear sums up loudness: 400 ms.</summary>
    const int MomentFrames = 24;

    /// <summary>
    /// Required difference in dB between important sounds and all others. 90 % of the important sounds must reach it.
    /// An average would hide the crowded fights, in which the difference matters most.
    /// </summary>
    const double MinDifference = 6;

    /// <summary>
    /// The important sounds, and the sounds that must be quieter. The sounds of the player's hero and those of damage
    /// to that hero aren't compared with each other, because they often come together.
    /// </summary>
    static readonly (SoundKind Kind, string Name, SoundKind[] Others)[] checkedKinds =
    [
        (SoundKind.Own, "the player's hero", [SoundKind.Around, SoundKind.Screen, SoundKind.Music]),
        (SoundKind.Pain, "damage to the player's hero", [SoundKind.Around, SoundKind.Screen, SoundKind.Music]),
        (SoundKind.Speech, "speech",
            [SoundKind.Around, SoundKind.Screen, SoundKind.Music, SoundKind.Own, SoundKind.Pain]),
    ];

    /// <summary>All sounds of one kind, mixed separately.</summary>
    sealed class Stem
    {
        public readonly AudioDevice Output = AudioDevice.CreateInMemory(Audio.Rate);
        public readonly Dictionary<string, uint> LoadedSounds = [];
        public readonly float[] Sound = new float[2 * Audio.Rate / 60];
        public readonly Meter Meter = new();
        public readonly List<int> Starts = [];
    }

    readonly Dictionary<SoundKind, Stem> stems = Enum.GetValues<SoundKind>()
        .ToDictionary(static kind => kind, static _ => new Stem());
    readonly Dictionary<AudioSource, (Stem Stem, uint Voice)> playingVoices = [];
    readonly List<string> errors = [];
    readonly Audio? recording;
    int frameIndex;
    float peak;

    /// <param name="recordingPath">file for the recording, or null</param>
    public static int Run(int seconds, int seed, string? recordingPath)
    {
        using var check = new AudibilityCheck(recordingPath == null ? 0 : seconds);
        for (int match = seed; check.frameIndex < seconds * 60; match++) check.Play(match, seconds * 60);
        if (recordingPath != null) check.recording!.SaveWav(recordingPath);
        return check.PrintResult() ? 0 : 1;
    }

    AudibilityCheck(int seconds) =>
        this.recording = seconds == 0 ? null : new(new double[seconds * Audio.Rate], new double[seconds * Audio.Rate]);

    void Play(int seed, int maxFrames)
    {
        using var app = new App(silent: true) { Texts = { Language = "en" } };
        LocalizationUtil.Use(app.Texts);
        // all sounds are loaded first, because here time runs faster than files are read
        string[] files = Directory.GetFiles(DataPath.Root, "*.ogg", SearchOption.AllDirectories);
        app.Sound.Prepare(files.Select(GetSoundName)).Wait();
        app.Scenes.Load(LocalMatch.CreateScene(null, MatchModeType.CreateRoom, 0, seed));
        while (MatchSimulation.Verified!.Global.Status != GamePlayStatus.Game) app.Update(FrameSeconds);
        app.Sound.Listener = OnVoiceChanged;
        while (frameIndex < maxFrames && MatchSimulation.Verified!.Global.Status == GamePlayStatus.Game)
        {
            app.Update(FrameSeconds);
            Render();
        }
        app.Sound.Listener = null;
        foreach (var source in playingVoices.Keys.ToArray()) OnVoiceChanged(new(source, 0, 0, 0, HasStopped: true));
    }

    static string GetSoundName(string file)
    {
        string name = Path.ChangeExtension(Path.GetRelativePath(DataPath.Root, file), null).Replace('\\', '/');
        return name.StartsWith("sounds/", StringComparison.Ordinal) ? name[7..] : name;
    }

    void OnVoiceChanged(VoiceSettings settings)
    {
        if (!playingVoices.TryGetValue(settings.Source, out var voice))
        {
            if (settings.Volume > 0) Begin(settings);
        }
        else if (!settings.HasStopped) voice.Stem.Output.UpdateVoice(voice.Voice, settings);
        else
        {
            voice.Stem.Output.Stop(voice.Voice);
            playingVoices.Remove(settings.Source);
        }
    }

    void Begin(in VoiceSettings settings)
    {
        var stem = stems[settings.Source.Kind];
        string clip = settings.Source.SoundName;
        if (settings.Source.Kind == SoundKind.Speech && playingVoices.Values.Any(other => other.Stem == stem))
            errors.Add($"{FormatTime(frameIndex)}: {clip} overlaps other speech");
        if (!stem.LoadedSounds.TryGetValue(clip, out uint sound))
        {
            sound = stem.Output.LoadSound(DecodedSound.Read(GetSoundFile(clip)));
            stem.LoadedSounds[clip] = sound;
        }
        playingVoices[settings.Source] = (stem, stem.Output.Start(sound, settings));
        stem.Starts.Add(frameIndex);
    }

    static string GetSoundFile(string clip)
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
            float sample = 0;
            foreach (var stem in stems.Values) sample += stem.Sound[i];
            if (Math.Abs(sample) > 1) errors.Add($"{FormatTime(frameIndex)}: the mix clips");
            peak = Math.Max(peak, Math.Abs(sample));
            if (recording != null) recording.Channels[i % 2][frameIndex * (Audio.Rate / 60) + i / 2] = sample;
        }
        frameIndex++;
    }

    static string FormatTime(int frameIndex) => $"{frameIndex / 3600:00}:{frameIndex / 60 % 60:00}";

    bool PrintResult()
    {
        Console.WriteLine(FormattableString.Invariant(
            $"{FormatTime(frameIndex)} measured; the highest peak is {20 * Math.Log10(peak):0.0} dB"));
        foreach (var (kind, stem) in stems)
            Console.WriteLine(FormattableString.Invariant(
                $"{kind,-7} {stem.Starts.Count,5} sounds, {stem.Meter.GetMedianLoudness(MomentFrames),6:0.0} LUFS"));
        foreach (var (kind, name, otherKinds) in checkedKinds)
        {
            double[] differences = [.. stems[kind].Starts.Where(start => start + MomentFrames <= frameIndex)
                .Select(start => GetDifference(kind, otherKinds, start)).Order()];
            if (differences.Length == 0)
                throw new InvalidOperationException($"there were no sounds of {name}; use more --seconds");
            double median = differences[differences.Length / 2];
            double tenthPercentile = differences[differences.Length / 10];
            Console.WriteLine(FormattableString.Invariant(
                $"{name}: {median:0.0} dB above the rest; {tenthPercentile:0.0} dB or more in 90 %"));
            if (tenthPercentile < MinDifference)
                errors.Add(FormattableString.Invariant(
                    $"{name}: too quiet in crowded fights; {MinDifference} dB are needed"));
        }
        foreach (string error in errors.Distinct().Take(20)) Console.WriteLine(error);
        return errors.Count == 0;
    }

    double GetDifference(SoundKind kind, SoundKind[] otherKinds, int start)
    {
        double power = stems[kind].Meter.Power(start, MomentFrames) + 1e-9;
        double others = otherKinds.Sum(other => stems[other].Meter.Power(start, MomentFrames)) + 1e-9;
        return 10 * Math.Log10(power / others);
    }

    public void Dispose()
    {
        foreach (var stem in stems.Values) stem.Output.Dispose();
    }
}
