namespace Velmora.Client.Core;

/// <summary>Rotates a widget, such as the rays of light behind a reward.</summary>
sealed class SlowRotation(float secondsPerTurn = 40) : Component
{
    protected override void OnUpdate(float time) => ((Widget)Node).Rotation += time * 360 / secondsPerTurn;
}
