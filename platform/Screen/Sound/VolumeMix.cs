using System.Text.Json;

namespace Velmora.Screen.Sound;

/// <summary>A sound's meaning for the player, which determines its volume.</summary>
public enum SoundKind
{
    /// <summary>
    /// Buttons, news and everything else that only this player hears, and the falls of heroes and buildings.
    /// </summary>
    Screen,

    /// <summary>Actions of other units among themselves.</summary>
    Around,

    /// <summary>Actions of the player's own hero.</summary>
    Own,

    /// <summary>Damage and effects that the player's own hero receives.</summary>
    Pain,

    /// <summary>The announcer and the signals of team mates. They have to be understood.</summary>
    Speech,
    Music,
}

/// <summary>
/// The volume of each kind of sound, as a share of the volume in its file. Some sounds are lowered
/// while others play. <c>velmora sound listen</c> measures the result.
/// </summary>
public sealed class VolumeMix
{
    const float FadeOutTime = .05f;         // seconds in which a sound is lowered to silence
    const float FadeInTime = .5f;           // seconds in which a sound returns to its volume after speech
    const float CombatFadeInTime = 3;       // seconds in which a sound returns to its volume after a blow

    /// <summary>
    /// Seconds after a blow before other sounds fade in. Without this delay, they would become louder between two
    /// blows.
    /// </summary>
    const float BlowInterval = 1.2f;

    readonly float[] shares = [.. Enum.GetValues<SoundKind>().Select(static _ => 1f)];

    public float this[SoundKind kind] => shares[(int)kind];

    /// <summary>Limit for all surrounding sounds together: as loud as one sound at this volume.</summary>
    public float Crowd { get; private set; } = 1;

    /// <summary>
    /// Volume of the surrounding sounds and the music while the player's hero strikes or is struck, or somebody speaks.
    /// </summary>
    public float BesideOwn { get; private set; } = 1;

    /// <summary>
    /// Limit for all other sounds together while somebody speaks: as
    /// loud as one sound at this volume. Quieter ones aren't lowered.
    /// </summary>
    public float BesideSpeech { get; private set; } = .85f;

    /// <summary>Reads the volumes from a file. If there is none, no sound is lowered.</summary>
    public static VolumeMix Read(string path)
    {
        var mix = new VolumeMix();
        if (!File.Exists(path)) return mix;
        var options = new JsonDocumentOptions { CommentHandling = JsonCommentHandling.Skip };
        using var file = JsonDocument.Parse(File.ReadAllText(path), options);
        foreach (var row in file.RootElement.EnumerateObject())
        {
            if (!row.Value.TryGetSingle(out float share) || share is < 0 or > 1)
                throw new FormatException($"{row.Name} must be from 0 to 1");
            if (row.Name == nameof(Crowd)) mix.Crowd = share;
            else if (row.Name == nameof(BesideOwn)) mix.BesideOwn = share;
            else if (row.Name == nameof(BesideSpeech)) mix.BesideSpeech = share;
            else if (Enum.TryParse(row.Name, out SoundKind kind)) mix.shares[(int)kind] = share;
            else
            {
                string kinds = string.Join(", ", Enum.GetNames<SoundKind>());
                throw new FormatException($"there is no kind of sound {row.Name}; there are {kinds}");
            }
        }
        return mix;
    }

    // Current factors by which sounds are lowered. They change gradually.
    float speechShare = 1;      // for all sounds except speech, while somebody speaks
    float crowdShare = 1;       // for surrounding sounds, if there are many
    float combatShare = 1;      // for surrounding sounds and the music, while the player's hero fights

    /// <summary>Seconds until surrounding sounds and the music fade in after a blow or speech.</summary>
    float combatSeconds;

    /// <summary>Adjusts the volumes to the sounds that are playing.</summary>
    /// <param name="volume">
    /// volume of all sounds except the music; if it is 0, the player only hears the music, which must not be lowered
    /// then
    /// </param>
    internal void Update(List<AudioSource> sources, float seconds, float volume)
    {
        bool isSpoken = false;
        float surroundingPower = 0, otherPower = 0;
        combatSeconds -= seconds;
        foreach (var source in sources)
        {
            if (!source.IsPlaying || volume == 0 || source.Kind == SoundKind.Music) continue;
            float power = source.Strength * source.Strength;
            if (source.Kind == SoundKind.Speech) isSpoken = true;
            else if (source.Kind == SoundKind.Around) surroundingPower += power;
            else otherPower += power;
            if (source.Kind is SoundKind.Own or SoundKind.Pain or SoundKind.Speech) combatSeconds = BlowInterval;
        }
        Fade(ref crowdShare, GetLimitFactor(surroundingPower, Crowd), FadeInTime);
        Fade(ref combatShare, combatSeconds > 0 ? BesideOwn : 1, CombatFadeInTime);
        float share = crowdShare * combatShare;
        Fade(ref speechShare, isSpoken ? GetLimitFactor(otherPower + surroundingPower * share * share, BesideSpeech)
            : 1, FadeInTime);

        void Fade(ref float factor, float target, float fadeInTime) =>
            factor += Math.Clamp(target - factor, -seconds / FadeOutTime, seconds / fadeInTime);
    }

    /// <summary>Returns the factor that makes several sounds together as loud as one at this volume.</summary>
    static float GetLimitFactor(float power, float max) => power > max * max ? max / MathF.Sqrt(power) : 1;

    /// <summary>Returns the current volume of a kind of sound, which may be lowered while other sounds play.</summary>
    internal float GetVolume(SoundKind kind) => kind switch
    {
        SoundKind.Speech => 1,
        SoundKind.Music => speechShare * combatShare,
        SoundKind.Around => speechShare * combatShare * crowdShare,
        _ => speechShare,
    };
}
