using System.Text.Json;

namespace Velmora.Screen.Sound;

/// <summary>What a sound is to who hears it.</summary>
public enum SoundKind
{
    /// <summary>Buttons, news and whatever else is for him alone.</summary>
    Screen,

    /// <summary>What others do to each other.</summary>
    Around,

    /// <summary>What his own hero does.</summary>
    Own,

    /// <summary>What is done to his own hero.</summary>
    Pain,

    /// <summary>The herald and the calls of friends: to be understood.</summary>
    Speech,
    Music,
}

/// <summary>
/// How loud each kind of sound is, as a share of what its file has, and which gives way to which. <c>velmora sound listen</c> measures what
/// comes of it.
/// </summary>
public sealed class Mix
{
    /// <summary>Seconds in which what gives way would fall silent, and come back from there: after speech, and after a blow.</summary>
    const float HushTime = .05f, BackTime = .5f, CalmTime = 3;

    /// <summary>So long after a blow another one may come: what gives way waits for it, or it would swell between any two.</summary>
    const float NextBlow = 1.2f;

    readonly float[] shares = [.. Enum.GetValues<SoundKind>().Select(static _ => 1f)];

    public float this[SoundKind kind] => shares[(int)kind];

    /// <summary>However great the fight around is, all of it together is no louder than one sound at this volume.</summary>
    public float Crowd { get; private set; } = 1;

    /// <summary>What is left to it, and to the music, while the own hero strikes or is struck, or somebody speaks.</summary>
    public float BesideOwn { get; private set; } = 1;

    /// <summary>While somebody speaks, all the others together are as loud as one sound at this volume: a quiet garden needn't give way.</summary>
    public float BesideSpeech { get; private set; } = .85f;

    /// <summary>Where there is no such file, everything is as loud as its own.</summary>
    public static Mix Read(string path)
    {
        var mix = new Mix();
        if (!File.Exists(path)) return mix;
        using var file = JsonDocument.Parse(File.ReadAllText(path), new() { CommentHandling = JsonCommentHandling.Skip });
        foreach (var row in file.RootElement.EnumerateObject())
        {
            if (!row.Value.TryGetSingle(out float share) || share is < 0 or > 1) throw new FormatException($"{row.Name} is a share from 0 to 1");
            if (row.Name == nameof(Crowd)) mix.Crowd = share;
            else if (row.Name == nameof(BesideOwn)) mix.BesideOwn = share;
            else if (row.Name == nameof(BesideSpeech)) mix.BesideSpeech = share;
            else if (Enum.TryParse(row.Name, out SoundKind kind)) mix.shares[(int)kind] = share;
            else throw new FormatException($"there is no kind of sound {row.Name}; there are {string.Join(", ", Enum.GetNames<SoundKind>())}");
        }
        return mix;
    }

    /// <summary>What is left of all that isn't speech, of each sound around because there are so many, and of them and the music beside the own hero.</summary>
    float hush = 1, crowd = 1, besideOwn = 1;

    /// <summary>Seconds until the own hero has been quiet for long.</summary>
    float busy;

    /// <summary>Goes by what plays now.</summary>
    /// <param name="volume">of all but the music: what nobody hears makes nothing softer</param>
    internal void Follow(List<AudioSource> playing, float seconds, float volume)
    {
        bool isSpoken = false;
        float around = 0, others = 0;
        busy -= seconds;
        foreach (var source in playing)
        {
            if (!source.IsPlaying || volume == 0 || source.Kind == SoundKind.Music) continue;
            float power = source.Strength * source.Strength;
            if (source.Kind == SoundKind.Speech) isSpoken = true;
            else if (source.Kind == SoundKind.Around) around += power;
            else others += power;
            if (source.Kind is SoundKind.Own or SoundKind.Pain or SoundKind.Speech) busy = NextBlow;
        }
        Turn(ref crowd, Within(around, Crowd), BackTime);
        Turn(ref besideOwn, busy > 0 ? BesideOwn : 1, CalmTime);
        float share = crowd * besideOwn;
        Turn(ref hush, isSpoken ? Within(others + around * share * share, BesideSpeech) : 1, BackTime);

        void Turn(ref float now, float to, float back) => now += Math.Clamp(to - now, -seconds / HushTime, seconds / back);
    }

    /// <summary>By how much all must be softer to be together as loud as one sound at this volume.</summary>
    static float Within(float power, float most) => power > most * most ? most / MathF.Sqrt(power) : 1;

    /// <summary>What the others leave to a sound of this kind at this moment.</summary>
    internal float ShareOf(SoundKind kind) => kind switch
    {
        SoundKind.Speech => 1, SoundKind.Music => hush * besideOwn, SoundKind.Around => hush * besideOwn * crowd, _ => hush,
    };
}
