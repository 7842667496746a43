namespace Velmora.Client.Core;

/// <summary>
/// Feedbacks that start together. A feedback is a sound, a fade or a motion that accompanies an event in the game. Each
/// has its own probability and delay.
/// </summary>
public sealed class FeedbackPlayer(App app, params List<Feedback> feedbacks)
{
    static readonly Random random = Random.Shared;

    /// <summary>Creates a player that plays one of these sounds, chosen at random.</summary>
    public static FeedbackPlayer OfSound(App app, params string[] clips) =>
        new(app, new SoundFeedback { Clips = clips });

    public List<Feedback> Feedbacks => feedbacks;
    public bool IsPlaying => feedbacks.Exists(static f => f.IsPlaying);

    /// <summary>Starts all active feedbacks. Those that are playing start over.</summary>
    /// <param name="position">position on the map; null for feedbacks that have no place on the map</param>
    /// <param name="intensity">factor for the volume of sounds</param>
    public void Play(Vector2? position = null, float intensity = 1)
    {
        foreach (var feedback in feedbacks)
        {
            feedback.Stop(app);
            if (!feedback.Active) continue;
            feedback.WasSkipped = feedback.Chance < 100 && random.NextDouble() * 100 >= feedback.Chance;
            if (!feedback.WasSkipped) feedback.Play(app, position, intensity);
        }
    }

    public void Stop()
    {
        foreach (var feedback in feedbacks) feedback.Stop(app);
    }
}

/// <summary>A sound, a fade or a motion of a <see cref="FeedbackPlayer"/>.</summary>
public abstract class Feedback
{
    bool isWaiting;

    public string Label { get; init; } = "";
    public bool Active { get; set; } = true;

    /// <summary>Probability in percent.</summary>
    public float Chance { get; set; } = 100;

    /// <summary>Delay in seconds.</summary>
    public float InitialDelay { get; set; }

    /// <summary>
    /// Whether the <see cref="FeedbackPlayer"/> has skipped this feedback the last time, because of its probability.
    /// </summary>
    public bool WasSkipped { get; internal set; }
    public bool IsPlaying => isWaiting || IsRunning;

    protected abstract bool IsRunning { get; }
    protected abstract void Start(App app, Vector2? position, float intensity);
    protected virtual void End(App app) { }

    public void Play(App app, Vector2? position = null, float intensity = 1)
    {
        if (InitialDelay <= 0)
        {
            Start(app, position, intensity);
            return;
        }
        isWaiting = true;
        app.Scheduler.After(this, InitialDelay, () => { isWaiting = false; Start(app, position, intensity); });
    }

    public void Stop(App app)
    {
        if (isWaiting)
        {
            isWaiting = false;
            app.Scheduler.Cancel(this);
        }
        if (IsRunning) End(app);
    }
}
