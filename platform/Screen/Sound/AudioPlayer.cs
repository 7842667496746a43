namespace Velmora.Screen.Sound;

/// <summary>A sound that has been loaded into the audio device. In a silent game, it has no device.</summary>
sealed record LoadedSound(float Seconds, AudioDevice? Device = null, uint SoundId = 0);

/// <summary>
/// Plays all sounds. Files are in data/sounds and named without extension: <c>app.Sound.Play("ui/SaleSound")</c>.
/// The sounds of a hero are in its folder, such as "heroes/lizi/attack".
/// To stop or fade a sound, or to wait for it, use an <see cref="AudioSource"/>. Without an audio device, the game
/// runs silently.
/// </summary>
/// <param name="silent">plays nothing, even if there is an audio device</param>
/// <param name="openDevice">opens the audio device; by default, the system's default device</param>
public sealed class AudioPlayer(string data, bool silent = false, Func<AudioDevice?>? openDevice = null) : IDisposable
{
    const int MaxEqualSounds = 3;           // maximum number of equal sounds at a time
    const double MinRepeatSeconds = .05;    // minimum seconds between the starts of two equal sounds

    /// <summary>Seconds between two searches for an audio device.</summary>
    const double SearchInterval = 1;

    readonly Dictionary<string, Task<LoadedSound?>> loadedSounds = [];
    readonly Dictionary<string, double> startTimes = [];
    readonly List<AudioSource> playingSources = [];
    readonly Stack<AudioSource> idleSources = new();
    AudioDevice? currentDevice;
    Task<AudioDevice?>? deviceSearch;
    double time, nextSearch;
    bool hasReported;

    public VolumeMix Mix { get; } = VolumeMix.Read(Path.Combine(data, "sounds", "mix.json"));

    /// <summary>
    /// Receives everything that the player hears, even in a silent
    /// game. Called for each source in every rendered frame.
    /// </summary>
    public Action<VoiceSettings>? Listener { get; set; }

    /// <summary>Whether a sound is spoken by the announcer, or is a team mate's signal.</summary>
    internal static bool IsSpeech(string name) =>
        name.StartsWith("announcer/", StringComparison.Ordinal)
        || name.StartsWith("signals/", StringComparison.Ordinal);

    /// <summary>Volume of all sounds except the music, 0 to 1.</summary>
    public float Volume { get; set; } = 1;

    /// <summary>
    /// Position of the listener in the world. Sounds with a position
    /// become quieter with distance, and come from their direction.
    /// </summary>
    public Vector2 ListenerPosition { get; set; }

    /// <summary>The distance beyond which a sound can't be heard.</summary>
    public float MaxDistance { get; set; } = 24;

    /// <summary>The distance up to which a sound has its full volume.</summary>
    public float FullVolumeDistance { get; set; } = 8;

    public bool Has(string name) => FindFile(name) != null;

    /// <summary>
    /// Plays a sound once. Returns null if the same sound has just started, or if too many equal sounds are playing.
    /// </summary>
    public AudioSource? Play(string name, float volume = 1, Vector2? position = null, float pitch = 0,
        SoundKind kind = SoundKind.Screen)
    {
        if (!CanStart(name)) return null;
        int equalSounds = 0;
        foreach (var s in playingSources) if (s.SoundName == name) equalSounds++;
        if (equalSounds >= MaxEqualSounds) return null;
        if (!idleSources.TryPop(out var source)) source = new(this) { IsPooled = true };
        source.SoundName = name;
        source.Volume = volume;
        source.WorldPosition = position;
        source.Pitch = pitch;
        source.Loops = false;
        source.Kind = kind;
        source.Play();
        return source;
    }

    /// <summary>
    /// Whether a sound may start now. If the same sound has just started, both would only sound like a louder one.
    /// </summary>
    internal bool CanStart(string name) => !startTimes.TryGetValue(name, out double lastStart)
        || time - lastStart >= MinRepeatSeconds;

    /// <summary>Loads sounds before they are needed.</summary>
    public Task Prepare(params IEnumerable<string> names) => Task.WhenAll([.. names.Select(GetSound)]);

