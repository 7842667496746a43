namespace Velmora.Client.Match;

/// <summary>
/// Plays an effect's opening clip, its loop while the effect lasts, and its closing clip. After that, the view can be
/// reused.
/// </summary>
public sealed class AutoSwitchAnimation : Component
{
    PooledEntityView View => (PooledEntityView)Node;

    /// <summary>Seconds until the effect ends by itself. By default it ends with its object.</summary>
    public float loopTime = float.PositiveInfinity;

    protected override void OnCreate()
    {
        View.OutlivesEntity = true;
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
        if (View.ClipPlayer!.ClipName == "out") return;
        bool isClosing = Play("out");
        if (!isClosing) View.OnDestroyEntity();
    }

    protected override void OnUpdate(float time)
    {
        var clip = View.ClipPlayer!;
        clip.Update(time);
        if (clip.ClipName == "out")
        {
            if (clip.IsEnded) View.OnDestroyEntity();
            return;
        }
        if (clip.ClipName == "in" && clip.IsEnded)
        {
            bool hasLoop = Play("loop");
            if (!hasLoop) Play("idle");
        }
        if (clip.ClipName == "in") return;
        if (loopTime <= 0) PlayClosingClip();
        else loopTime -= time;
    }

    /// <summary>Plays a clip. Returns false if the effect has none of that name.</summary>
    bool Play(string name)
    {
        View.ClipPlayer!.Rate = 1;
        return View.ClipPlayer.Play(name);
    }
}
