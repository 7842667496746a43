using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Shows a unit only while the viewer's side sees it.</summary>
public sealed class FogOfWarClient : Component
{
    public int teamID = -1;
    public bool invisible, isOnlyToOneselfShow, isOneself;

    EntityView View => (EntityView)Node;

    /// <summary>The unit is seen in this picture.</summary>
    public bool IsVisible { get; private set; } = true;

    public bool IsVisibleForLocals() =>
        ForOfWar.Instance is not { } fog
        || fog.IsVisibleForLocals((Fp)(double)View.Ground.X, (Fp)(double)View.Ground.Y, teamID, invisible) && (!isOnlyToOneselfShow || isOneself);

    protected override void OnUpdate(float time)
    {
        if (View.Has<CharacterData>())
        {
            ref readonly var unit = ref View.Get<CharacterData>();
            (teamID, invisible) = (unit.TeamID, unit.Invisible.IsInvisible);
        }
        else if (View.Has<ItemData>()) teamID = View.Get<ItemData>().TeamID;
        IsVisible = IsVisibleForLocals();
        View.LookAlpha = IsVisible ? 1 : 0;
    }
}