    string? FindFile(string name)
    {
        foreach (var folder in (string[])[Path.Combine(data, "sounds"), data])
            foreach (var extension in (string[])[".ogg", ".wav"])
            {
                string file = Path.Combine(folder, name) + extension;
                if (File.Exists(file)) return file;
            }
        return null;
    }

    internal Task<LoadedSound?> GetSound(string name)
    {
        if (loadedSounds.TryGetValue(name, out var task)) return task;
        var device = currentDevice;
        // A silent game reads only a few bytes of the file. It waits for them, so
        // that scripts and tests get the same sounds on every machine.
        return loadedSounds[name] = silent ? Task.FromResult(LoadSound(name, null))
            : Task.Run(() => LoadSound(name, device));
    }

    LoadedSound? LoadSound(string name, AudioDevice? device)
    {
        if (FindFile(name) is not { } file)
        {
            Console.Error.WriteLine($"There is no sound \"{name}\".");
            return null;
        }
        try
        {
            if (device == null) return new(DecodedSound.GetSeconds(file));
            var recording = DecodedSound.Read(file);
            return new(recording.Seconds, device, device.LoadSound(recording));
        }
        catch (Exception e) when (e is IOException or InvalidDataException or ArgumentException)
        {
            Console.Error.WriteLine($"The sound \"{name}\" can't be read: {e.Message}");
            return null;
        }
    }

    internal void RegisterStart(AudioSource source)
    {
        startTimes[source.SoundName] = time;
        if (!playingSources.Contains(source)) playingSources.Add(source);
        if (Trace.IsOn) Trace.WriteLine($"sound {source.SoundName}");
    }

    /// <summary>Returns how loud a position is heard, and from which side.</summary>
    internal (float Volume, float Pan) GetVolumeAndPan(Vector2 position)
    {
        var offset = position - ListenerPosition;
        float loss = (offset.Length() - FullVolumeDistance) / (MaxDistance - FullVolumeDistance);
        return (1 - Math.Clamp(loss, 0, 1), Math.Clamp(offset.X / MaxDistance, -.8f, .8f));
    }

    /// <summary>Returns the current volume of a kind of sound, including the player's settings.</summary>
    internal float GetVolume(SoundKind kind) => Mix.GetVolume(kind) * (kind == SoundKind.Music ? 1 : Volume);

    public void Update(float seconds)
    {
        time += seconds;
        if (!silent) UpdateDevice();
        Mix.Update(playingSources, seconds, Volume);
        for (int i = playingSources.Count - 1; i >= 0; i--)
        {
            var source = playingSources[i];
            source.Update(seconds);
            if (source.IsPlaying) continue;
            playingSources.RemoveAt(i);
            if (source.IsPooled) idleSources.Push(source);
        }
    }

    /// <summary>
    /// Finds another device if there is none, or if the current device has been removed,
    /// such as headphones. Sounds that are playing continue on the new device.
    /// </summary>
    void UpdateDevice()
    {
        if (deviceSearch is { IsCompleted: true })
        {
            if (deviceSearch.Result is { } newDevice) SwitchDevice(newDevice);
            else if (currentDevice == null && !hasReported)
                Console.Error.WriteLine("There is no sound device: the game is silent until there is one.");
            hasReported = true;                         // only the first search reports that there is no device
            deviceSearch = null;
        }
        if (deviceSearch != null || time < nextSearch || currentDevice is { IsCurrentDevice: true }) return;
        nextSearch = time + SearchInterval;
        deviceSearch = Task.Run(openDevice ?? AudioDevice.OpenDefault);
    }

    void SwitchDevice(AudioDevice newDevice)
    {
        currentDevice?.Dispose();
        currentDevice = newDevice;
        string[] names = [.. loadedSounds.Keys];
        loadedSounds.Clear();
        Prepare(names);
        foreach (var source in playingSources) if (source.IsPlaying) source.SwitchDevice();
    }

    public void Dispose()
    {
        silent = true;                                  // from now on, no sounds and no search for a device
        foreach (var source in playingSources) source.Stop();
        currentDevice?.Dispose();
        deviceSearch?.ContinueWith(static search => search.Result?.Dispose());
    }
}
