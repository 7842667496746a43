using Velmora.Screen.Sound;

namespace Velmora.Client.Core;

/// <summary>
/// Plays the music: one playlist in the lobby, silence while a match begins, then another playlist for the fight.
/// Events start and stop the music. The menu and the match each have an instance of this class. During a match both
/// exist, so only the newest one plays battle music.
/// </summary>
public sealed class LoopPlaybackClip : Component
{
    const float MaxVolume = .3f;

    /// <summary>
    /// Seconds of the fade-out when a track is interrupted. The fade continues even if the scene closes.
    /// </summary>
    const float FadeTime = 1.5f;

    static readonly PerGame<List<LoopPlaybackClip>> instances = new(static () => []);

    IReadOnlyList<string> clips = [];

    /// <summary>Index of the track that must start next; -1 while a track plays, or if the music is off.</summary>
    int playIndex;
    int lastPlayedIndex = -1;

    /// <summary>Whether the music has stopped, so that no other track starts.</summary>
    bool isBgmStop;

    /// <summary>The volume of the music.</summary>
    float musicValue;

    public IReadOnlyList<string> LobbyBgmClips { get; init; } = ["music/lobby"];
    public IReadOnlyList<string> BattleBgmClips { get; init; } = ["music/battle", "music/battle_tense"];
    public AudioSource audioSource { get; private set; } = null!;

    protected override void OnCreate()
    {
        audioSource = CreateSource();
        clips = LobbyBgmClips;
        instances.Value.Add(this);
        // Unlike OnUpdate, this also runs while a match hides the menu.
        App.Scheduler.Every(this, 0, ContinuePlaylist);
        Node.Attach(new Listener(EventTypeName.MUSIC_VALUE_SLIDER, OnMusicValue));
        Node.Attach(new Listener(EventTypeName.MUSIC_BATTLE_TOGGLE, OnBattle));
        Node.Attach(new Listener(EventTypeName.MUSIC_STOP, OnStop));
    }

    AudioSource CreateSource() => new(App.Sound) { Kind = SoundKind.Music, Volume = musicValue };

    protected override void OnDestroy()
    {
        instances.Value.Remove(this);
        FadeOut();
    }

    void FadeOut()
    {
        if (!audioSource.IsPlaying) return;
        audioSource.FadeOut(FadeTime);
        audioSource = CreateSource();
    }

    void ContinuePlaylist()
    {
        if (playIndex >= 0 && playIndex < clips.Count && audioSource.Volume > 0)
        {
            audioSource.Volume = musicValue;
            audioSource.SoundName = clips[playIndex];
            audioSource.Play();
            lastPlayedIndex = playIndex;
            playIndex = -1;
        }
        if (!isBgmStop && playIndex < 0 && !audioSource.IsPlaying)
            playIndex = lastPlayedIndex + 1 < clips.Count ? lastPlayedIndex + 1 : 0;
    }

    void OnMusicValue(UEvent evt)
    {
        if (evt.eventParams is FloatData data) audioSource.Volume = musicValue = data.value * MaxVolume;
    }

    void OnBattle(UEvent evt)
    {
        OnStop(evt);
        if (instances.Value[^1] != this) return;
        clips = BattleBgmClips;
        playIndex = 0;
        isBgmStop = false;
    }

    void OnStop(UEvent evt)
    {
        playIndex = -1;
        isBgmStop = true;
        FadeOut();
    }
}
