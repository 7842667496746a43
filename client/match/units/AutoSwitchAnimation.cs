namespace Velmora.Client.Match;

/// <summary>An effect comes in, stays as long as it is wanted, and goes out; then its view is free for the next.</summary>
public sealed class AutoSwitchAnimation : Component
{
    PooledEntityView View => (PooledEntityView)Node;

    /// <summary>Seconds until it goes out by itself; most wait until their object has gone.</summary>
    public float loopTime = float.PositiveInfinity;

    protected override void OnCreate()
    {
        View.IsKept = true;
        View.Bound += () =>
        {
            loopTime = float.PositiveInfinity;
            Play("in");
        };
        View.Gone += GoOut;
    }

    public void GoOut()
    {
        loopTime = 0;
        if (View.Player!.Sequence != "out" && !Play("out")) View.OnDestroyEntity();
    }

    protected override void OnUpdate(float time)
    {
        var clip = View.Player!;
        clip.Update(time);
        if (clip.Sequence == "out")
        {
            if (clip.IsEnded) View.OnDestroyEntity();
            return;
        }
        if (clip.Sequence == "in" && clip.IsEnded && !Play("loop")) Play("idle");
        if (clip.Sequence == "in") return;
        if (loopTime <= 0) GoOut();
        else loopTime -= time;
    }

    bool Play(string name)
    {
        View.Player!.Rate = 1;
        return View.Player.Play(name);
    }
}
