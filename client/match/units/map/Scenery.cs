namespace Velmora.Client.Match;

/// <summary>Plays the clip of a map object that has no behaviour of its own.</summary>
public sealed class Scenery : Component
{
    protected override void OnUpdate(float time) => ((EntityView)Node).ClipPlayer!.Update(time);
}
