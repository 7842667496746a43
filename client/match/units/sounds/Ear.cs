namespace Velmora.Client.Match;

/// <summary>Lets the player hear the match from where the camera looks.</summary>
public sealed class Ear : Component
{
    protected override void OnLateUpdate(float time)
    {
        var world = (World)Node;
        App.Sound.Ear = world.Heard(world.Center);
    }
}
