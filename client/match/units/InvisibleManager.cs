using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Makes invisible heroes translucent for their team and hides them from opponents. Heroes in a bush are translucent,
/// too.
/// </summary>
public sealed class InvisibleManager : Component
{
    const float InvisibleAlpha = .5f, OwnBushAlpha = .75f;

    AnimationSystem? animation;

    EntityView View => (EntityView)Node;

    protected override void OnCreate() => animation = View.GetComponent<AnimationSystem>();

    protected override void OnUpdate(float time)
    {
        if (!View.Has<CharacterData>() || ForOfWar.Instance is not { } fog) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        var clip = View.ClipPlayer!;
        if (unit.Invisible.IsInvisible && unit.TeamID != fog.teamID)
            clip.Alpha = MatchSimulation.IsWatching ? InvisibleAlpha : 0;
        else if (animation is not { isHide: false }) return;           // an ability shows something instead of the hero
        else if (unit.Invisible.IsInvisible || unit.InTheGrass)
            clip.Alpha = unit.InTheGrass && GameManager.IsLocalPlayer(View.Entity, true)
                ? OwnBushAlpha : InvisibleAlpha;
        else if (clip.Alpha < 1 && !animation.IsFading) clip.Alpha = 1;
    }
}
