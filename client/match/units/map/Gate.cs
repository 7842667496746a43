using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows a gate in a hedge. It is tilted like the hedge, and opens in the course of the match.</summary>
public sealed unsafe class Gate : PolledStateView<bool>
{
    /// <summary>
    /// Seconds in which the gate fades out before it stops in the hedge. Otherwise its corners would stick out.
    /// </summary>
    const float FadeTime = .5f;

    protected override void OnStart()
    {
        var up = View.Get<Transform2D>().Up;
        View.FaceRight = up.X * up.Y > 0;
    }

    /// <summary>Returns whether the gate has begun to open.</summary>
    protected override bool? Read()
    {
        if (!View.Has<MovablePassage>()) return null;
        var fullMovement = View.Prototype!.Find<MovablePassage>()->MovementRemaining;
        return View.Get<MovablePassage>().MovementRemaining < fullMovement;
    }

    protected override void Show(bool isOpen, bool hasJustChanged)
    {
        var clip = View.ClipPlayer!;
        if (!isOpen) return;
        clip.Play("open");
        if (!hasJustChanged) clip.Frame = clip.FrameCount;
    }

    protected override void OnUpdate(float time)
    {
        base.OnUpdate(time);
        View.ClipPlayer!.Update(time);
        if (!View.Has<MovablePassage>()) return;
        float secondsLeft = View.Get<MovablePassage>().MovementRemaining.ToFloat();
        View.ClipPlayer.Alpha = Math.Clamp(secondsLeft / FadeTime, 0, 1);
    }
}
