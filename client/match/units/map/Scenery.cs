namespace Velmora.Client.Match;

/// <summary>Plays the clip of a map object that does nothing else.</summary>
public sealed class Scenery : Component
{
    protected override void OnUpdate(float time) => ((EntityView)Node).Player!.Update(time);
}
