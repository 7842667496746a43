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

/// <summary>How loud each kind of sound is, as a share of what its file has. <c>velmora sound listen</c> measures what comes of it.</summary>
public sealed class Mix
{
    readonly float[] shares = [.. Enum.GetValues<SoundKind>().Select(static _ => 1f)];

    public float this[SoundKind kind] => shares[(int)kind];

    /// <summary>However great the fight around is, all of it together is no louder than one sound at this volume.</summary>
    public float Crowd { get; private set; } = 1;

    /// <summary>What is left to it, and to the music, while the own hero strikes or is struck.</summary>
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
}
