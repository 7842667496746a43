using Velmora.Screen.Sound;

namespace Velmora.Client.Core;

/// <summary>What is heard for as long as a page is seen, over and over: the page needn't be silent where the music is.</summary>
public sealed class Ambience(string clip) : Component
{
    /// <summary>Seconds in which it dies away when its page goes.</summary>
    const float Dying = .8f;

    AudioSource? source;

    protected override void OnShow()
    {
        source = new(App.Sound) { Clip = clip, Loops = true };
        source.Play();
    }

    protected override void OnHide() => source?.Fade(Dying);
    protected override void OnDestroy() => OnHide();
}
