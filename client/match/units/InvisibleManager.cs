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
        bool isInvisible = unit.Invisible.IsInvisible;
        if (isInvisible && unit.TeamID != fog.teamID)
        {
            clip.Alpha = MatchSimulation.IsWatching ? InvisibleAlpha : 0;
            return;
        }
        // An ability may show something else instead of the hero.
        if (animation == null || animation.isHide) return;
        if (isInvisible || unit.InTheGrass)
        {
            bool isOwnHeroInBush = unit.InTheGrass && GameManager.IsLocalPlayer(View.Entity, true);
            clip.Alpha = isOwnHeroInBush ? OwnBushAlpha : InvisibleAlpha;
        }
        else if (!animation.IsFading) clip.Alpha = 1;
    }
}
