namespace Velmora.Client.Core;

/// <summary>Rays of light that go round behind something great.</summary>
sealed class Turning(float secondsForARound = 40) : Component
{
    protected override void OnUpdate(float time) => ((Widget)Node).Turn += time * 360 / secondsForARound;
}
