namespace Velmora.Client.Match;

/// <summary>The player hears what happens where the camera looks.</summary>
public sealed class Ear : Component
{
    protected override void OnLateUpdate(float time)
    {
        var world = (World)Node;
        App.Sound.Ear = world.Heard(world.Center);
    }
}
