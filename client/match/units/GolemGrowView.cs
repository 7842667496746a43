using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A hero whose passive makes him larger with every hundred points of health.</summary>
public sealed class GolemGrowView : Component
{
    const float animScale = 1, BendFrom = 2.6f, BendBase = 2.2f;

    EntityView View => (EntityView)Node;

    internal static void Hear(UnitEvents events) => events.To<GolemGrowView, EventGolemGrow>(e => e.Owner, (me, e) => me.OnGolemGrow(e));

    public static bool IsFor(EntityView view) => view.Has<PassiveAbility>() && view.Get<PassiveAbility>().Passive.Field == PassiveAbilityData.GROW;

    protected override void OnStart() => InitGolemGrow();

    public void InitGolemGrow()
    {
        if (!IsFor(View)) return;
        Fp growth = View.Get<PassiveAbility>().Passive.Grow.ShapeAddition;
        SetSize(growth * ((int)View.Get<CharacterData>().BaseStats.Health.MaxValue / 100));
    }

    void OnGolemGrow(in EventGolemGrow e) => SetSize(e.ShapeAddition * e.Layers);

    void SetSize(Fp growth)
    {
        float scale = animScale + growth.ToFloat();
        if (scale > BendFrom) scale = (scale - BendBase) * .5f + BendFrom;          // giants grow at half the rate
        View.LookScale = EntityView.HeroScale * scale;
    }
}
