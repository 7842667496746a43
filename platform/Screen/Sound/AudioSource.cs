namespace Velmora.Screen.Sound;

/// <summary>The settings with which a source plays until it gets new ones.</summary>
/// <param name="HasStopped">whether the source has stopped</param>
public readonly record struct VoiceSettings(
    AudioSource Source, float Volume, float Pan, float Pitch, bool HasStopped = false);

/// <summary>
/// A source that plays one sound at a time, such as a hero's voice or the music. A new sound ends the previous one.
/// </summary>
public sealed class AudioSource(AudioPlayer player)
{
    uint voice;
    Task<LoadedSound?>? pendingSound;
    LoadedSound? sound;
    float position, fade = 1, fadeSpeed;

    /// <summary>Name of the sound, such as "heroes/dianmao/attack".</summary>
    public string SoundName { get; set; } = "";
    public float Volume { get; set; } = 1;

    /// <summary>Pitch change in octaves, −1 to 1.</summary>
    public float Pitch { get; set; }
    public float Pan { get; set; }
    public bool Loops { get; set; }

    /// <summary>The position in the world. Null: the sound comes from everywhere.</summary>
    public Vector2? WorldPosition { get; set; }

    /// <summary>The kind of sound. Speech is recognised by the name of the sound.</summary>
    public SoundKind Kind { get; set; }
    public bool IsPlaying { get; private set; }

    /// <summary>
    /// The volume at the listener's position. The player's settings and the effects of other sounds aren't included.
    /// </summary>
    internal float Strength => Volume * fade * player.Mix[Kind]
        * (WorldPosition is { } place && !ConcernsOwnHero ? player.GetVolumeAndPan(place).Volume : 1);

    /// <summary>Whether the sound belongs to the player's hero, so that it is heard from any distance.</summary>
    bool ConcernsOwnHero => Kind is SoundKind.Own or SoundKind.Pain;

    /// <summary>Whether the player created this source for a single sound, and reuses it when the sound ends.</summary>
    internal bool IsPooled { get; init; }

    public void Play()
    {
        if (SoundName != "" && !player.CanStart(SoundName)) return;
        Stop();
        if (SoundName == "") return;
        if (AudioPlayer.IsSpeech(SoundName)) Kind = SoundKind.Speech;
        pendingSound = player.GetSound(SoundName);
        IsPlaying = true;
        position = 0;
        fade = 1;
        fadeSpeed = 0;
        sound = null;
        player.RegisterStart(this);
        if (pendingSound.IsCompleted) StartVoice();
    }

    public void Stop()
    {
        if (IsPlaying && sound != null) player.Listener?.Invoke(new(this, 0, 0, 0, HasStopped: true));
        IsPlaying = false;
        if (voice != 0) sound!.Device!.Stop(voice);
        voice = 0;
    }

    /// <summary>Continues on another audio device, at the position that the sound has reached.</summary>
    internal void SwitchDevice()
    {
        voice = 0;
        pendingSound = player.GetSound(SoundName);
    }

    /// <summary>Fades out over this time, then stops.</summary>
    public void FadeOut(float seconds) => fadeSpeed = 1 / Math.Max(seconds, .01f);

    // Called when the file has been read, which happens on another thread: at once, or in a later rendered frame.
    void StartVoice()
    {
        sound = pendingSound!.Result;
        pendingSound = null;
        if (sound == null)
        {
            IsPlaying = false;
            return;
        }
        if (sound.Device != null) voice = sound.Device.Start(sound.SoundId, CurrentSettings, position);
        player.Listener?.Invoke(CurrentSettings);
    }

    VoiceSettings CurrentSettings
    {
        get
        {
            float volume = Math.Clamp(Strength * player.GetVolume(Kind), 0, 1);
            float pan = WorldPosition is { } place ? player.GetVolumeAndPan(place).Pan : Pan;
            return new(this, volume, pan, Math.Clamp(Pitch, -1, 1));
        }
    }

    void UpdateVoice()
    {
        if (voice != 0) sound!.Device!.UpdateVoice(voice, CurrentSettings);
        player.Listener?.Invoke(CurrentSettings);
    }

    internal void Update(float seconds)
    {
        if (!IsPlaying) return;
        fade -= fadeSpeed * seconds;
        if (sound != null) position += seconds * MathF.Pow(2, Pitch);
        if (fade <= 0 || position >= sound?.Seconds && !Loops) Stop();
        else if (pendingSound is { IsCompleted: true }) StartVoice();
        else if (sound != null) UpdateVoice();
    }
}
