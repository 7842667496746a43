namespace Velmora.Client.Match;

/// <summary>Something on the map that only moves a little by itself.</summary>
public sealed class Scenery : Component
{
    protected override void OnUpdate(float time) => ((EntityView)Node).Player!.Update(time);
}
