using Velmora.Screen.Sound;

namespace Velmora.Client.Core;

/// <summary>
/// A background sound that loops while a page is shown. It plays even if the music is off.
/// </summary>
public sealed class Ambience(string clip) : Component
{
    /// <summary>Seconds of the fade-out when the page closes.</summary>
    const float FadeTime = .8f;

    AudioSource? source;

    protected override void OnShow()
    {
        source = new(App.Sound) { SoundName = clip, Loops = true };
        source.Play();
    }

    protected override void OnHide() => source?.FadeOut(FadeTime);
    protected override void OnDestroy() => OnHide();
}
