using Velmora.Screen.Nodes;

namespace Velmora.Screen.Motion;

/// <summary>
/// Animates values: <c>Tweens.Run(panel, .2f, t => panel.Scale = .92f + .08f * t, Ease.OutBack)</c>.
/// A tween stops when its owner is destroyed.
/// </summary>
public sealed class Tweens
{
    readonly List<Tween> tweens = [];

    /// <param name="step">gets the eased progress, from 0 to 1; some eases overshoot</param>
    /// <param name="delay">seconds before the tween begins</param>
    /// <param name="onEnd">called when the tween has reached its end</param>
    public Tween Run(object owner, float seconds, Action<float> step, Ease ease = Ease.Out, float delay = 0,
        Action? onEnd = null)
    {
        var tween = new Tween(owner, Math.Max(seconds, 1e-5f), step, ease, delay, onEnd);
        tweens.Add(tween);
        if (delay <= 0) step(ease.Apply(0));
        return tween;
    }

    /// <summary>
    /// Makes a node appear: it fades in, grows, and is slightly too large for a moment. During the delay, the node is
    /// invisible.
    /// </summary>
    public Tween Appear(Node node, float seconds, float delay = 0)
    {
        node.Alpha = 0;
        return Run(node, seconds, t =>
        {
            node.Alpha = Math.Min(t, 1);
            node.Scale = .7f + .3f * t;
        }, Ease.OutBack, delay);
    }

    /// <summary>Stops all tweens of an owner. The animated values stay as they are.</summary>
    public void Kill(object owner)
    {
        foreach (var t in tweens) if (t.Owner == owner) t.Kill();
    }

    public bool IsRunning(object owner) => tweens.Exists(t => t.Owner == owner && t.IsRunning);

    public void Update(float time)
    {
        int runningCount = 0;
        for (int i = 0; i < tweens.Count; i++)
        {
            try { tweens[i].Advance(time); }
            catch (Exception exception) when (ErrorReporter.TryReport($"a tween of {tweens[i].Owner}", exception))
            {
                tweens[i].Kill();
            }
            if (!tweens[i].IsRunning) continue;
            tweens[runningCount] = tweens[i];
            runningCount++;
        }
        tweens.RemoveRange(runningCount, tweens.Count - runningCount);
    }
}

public sealed class Tween(object owner, float seconds, Action<float> step, Ease ease, float delay, Action? onEnd)
{
    float elapsed = -Math.Max(0, delay);

    public object Owner => owner;
    public bool IsRunning { get; private set; } = true;

    /// <summary>Stops the tween. The animated value stays as it is, and onEnd isn't called.</summary>
    public void Kill() => IsRunning = false;

    internal void Advance(float time)
    {
        if (!IsRunning) return;
        elapsed += time;
        if (elapsed < 0) return;
        bool isDone = elapsed >= seconds;
        if (isDone) IsRunning = false;
        step(isDone ? ease.Apply(1) : ease.Apply(elapsed / seconds));
        if (isDone) onEnd?.Invoke();
    }
}
