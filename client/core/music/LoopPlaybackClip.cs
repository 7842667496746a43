using Velmora.Screen.Sound;

namespace Velmora.Client.Core;

/// <summary>
/// The music: one playlist in the lobby, another from the moment a match begins in earnest, silence in between, and the lobby's again
/// over the results. It listens to the bus; nobody calls it. The menu stays below a match, and so does its music: of several, only the
/// newest plays the battle.
/// </summary>
public sealed class LoopPlaybackClip : Component
{
    const float Loudest = .3f;

    /// <summary>Seconds in which a tune dies away. It does so by itself, also when its scene has ended.</summary>
    const float Dying = 1.5f;

    static readonly PerGame<List<LoopPlaybackClip>> all = new(static () => []);

    /// <summary>The last tune that was left: home goes on with the one that began over the results.</summary>
    static readonly PerGame<AudioSource?> left = new();

    IReadOnlyList<string> clips = [];
    int playIndex, playAfter = -1;
    bool isBgmStop;
    float musicValue;

    public IReadOnlyList<string> LobbyBgmClips { get; init; } = ["music/lobby"];
    public IReadOnlyList<string> BattleBgmClips { get; init; } = ["music/battle", "music/battle_tense"];
    public IReadOnlyList<string> ResultBgmClips { get; init; } = ["music/lobby"];
    public AudioSource audioSource { get; private set; } = null!;

    protected override void OnCreate()
    {
        audioSource = New();
        clips = LobbyBgmClips;
        all.Value.Add(this);
        Node.Attach(new Listener(EventTypeName.MUSIC_VALUE_SLIDER, OnMusicValue));
        Node.Attach(new Listener(EventTypeName.MUSIC_BATTLE_TOGGLE, _ => Change(BattleBgmClips)));
        Node.Attach(new Listener(EventTypeName.MUSIC_RESULT_TOGGLE, _ => Change(ResultBgmClips)));
        Node.Attach(new Listener(EventTypeName.MUSIC_STOP, _ => Stop()));
    }

    AudioSource New() => new(App.Sound) { Kind = SoundKind.Music, Volume = musicValue };

    protected override void OnDestroy()
    {
        all.Value.Remove(this);
        Leave();
    }

    protected override void OnUpdate(float time)
    {
        if (playIndex >= 0 && playIndex < clips.Count && audioSource.Volume > 0)
        {
            Begin(clips[playIndex]);
            (playAfter, playIndex) = (playIndex, -1);
        }
        if (!isBgmStop && playIndex < 0 && !audioSource.IsPlaying) playIndex = playAfter + 1 < clips.Count ? playAfter + 1 : 0;
    }

    void Begin(string clip)
    {
        if (left.Value is { IsPlaying: true } before && before.Clip == clip)
        {
            (audioSource, left.Value) = (before, null);
            before.Volume = musicValue;
            before.Return(Dying);
            return;
        }
        audioSource.Clip = clip;
        audioSource.Play();
    }

    void OnMusicValue(UEvent evt)
    {
        if (evt.eventParams is not FloatData data) return;
        audioSource.Volume = musicValue = data.value * Loudest;
        if (left.Value is { } before) before.Volume = musicValue;
    }

    void Change(IReadOnlyList<string> list)
    {
        Stop();
        if (all.Value[^1] == this) (clips, playIndex, isBgmStop) = (list, 0, false);
    }

    void Stop()
    {
        (playIndex, isBgmStop) = (-1, true);
        Leave();
    }

    void Leave()
    {
        if (!audioSource.IsPlaying) return;
        audioSource.Fade(Dying);
        left.Value = audioSource;
        audioSource = New();
    }
}
