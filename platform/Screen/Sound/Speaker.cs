using Microsoft.Xna.Framework.Audio;

namespace Velmora.Screen.Sound;

/// <summary>A sound in the hands of the sound device; none has it in a silent game.</summary>
sealed record Loaded(float Seconds, SoundEffect? Effect);

/// <summary>
/// All that is heard. Files lie in data/sounds and are named without their ending: <c>app.Sound.Play("ui/SaleSound")</c>.
/// What belongs to a thing lies beside it and is named from the top: "heroes/lizi/attack".
/// Whoever needs to stop, fade or wait for a sound keeps an <see cref="AudioSource"/>. Without a sound device everything
/// runs as always, in silence; <paramref name="silent"/> asks for that.
/// </summary>
public sealed class Speaker(string data, bool silent = false) : IDisposable
{
    const int MostAlike = 3;
    const double Shortest = .05;

    /// <summary>Seconds in which what gives way would fall silent, and come back from there: after speech, and after a blow, as the next one is near.</summary>
    const float HushTime = .13f, BackTime = .5f, CalmTime = 3;

    /// <summary>Files are read by several threads, and whichever came first opened a sound device of its own.</summary>
    static readonly Lock device = new();

    readonly Dictionary<string, Task<Loaded?>> files = [];
    readonly Dictionary<string, double> started = [];
    readonly List<AudioSource> playing = [], spare = [];
    double time;

    /// <summary>How loud all that isn't speech is at this moment.</summary>
    internal float Hush { get; private set; } = 1;

    /// <summary>How much of that is left to each sound around, as there are so many, and to them and the music beside the own hero.</summary>
    float crowd = 1, besideOwn = 1;

    public Mix Mix { get; } = Mix.Read(Path.Combine(data, "sounds", "mix.json"));

    /// <summary>Hears all that a player hears, also in a silent game: each source again for every picture.</summary>
    public Action<Heard>? Listener { get; set; }

    /// <summary>The herald and the calls of friends are to be understood.</summary>
    internal static bool IsSpeech(string name) =>
        name.StartsWith("announcer/", StringComparison.Ordinal) || name.StartsWith("signals/", StringComparison.Ordinal);

    /// <summary>0 to 1, for all sounds but the music.</summary>
    public float Volume { get; set; } = 1;

    /// <summary>Where the listener is, in units of the world. Sounds with a place get quieter away from here, and come from its side.</summary>
    public Vector2 Ear { get; set; }

    /// <summary>The distance at which a sound is no longer heard, and up to which it is as loud as it gets.</summary>
    public float Far { get; set; } = 24;
    public float Near { get; set; } = 8;

    public bool Has(string name) => FileOf(name) != null;

    /// <summary>Plays a sound once. Too many alike at a time, or too soon after each other, are left out: then it gives null.</summary>
    public AudioSource? Play(string name, float volume = 1, Vector2? place = null, float pitch = 0, SoundKind kind = SoundKind.Screen)
    {
        if (!MayStart(name)) return null;
        int alike = 0;
        foreach (var s in playing) if (s.Clip == name) alike++;
        if (alike >= MostAlike) return null;
        var source = spare.Count > 0 ? spare[^1] : new AudioSource(this) { IsOwned = true };
        if (spare.Count > 0) spare.RemoveAt(spare.Count - 1);
        source.Clip = name;
        source.Volume = volume;
        source.Place = place;
        source.Pitch = pitch;
        source.Loops = false;
        source.Kind = kind;
        source.Play();
        return source;
    }

    /// <summary>Two equal waves at once are one that is twice as loud.</summary>
    internal bool MayStart(string name) => !started.TryGetValue(name, out double last) || time - last >= Shortest;

    /// <summary>Reads files before they are needed.</summary>
    public Task Prepare(params IEnumerable<string> names) => Task.WhenAll([.. names.Select(Read)]);

    string? FileOf(string name)
    {
        foreach (var folder in (string[])[Path.Combine(data, "sounds"), data])
            foreach (var ending in (string[])[".ogg", ".wav"])
                if (Path.Combine(folder, name) + ending is var file && File.Exists(file)) return file;
        return null;
    }

