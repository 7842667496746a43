namespace Velmora.Client.Match;

/// <summary>Places the listener of the match's sounds at the point at which the camera looks.</summary>
public sealed class CameraListener : Component
{
    protected override void OnLateUpdate(float time)
    {
        var world = (World)Node;
        App.Sound.ListenerPosition = world.ToSoundPosition(world.Center);
    }
}
