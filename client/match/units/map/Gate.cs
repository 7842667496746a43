using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A gate leans as its hedge does, and opens when its time has come.</summary>
public sealed class Gate : Component
{
    Fp closed;

    EntityView View => (EntityView)Node;

    protected override void OnStart()
    {
        var up = View.Get<Transform2D>().Up;
        View.FaceRight = up.X * up.Y > 0;
        closed = View.Get<MovablePassage>().MovementRemaining;
    }

    protected override void OnUpdate(float time)
    {
        var clip = View.Player!;
        if (clip.Sequence != "open" && View.Has<MovablePassage>() && View.Get<MovablePassage>().MovementRemaining < closed) clip.Play("open");
        clip.Update(time);
    }
}
