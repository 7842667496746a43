using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows a unit only while the viewer's team sees it.</summary>
public sealed class FogOfWarClient : Component
{
    const float FadeTime = .15f;

    /// <summary>The unit's team, or the team of a skill object's owner.</summary>
    public int teamID = -1;

    /// <summary>Whether a skill makes the unit invisible to opponents.</summary>
    public bool invisible;

    /// <summary>Whether only one player sees the object, and whether that is the local player.</summary>
    public bool isOnlyToOneselfShow, isOneself;

    bool hasUpdated, isHiddenAtEnd;

    EntityView View => (EntityView)Node;

    /// <summary>Whether the unit is visible in this rendered frame.</summary>
    public bool IsVisible { get; private set; } = true;

    /// <summary>Hides units after the end of the match, so that they don't cover the final scene.</summary>
    public static void HideUnits(Func<CharacterEntityView, bool> mustHide)
    {
        for (int i = 0; i < EntityViews.Instance!.Count; i++)
        {
            if (EntityViews.Instance[i] is not CharacterEntityView unit || !unit.Has<KCC>() || !mustHide(unit))
                continue;
            if (unit.GetComponent<FogOfWarClient>() is { } fog) fog.isHiddenAtEnd = true;
        }
    }

    /// <summary>
    /// The position at which the fog may hide the unit. This is its position in the match, not where it is drawn.
    /// </summary>
    Vector2 FogPosition => View is CharacterEntityView unit ? unit.MatchPosition : View.Ground;

    /// <summary>Returns whether the viewer's team sees the unit.</summary>
    public bool IsVisibleForLocals() =>
        ForOfWar.Instance is not { } fog
        || fog.IsVisibleForLocals((Fp)(double)FogPosition.X, (Fp)(double)FogPosition.Y, teamID, invisible)
            && (!isOnlyToOneselfShow || isOneself);

    protected override void OnCreate() => View.Bound += () =>
    {
        hasUpdated = false;
        isHiddenAtEnd = false;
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
        IsVisible = !isHiddenAtEnd && IsVisibleForLocals();
        // Units fade in and out. A new view is shown or hidden at once.
        float targetAlpha = IsVisible ? 1 : 0;
        float step = hasUpdated ? time / FadeTime : 1;
        View.LookAlpha += Math.Clamp(targetAlpha - View.LookAlpha, -step, step);
        hasUpdated = true;
        View.IsBodyHidden =
            Setting.Instance is { settingInfo.isShowPlayer: false } && GameManager.IsLocalPlayer(View.Entity, true);
    }
}
