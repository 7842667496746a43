namespace Velmora.Client.Match;

/// <summary>Lets the player hear the match from where the camera looks.</summary>
public sealed class CameraListener : Component
{
    protected override void OnLateUpdate(float time)
    {
        var world = (World)Node;
        App.Sound.ListenerPosition = world.ToSoundPosition(world.Center);
    }
}
