using Velmora.Screen.Sound;

namespace Velmora.Client.Core;

/// <summary>
/// The music: one playlist in the lobby, another from the moment a match begins in earnest, silence in between. It listens
/// to the bus; nobody calls it. The menu stays below a match, and so does its music: of several, only the newest plays the
/// battle.
/// </summary>
public sealed class LoopPlaybackClip : Component
{
    const float Loudest = .3f;

    /// <summary>Seconds in which a tune dies away that is left in its middle. It does so by itself, also when its scene has ended.</summary>
    const float Dying = 1.5f;

    static readonly PerGame<List<LoopPlaybackClip>> all = new(static () => []);

    IReadOnlyList<string> clips = [];
    int playIndex, playAfter = -1;
    bool isBgmStop;
    float musicValue;

    public IReadOnlyList<string> LobbyBgmClips { get; init; } = ["music/lobby"];
    public IReadOnlyList<string> BattleBgmClips { get; init; } = ["music/battle", "music/battle_tense"];
    public AudioSource audioSource { get; private set; } = null!;

    protected override void OnCreate()
    {
        audioSource = New();
        clips = LobbyBgmClips;
        all.Value.Add(this);
        App.Calls.Every(this, 0, PlayOn);                       // also below a match, whose players choose their heroes first
        Node.Attach(new Listener(EventTypeName.MUSIC_VALUE_SLIDER, OnMusicValue));
        Node.Attach(new Listener(EventTypeName.MUSIC_BATTLE_TOGGLE, OnBattle));
        Node.Attach(new Listener(EventTypeName.MUSIC_STOP, OnStop));
    }

    AudioSource New() => new(App.Sound) { Kind = SoundKind.Music, Volume = musicValue };

    protected override void OnDestroy()
    {
        all.Value.Remove(this);
        Leave();
    }

    void Leave()
    {
        if (!audioSource.IsPlaying) return;
        audioSource.Fade(Dying);
        audioSource = New();
    }

    void PlayOn()
    {
        if (playIndex >= 0 && playIndex < clips.Count && audioSource.Volume > 0)
        {
            (audioSource.Volume, audioSource.Clip) = (musicValue, clips[playIndex]);
            audioSource.Play();
            (playAfter, playIndex) = (playIndex, -1);
        }
        if (!isBgmStop && playIndex < 0 && !audioSource.IsPlaying) playIndex = playAfter + 1 < clips.Count ? playAfter + 1 : 0;
    }

    void OnMusicValue(UEvent evt)
    {
        if (evt.eventParams is FloatData data) audioSource.Volume = musicValue = data.value * Loudest;
    }

    void OnBattle(UEvent evt)
    {
        OnStop(evt);
        if (all.Value[^1] == this) (clips, playIndex, isBgmStop) = (BattleBgmClips, 0, false);
    }

    void OnStop(UEvent evt)
    {
        (playIndex, isBgmStop) = (-1, true);
        Leave();
    }
}
