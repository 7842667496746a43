namespace Velmora.Client.Core;

/// <summary>
/// A set of effects that start together, such as sounds, fades and motions. Each effect has its own probability and
/// delay.
/// </summary>
public sealed class FeedbackPlayer(App app, params List<Feedback> feedbacks)
{
    static readonly Random chance = Random.Shared;

    /// <summary>Creates a set whose only effect plays one of the clips, chosen at random.</summary>
    public static FeedbackPlayer OfSound(App app, params string[] clips) =>
        new(app, new SoundFeedback { Clips = clips });

    public List<Feedback> Feedbacks => feedbacks;
    public bool IsPlaying => feedbacks.Exists(static f => f.IsPlaying);

    /// <summary>Starts all active effects, including those that are already playing.</summary>
    /// <param name="position">position on the map; null if the effect has none</param>
    public void Play(Vector2? position = null, float intensity = 1)
    {
        foreach (var feedback in feedbacks)
        {
            feedback.Stop(app);
            if (!feedback.Active) continue;
            feedback.MissedChance = feedback.Chance < 100 && chance.NextDouble() * 100 >= feedback.Chance;
            if (!feedback.MissedChance) feedback.Play(app, position, intensity);
        }
    }

    public void Stop()
    {
        foreach (var feedback in feedbacks) feedback.Stop(app);
    }
}

/// <summary>One effect of a <see cref="FeedbackPlayer"/>.</summary>
public abstract class Feedback
{
    bool isWaiting;

    public string Label { get; init; } = "";
    public bool Active { get; set; } = true;

    /// <summary>Probability in percent.</summary>
    public float Chance { get; set; } = 100;

    /// <summary>Delay in seconds.</summary>
    public float InitialDelay { get; set; }

    /// <summary>Whether the last play skipped this effect because of its probability.</summary>
    public bool MissedChance { get; internal set; }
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
