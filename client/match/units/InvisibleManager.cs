using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Makes invisible heroes translucent for their team and hides them from opponents. Heroes in a bush are translucent,
/// too.
/// </summary>
public sealed class InvisibleManager : Component
{
    const float InvisibleAlpha = .5f, OwnBushAlpha = .75f;

    /// <summary>Seconds in which a unit changes from opaque to fully transparent, or back.</summary>
    const float FadeTime = .15f;

    AnimationSystem? animation;
    float alpha = 1;

    EntityView View => (EntityView)Node;

    protected override void OnCreate() => animation = View.GetComponent<AnimationSystem>();

    protected override void OnUpdate(float time)
    {
        if (!View.Has<CharacterData>() || ForOfWar.Instance is not { } fog) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        bool isHiddenOpponent = unit.Invisible.IsInvisible && unit.TeamID != fog.teamID;
        // An ability may show something else instead of the hero.
        if (!isHiddenOpponent && (animation == null || animation.isHide)) return;
        float newAlpha = isHiddenOpponent ? OpponentAlpha : GetAlpha(unit);
        // Opponents vanish at once. Otherwise, players would see for a moment where they are going.
        bool isSudden = newAlpha == 0 || EntityViews.Instance!.HasJumped;
        float step = isSudden ? 1 : time / FadeTime;
        alpha += Math.Clamp(newAlpha - alpha, -step, step);
        if (alpha < 1 || animation is not { IsFading: true }) View.ClipPlayer!.Alpha = alpha;
    }

    /// <summary>Opacity of invisible opponents. Spectators see everybody.</summary>
    static float OpponentAlpha => MatchSimulation.IsWatching ? InvisibleAlpha : 0;

    float GetAlpha(in CharacterData unit)
    {
        if (unit.InTheGrass && GameManager.IsLocalPlayer(View.Entity, true)) return OwnBushAlpha;
        return unit.InTheGrass || unit.Invisible.IsInvisible ? InvisibleAlpha : 1;
    }
}
