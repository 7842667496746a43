using Velmora.Screen.Motion;
using Velmora.Screen.Sound;

namespace Velmora.Client.Core;

/// <summary>Plays one of several sounds, chosen at random.</summary>
public sealed class SoundFeedback : Feedback
{
    static readonly Random random = Random.Shared;

    AudioSource? currentSource;

    public string[] Clips { get; init; } = [];
    public float Volume { get; set; } = 1;
    public SoundKind Kind { get; set; }

    /// <summary>Varies the pitch of sounds that play often; null for a constant pitch.</summary>
    public PitchVariation? Pitches { get; init; }

    /// <summary>The channel to play through, such as a hero's voice; null for a new one each time.</summary>
    public AudioSource? Source { get; set; }
    public AudioSource? CurrentSource => IsRunning ? currentSource : null;

    string LastClip { get; set; } = "";
    protected override bool IsRunning => currentSource is { IsPlaying: true } && currentSource.SoundName == LastClip;

    protected override void Start(App app, Vector2? position, float intensity)
    {
        if (Clips.Length == 0) return;
        LastClip = Clips[random.Next(Clips.Length)];
        float pitch = Pitches?.Next() ?? 0;
        if (Source == null)
        {
            currentSource = app.Sound.Play(LastClip, Volume * intensity, position, pitch, Kind);
            return;
        }
        Source.SoundName = LastClip;
        Source.Volume = Volume * intensity;
        Source.WorldPosition = position;
        Source.Pitch = pitch;
        Source.Kind = Kind;
        currentSource = Source;
        Source.Play();
    }

    protected override void End(App app) => currentSource?.Stop();
}

/// <summary>Fades out a sound that another feedback has started.</summary>
public sealed class SoundFadeFeedback(SoundFeedback sound) : Feedback
{
    public float FadeDuration { get; init; } = .5f;

    protected override bool IsRunning => false;
    protected override void Start(App app, Vector2? position, float intensity) =>
        sound.CurrentSource?.FadeOut(FadeDuration);
}

/// <summary>Runs an animation. The step receives the eased progress, from 0 to 1.</summary>
public class MotionFeedback(float seconds, Action<float> step, Ease ease = Ease.Out) : Feedback
{
    Tween? tween;

    public float Duration => seconds;
    protected override bool IsRunning => tween is { IsRunning: true };
    protected override void Start(App app, Vector2? position, float intensity) =>
        tween = app.Tweens.Run(this, seconds, step, ease);
    protected override void End(App app) => tween?.Kill();
}

/// <summary>Enlarges a node for a moment.</summary>
public sealed class ScaleFeedback(Node node, float seconds = .2f, float max = 1.15f)
    : MotionFeedback(seconds, t => node.Scale = 1 + (max - 1) * 4 * t * (1 - t), Ease.Linear)
{
    /// <summary>Duration in seconds.</summary>
    public float AnimateScaleDuration => Duration;
}

/// <summary>Plays other feedbacks several times in a row.</summary>
public sealed class LooperFeedback(FeedbackPlayer effects) : Feedback
{
    bool isRunning;

    public int NumberOfLoops { get; set; } = 2;
    protected override bool IsRunning => isRunning;

    protected override void Start(App app, Vector2? position, float intensity)
    {
        int loopsLeft = NumberOfLoops;
        isRunning = true;
        app.Scheduler.Every(this, 1 / 60f, () =>
        {
            if (effects.IsPlaying) return;
            if (loopsLeft == 0)
            {
                End(app);
                return;
            }
            loopsLeft--;
            effects.Play(position, intensity);
        });
    }

    protected override void End(App app)
    {
        isRunning = false;
        app.Scheduler.Cancel(this);
        effects.Stop();
    }
}
