namespace Velmora.Screen.Sound;

/// <summary>A sound in the hands of the sound device; none has it in a silent game.</summary>
sealed record Loaded(float Seconds, Output? Output = null, uint Kept = 0);

/// <summary>
/// All that is heard. Files lie in data/sounds and are named without their ending: <c>app.Sound.Play("ui/SaleSound")</c>.
/// What belongs to a thing lies beside it and is named from the top: "heroes/lizi/attack".
/// Whoever needs to stop, fade or wait for a sound keeps an <see cref="AudioSource"/>. Without a sound device everything
/// runs as always, in silence; <paramref name="silent"/> asks for that.
/// </summary>
/// <param name="find">looks for the sound device; usually the machine's</param>
public sealed class Speaker(string data, bool silent = false, Func<Output?>? find = null) : IDisposable
{
    const int MostAlike = 3;
    const double Shortest = .05;

    /// <summary>Seconds between two looks whether there is a device.</summary>
    const double LooksEvery = 1;

    readonly Dictionary<string, Task<Loaded?>> files = [];
    readonly Dictionary<string, double> started = [];
    readonly List<AudioSource> playing = [], spare = [];
    Output? output;
    Task<Output?>? looking;
    double time, lookAgain;
    bool hasComplained;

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
        var to = output;
        // A silent game reads no more than a few bytes, and hears the same on every machine: whatever still waited would take the place of others.
        return files[name] = silent ? Task.FromResult(Load(name, null)) : Task.Run(() => Load(name, to));
    }

    Loaded? Load(string name, Output? to)
    {
        if (FileOf(name) is not { } file) { Console.Error.WriteLine($"There is no sound \"{name}\"."); return null; }
        try
        {
            if (to == null) return new(Recording.LengthOf(file));
            var recording = Recording.Read(file);
            return new(recording.Seconds, to, to.Keep(recording));
        }
        catch (Exception e) when (e is IOException or InvalidDataException or ArgumentException)
        {
            Console.Error.WriteLine($"The sound \"{name}\" can't be read: {e.Message}");
            return null;
        }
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

    /// <summary>How much of its strength is heard of a sound of this kind at this moment.</summary>
    internal float ShareOf(SoundKind kind) => Mix.ShareOf(kind) * (kind == SoundKind.Music ? 1 : Volume);

    public void Update(float seconds)
    {
        time += seconds;
        if (!silent) KeepDevice();
        Mix.Follow(playing, seconds, Volume);
        for (int i = playing.Count - 1; i >= 0; i--)
        {
            var source = playing[i];
            source.Update(seconds);
            if (source.IsPlaying) continue;
            playing.RemoveAt(i);
            if (source.IsOwned) spare.Add(source);
        }
    }

    /// <summary>Headphones are pulled, a device is switched off or comes late: whatever plays then goes on where it can be heard.</summary>
    void KeepDevice()
    {
        if (looking is { IsCompleted: true })
        {
            if (looking.Result is { } found) Take(found);
            else if (output == null && !hasComplained) Console.Error.WriteLine("There is no sound device: the game is silent until there is one.");
            (hasComplained, looking) = (true, null);
        }
        if (looking != null || time < lookAgain || output is { IsRight: true }) return;
        lookAgain = time + LooksEvery;
        looking = Task.Run(find ?? Output.OfMachine);
    }

    void Take(Output found)
    {
        output?.Dispose();
        output = found;
        string[] known = [.. files.Keys];
        files.Clear();
        Prepare(known);
        foreach (var source in playing) if (source.IsPlaying) source.Move();
    }

    public void Dispose()
    {
        silent = true;
        foreach (var source in playing) source.Stop();
        output?.Dispose();
        looking?.ContinueWith(static late => late.Result?.Dispose());
    }
}
