namespace Velmora.Client.Core;

/// <summary>
/// A set of effects that belong together and start together: sounds, fades, motions. Each entry rolls its own chance and
/// has its own delay.
/// </summary>
public sealed class FeedbackPlayer(App app, params List<Feedback> feedbacks)
{
    static readonly Random chance = Random.Shared;

    /// <summary>A set that plays one sound.</summary>
    public static FeedbackPlayer OfSound(App app, params string[] clips) => new(app, new SoundFeedback { Clips = clips });

    public List<Feedback> Feedbacks => feedbacks;
    public bool IsPlaying => feedbacks.Exists(static f => f.IsPlaying);

    /// <summary>Plays every active entry, from the beginning if it still plays.</summary>
    /// <param name="position">where in the world it happens; null: everywhere</param>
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

/// <summary>One effect of a set.</summary>
public abstract class Feedback
{
    bool waiting;

    public string Label { get; init; } = "";
    public bool Active { get; set; } = true;

    /// <summary>In percent.</summary>
    public float Chance { get; set; } = 100;

    /// <summary>Seconds before it starts.</summary>
    public float InitialDelay { get; set; }

    /// <summary>The last play did not start it because of its chance.</summary>
    public bool MissedChance { get; internal set; }
    public bool IsPlaying => waiting || IsRunning;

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
        waiting = true;
        app.Calls.After(this, InitialDelay, () => { waiting = false; Start(app, position, intensity); });
    }

    public void Stop(App app)
    {
        if (waiting)
        {
            waiting = false;
            app.Calls.Cancel(this);
        }
        if (IsRunning) End(app);
    }
}
