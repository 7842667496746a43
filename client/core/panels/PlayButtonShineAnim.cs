using Velmora.Screen.Motion;

namespace Velmora.Client.Core;

/// <summary>Plays a shine over the start button every five seconds.</summary>
public sealed class PlayButtonShineAnim : Component
{
    const float Interval = 5;

    public required Animator anim { get; init; }

    /// <summary>Seconds until the next shine.</summary>
    public float playInterval = Interval;

    protected override void OnStart()
    {
        anim.SetBool("AnimState", true);
        anim.IsOn = false;
    }

    protected override void OnUpdate(float time)
    {
        playInterval -= time;
        if (playInterval > 0) return;
        anim.IsOn = true;
        anim.Advance(0);
        anim.Play("PlayButtonShine");
        playInterval = Interval;
    }
}
