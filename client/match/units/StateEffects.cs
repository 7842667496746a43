using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Shows a unit's state, such as stars when it is stunned and ropes when it can't move, and a flash for every hit.
/// </summary>
public sealed class StateEffects : Component
{
    const string FrostHero = "shuangtang";

    PlayerState shownState;
    PooledEntityView? stateEffect;
    EntityRef lastAttacker;

    EntityView View => (EntityView)Node;
    static PooledEntityViewUpdater Views => PooledEntityViewUpdater.Instance!;

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<StateEffects, EventChangesHealth>(e => e.Target, (component, e) =>
        {
            if (e.Amount < 0) component.lastAttacker = e.Owner;
        });
        events.Route<StateEffects, EventItemHit>(e => e.Target, (component, e) => component.ShowHit(e));
        events.Route<StateEffects, EventOnRevive>(e => e.Owner,
            (component, _) => Views.ShowEffect("respawn", component.View, 1));
    }

    /// <summary>
    /// Shows the hit of a skill object that has no view, because the object hit in the tick in which it appeared. An
    /// object with a view shows the hit with its closing clip.
    /// </summary>
    void ShowHit(in EventItemHit hit)
    {
        if (Views.Find(hit.Item) != null) return;
        if (View.Frame?.Assets.Find(hit.Prototype) is not { } prototype) return;
        string look = prototype.GetNote("Look");
        if (look.Length > 0 && View.LookAlpha > 0) Views.ShowEffect(Views.GetSkinVariant(look, lastAttacker), View, 0);
    }

    protected override void OnCreate() => View.Unbound += EndStateEffect;

    protected override void OnUpdate(float time)
    {
        if (!View.Has<CharacterData>()) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        var state = unit.IsDead ? PlayerState.Normal : unit.PlayerState;
        if (state == shownState) return;
        EndStateEffect();
        shownState = state;
        string look = LookOf(state);
        // If the frost hero stuns or holds a unit, ice is shown around the unit's feet.
        if (look is "stun" or "root" && IsStruckByFrost(unit)) look = "frozen";
        if (look.Length > 0 && !IsShowing(look)) stateEffect = Views.ShowEffect(look, View);
    }

    static string LookOf(PlayerState state) => state switch
    {
        PlayerState.Stunned => "stun",
        PlayerState.Airborne => "knock_up",
        PlayerState.Silenced => "silence",
        PlayerState.Unmovable => "root",
        PlayerState.SpeedUp => "speed",
        PlayerState.SlowDown => "slow",
        _ => "",
    };

    bool IsStruckByFrost(in CharacterData unit)
    {
        // The match only stores the last attacker of heroes.
        var attacker = unit.Type == UnitType.Hero ? unit.GetLastAttackHero(View.Frame!, EntityRef.None) : lastAttacker;
        return HeroLooks.GetDrawing(attacker).StartsWith(FrostHero, StringComparison.Ordinal);
    }

    /// <summary>
    /// Returns whether a skill object already shows this effect on the unit. Many skills that cause a state also create
    /// an object with its effect.
    /// </summary>
    bool IsShowing(string look)
    {
        foreach (var effect in View.Effects)
            if (effect.Prototype?.GetNote("Look") == look) return true;
        return false;
    }

    void EndStateEffect()
    {
        stateEffect?.GetComponent<AutoSwitchAnimation>()?.PlayClosingClip();
        stateEffect = null;
    }
}
