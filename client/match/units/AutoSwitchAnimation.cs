namespace Velmora.Client.Match;

/// <summary>
/// Plays an effect's opening clip, its loop for as long as needed, and its closing clip. The view can then be reused.
/// </summary>
public sealed class AutoSwitchAnimation : Component
{
    PooledEntityView View => (PooledEntityView)Node;

    /// <summary>Seconds until the effect ends by itself. By default it ends with its object.</summary>
    public float loopTime = float.PositiveInfinity;

    protected override void OnCreate()
    {
        View.IsKept = true;
        View.Bound += () =>
        {
            loopTime = float.PositiveInfinity;
            Play("in");
        };
        View.Unbound += PlayClosingClip;
    }

    public void PlayClosingClip()
    {
        loopTime = 0;
        if (View.ClipPlayer!.Sequence != "out" && !Play("out")) View.OnDestroyEntity();
    }

    protected override void OnUpdate(float time)
    {
        var clip = View.ClipPlayer!;
        clip.Update(time);
        if (clip.Sequence == "out")
        {
            if (clip.IsEnded) View.OnDestroyEntity();
            return;
        }
        if (clip.Sequence == "in" && clip.IsEnded && !Play("loop")) Play("idle");
        if (clip.Sequence == "in") return;
        if (loopTime <= 0) PlayClosingClip();
        else loopTime -= time;
    }

    bool Play(string name)
    {
        View.ClipPlayer!.Rate = 1;
        return View.ClipPlayer.Play(name);
    }
}
