using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Plays the clips of a unit as the match wants them.</summary>
public sealed class AnimationSystem : Component
{
    EntityView View => (EntityView)Node;

    protected override void OnStart()
    {
        if (!GameManager.IsLocalPlayer(View.Entity, true)) return;
        if (TopDownCameraController.Instance is { } camera) camera.Target = View;
        InputManager.Instance?.Init(View.Entity);
    }

    protected override void OnUpdate(float time) => View.Player?.Update(time);
}
