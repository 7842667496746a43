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

    /// <summary>
    /// While somebody speaks, all the others together are as loud as one sound at this volume: a great fight gives way, a quiet garden
    /// needn't. And the seconds in which they would fall silent, and come back from there.
    /// </summary>
    const float Beside = .85f, HushTime = .13f, BackTime = .5f;

    /// <summary>Files are read by several threads, and whichever came first opened a sound device of its own.</summary>
    static readonly Lock device = new();

    readonly Dictionary<string, Task<Loaded?>> files = [];
    readonly Dictionary<string, double> started = [];
    readonly List<AudioSource> playing = [], spare = [];
    double time;

    /// <summary>How loud all that isn't speech is at this moment.</summary>
    internal float Hush { get; private set; } = 1;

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
    public AudioSource? Play(string name, float volume = 1, Vector2? place = null, float pitch = 0)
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
        source.Play();
        return source;
    }

    /// <summary>Two equal waves at once are one that is twice as loud.</summary>
    internal bool MayStart(string name) => !started.TryGetValue(name, out double last) || time - last >= Shortest;

    /// <summary>Reads files before they are needed.</summary>
    public void Prepare(params IEnumerable<string> names)
    {
        foreach (var name in names) Read(name);
    }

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
        Hush += Math.Clamp(RoomBesideSpeech() - Hush, -seconds / HushTime, seconds / BackTime);
        for (int i = playing.Count - 1; i >= 0; i--)
        {
            var source = playing[i];
            source.Update(seconds);
            if (source.IsPlaying) continue;
            playing.RemoveAt(i);
            if (source.IsOwned) spare.Add(source);
        }
    }

    /// <summary>How much of its volume is left to all that isn't speech.</summary>
    float RoomBesideSpeech()
    {
        bool isSpoken = false;
        float power = 0;
        foreach (var source in playing)
            if (source is { IsPlaying: true, IsSpeech: true }) isSpoken = true;
            else if (source is { IsPlaying: true, IsMusic: false }) power += source.Strength * source.Strength;
        return isSpoken && power > 0 ? Math.Min(1, Beside / MathF.Sqrt(power)) : 1;
    }

    public void Dispose()
    {
        silent = true;
        foreach (var source in playing) source.Stop();
        foreach (var file in files.Values) if (file.IsCompletedSuccessfully) file.Result?.Effect?.Dispose();
    }
}