    internal Task<Loaded?> Read(string name)
    {
        if (files.TryGetValue(name, out var task)) return task;
        return files[name] = Task.Run(() =>
        {
            if (FileOf(name) is not { } file) { Console.Error.WriteLine($"There is no sound \"{name}\"."); return null; }
            // Handing a whole song to the sound device takes longer than a picture may.
            try { return silent ? new(Recording.LengthOf(file), null) : Load(Recording.Read(file)); }
            catch (Exception e) when (e is IOException or InvalidDataException or ArgumentException)
            {
                Console.Error.WriteLine($"The sound \"{name}\" can't be read: {e.Message}");
                return null;
            }
        });
    }

    Loaded Load(Recording recording)
    {
        if (silent) return new(recording.Seconds, null);
        try
        {
            lock (device) SoundEffect.Initialize();
            return new(recording.Seconds, new(recording.Samples, recording.Rate, recording.Channels == 2 ? AudioChannels.Stereo : AudioChannels.Mono));
        }
        catch (Exception e) when (e is NoAudioHardwareException or DllNotFoundException or TypeInitializationException)
        {
            if (!silent) Console.Error.WriteLine("There is no sound device: the game stays silent.");
            silent = true;
            return new(recording.Seconds, null);
        }
    }

    internal SoundEffectInstance? Open(Loaded sound)
    {
        try { return silent ? null : sound.Effect?.CreateInstance(); }
        catch (InstancePlayLimitException) { return null; }
    }

    internal void Started(AudioSource source)
    {
        started[source.Clip] = time;
        if (!playing.Contains(source)) playing.Add(source);
        if (Trace.IsOn) Trace.Line($"sound {source.Clip}");
    }

    /// <summary>How loud a place is heard, and from which side.</summary>
    internal (float Volume, float Pan) Hear(Vector2 place)
    {
        var way = place - Ear;
        return (1 - Math.Clamp((way.Length() - Near) / (Far - Near), 0, 1), Math.Clamp(way.X / Far, -.8f, .8f));
    }

    public void Update(float seconds)
    {
        time += seconds;
        MakeRoom(seconds);
        for (int i = playing.Count - 1; i >= 0; i--)
        {
            var source = playing[i];
            source.Update(seconds);
            if (source.IsPlaying) continue;
            playing.RemoveAt(i);
            if (source.IsOwned) spare.Add(source);
        }
    }

    void MakeRoom(float seconds)
    {
        bool isSpoken = false, isOwn = false;
        float around = 0, others = 0;
        foreach (var source in playing)
        {
            if (!source.IsPlaying || source.Kind == SoundKind.Music) continue;
            float power = source.Strength * source.Strength;
            if (source.Kind == SoundKind.Speech) isSpoken = true;
            else if (source.Kind == SoundKind.Around) around += power;
            else others += power;
            isOwn |= source.Kind is SoundKind.Own or SoundKind.Pain;
        }
        Turn(ref crowd, Within(around, Mix.Crowd), BackTime);
        Turn(ref besideOwn, isOwn ? Mix.BesideOwn : 1, CalmTime);
        float share = crowd * besideOwn, hush = Hush;
        Turn(ref hush, isSpoken ? Within(others + around * share * share, Mix.BesideSpeech) : 1, BackTime);
        Hush = hush;

        void Turn(ref float now, float to, float back) => now += Math.Clamp(to - now, -seconds / HushTime, seconds / back);
    }

    /// <summary>By how much all must be softer to be together as loud as one sound at this volume.</summary>
    static float Within(float power, float most) => power > most * most ? most / MathF.Sqrt(power) : 1;

    /// <summary>How much of its strength is heard of a sound of this kind at this moment.</summary>
    internal float ShareOf(SoundKind kind) => kind switch
    {
        SoundKind.Music => Hush * besideOwn, SoundKind.Speech => Volume, SoundKind.Around => Volume * Hush * besideOwn * crowd, _ => Volume * Hush,
    };

    public void Dispose()
    {
        silent = true;
        foreach (var source in playing) source.Stop();
        foreach (var file in files.Values) if (file.IsCompletedSuccessfully) file.Result?.Effect?.Dispose();
    }
}
