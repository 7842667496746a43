using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Draws lines between a skill object and units: lightning from unit to unit, a leash, or the line of a grapple.
/// </summary>
public sealed unsafe class ChainItem : Component
{
    /// <summary>Names of the drawings that this component shows.</summary>
    const string Leash = "tether", GrapplingLine = "leap_line";
    internal static readonly string[] Lines = [Leash, GrapplingLine];

    PooledEntityView? line;                             // the leash or grapple line between the owner and this object

    PooledEntityView View => (PooledEntityView)Node;

    protected override void OnCreate()
    {
        View.Bound += Bind;
        View.Unbound += () =>
        {
            line?.GetComponent<AutoSwitchAnimation>()?.PlayClosingClip();
            line = null;
        };
    }

    void Bind()
    {
        string? look = View.Prototype?.GetNote("Look") switch
        {
            "tighten" => Leash,
            "grapple" => GrapplingLine,
            _ => null
        };
        if (look == null || View.Frame is not { } frame) return;
        var item = frame.Find<ItemData>(View.Entity);
        if (item == null || GameManager.GetEntityTransform(item->Owner) is not { } owner) return;
        var views = PooledEntityViewUpdater.Instance!;
        line = views.ShowEffect(views.GetSkinVariant(look, item->Owner), owner);
        line.LinkedUnits.Add(View);
    }

    protected override void OnUpdate(float time)
    {
        if (View.Kind != EffectKind.Line || View.Frame is not { } frame) return;
        var item = frame.Find<ItemData>(View.Entity);
        if (item == null) return;
        // Lightning reaches one unit after the other.
        var hitUnits = frame.Open(item->EjectionApplyEntity);
        for (int i = View.LinkedUnits.Count; i < hitUnits.Count; i++)
        {
            if (GameManager.GetEntityTransform(hitUnits[i]) is not { } victim) break;
            View.LinkedUnits.Add(victim);
        }
    }
}
