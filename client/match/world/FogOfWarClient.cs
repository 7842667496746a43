using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows a unit only while the viewer's team sees it.</summary>
public sealed class FogOfWarClient : Component
{
    const float Fade = .15f;

    public int teamID = -1;
    public bool invisible, isOnlyToOneselfShow, isOneself;

    bool hasLooked, isDismissed;

    EntityView View => (EntityView)Node;

    /// <summary>Whether the unit is visible in this rendered frame.</summary>
    public bool IsVisible { get; private set; } = true;

    /// <summary>Hides units after the end of the match, so that they don't cover the final scene.</summary>
    public static void Dismiss(Func<CharacterEntityView, bool> hides)
    {
        for (int i = 0; i < EntityViews.Instance!.Count; i++)
        {
            if (EntityViews.Instance[i] is not CharacterEntityView unit || !unit.Has<KCC>() || !hides(unit)) continue;
            if (unit.GetComponent<FogOfWarClient>() is { } fog) fog.isDismissed = true;
        }
    }

    /// <summary>
    /// The position that decides whether the fog hides the unit: the real one, not where it is drawn.
    /// </summary>
    Vector2 Spot => View is CharacterEntityView unit ? unit.MatchPosition : View.Ground;

    public bool IsVisibleForLocals() =>
        ForOfWar.Instance is not { } fog
        || fog.IsVisibleForLocals((Fp)(double)Spot.X, (Fp)(double)Spot.Y, teamID, invisible)
            && (!isOnlyToOneselfShow || isOneself);

    protected override void OnCreate() => View.Bound += () =>
    {
        hasLooked = false;
        isDismissed = false;
        teamID = -1;
        invisible = false;
    };

    protected override void OnUpdate(float time)
    {
        if (View.Has<CharacterData>())
        {
            ref readonly var unit = ref View.Get<CharacterData>();
            teamID = unit.TeamID;
            invisible = unit.Invisible.IsInvisible;
        }
        else if (View.Has<ItemData>()) teamID = View.Get<ItemData>().TeamID;
        IsVisible = !isDismissed && IsVisibleForLocals();
        // Units fade in and out. A new view is shown or hidden at once.
        float goal = IsVisible ? 1 : 0;
        float step = hasLooked ? time / Fade : 1;
        View.LookAlpha += Math.Clamp(goal - View.LookAlpha, -step, step);
        hasLooked = true;
        View.IsBodyHidden =
            Setting.Instance is { settingInfo.isShowPlayer: false } && GameManager.IsLocalPlayer(View.Entity, true);
    }
}
