namespace Velmora.Screen.Sound;

/// <summary>What comes out of a source from now on.</summary>
public readonly record struct Heard(AudioSource Source, float Volume, float Pan, float Pitch, bool Ends = false);

/// <summary>A place that plays one sound at a time: a hero's throat, the music player. Starting another sound ends the first.</summary>
public sealed class AudioSource(Speaker speaker)
{
    uint voice;
    Task<Loaded?>? file;
    Loaded? sound;
    float at, fade = 1, fadeSpeed;

    /// <summary>Name of the sound, as "heroes/dianmao/attack".</summary>
    public string Clip { get; set; } = "";
    public float Volume { get; set; } = 1;

    /// <summary>−1 to 1: octaves up or down.</summary>
    public float Pitch { get; set; }
    public float Pan { get; set; }
    public bool Loops { get; set; }

    /// <summary>Where it comes from in the world; null: from everywhere.</summary>
    public Vector2? Place { get; set; }

    /// <summary>Whatever is said is speech by itself.</summary>
    public SoundKind Kind { get; set; }
    public bool IsPlaying { get; private set; }

    /// <summary>How loud it is where the listener stands, whatever he has set and whatever else he hears.</summary>
    internal float Strength => Volume * fade * speaker.Mix[Kind] * (Place is { } place && !ConcernsHim ? speaker.Hear(place).Volume : 1);

    /// <summary>From afar, too.</summary>
    bool ConcernsHim => Kind is SoundKind.Own or SoundKind.Pain;

    /// <summary>Made by the speaker for one sound, which takes it back.</summary>
    internal bool IsOwned { get; init; }

    public void Play()
    {
        if (Clip != "" && !speaker.MayStart(Clip)) return;
        Stop();
        if (Clip == "") return;
        if (Speaker.IsSpeech(Clip)) Kind = SoundKind.Speech;
        file = speaker.Read(Clip);
        IsPlaying = true;
        at = 0;
        fade = 1;
        fadeSpeed = 0;
        sound = null;
        speaker.Started(this);
        if (file.IsCompleted) Begin();
    }

    public void Stop()
    {
        if (IsPlaying && sound != null) speaker.Listener?.Invoke(new(this, 0, 0, 0, Ends: true));
        IsPlaying = false;
        if (voice != 0) sound!.Output!.Stop(voice);
        voice = 0;
    }

    /// <summary>There is another device: it goes on there, from where it is by then.</summary>
    internal void Move()
    {
        voice = 0;
        file = speaker.Read(Clip);
    }

    /// <summary>Gets quieter over this time, then stops.</summary>
    public void Fade(float seconds) => fadeSpeed = 1 / Math.Max(seconds, .01f);

    // Files are read beside the game: a sound that is not there yet starts with the next picture that finds it.
    void Begin()
    {
        (sound, file) = (file!.Result, null);
        if (sound == null)
        {
            IsPlaying = false;
            return;
        }
        if (sound.Output != null) voice = sound.Output.Start(sound.Kept, Now, at);
        speaker.Listener?.Invoke(Now);
    }

    Heard Now => new(this, Math.Clamp(Strength * speaker.ShareOf(Kind), 0, 1), Place is { } place ? speaker.Hear(place).Pan : Pan, Math.Clamp(Pitch, -1, 1));

    void Set()
    {
        if (voice != 0) sound!.Output!.Set(voice, Now);
        speaker.Listener?.Invoke(Now);
    }

    internal void Update(float seconds)
    {
        if (!IsPlaying) return;
        fade -= fadeSpeed * seconds;
        if (sound != null) at += seconds * MathF.Pow(2, Pitch);
        if (fade <= 0 || at >= sound?.Seconds && !Loops) Stop();
        else if (file is { IsCompleted: true }) Begin();
        else if (sound != null) Set();
    }
}
