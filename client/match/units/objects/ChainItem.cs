using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Draws what ties an object to units: lightning from one to the next, a leash, the line of a grapple.
/// </summary>
public sealed unsafe class ChainItem : Component
{
    /// <summary>Drawings that this component adds by itself.</summary>
    internal static readonly string[] Lines = ["tether", "leap_line"];

    PooledEntityView? line;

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
        string look = View.Prototype?.GetNote("Look") switch { "tighten" => Lines[0], "grapple" => Lines[1], _ => "" };
        if (look == "" || View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null)
            return;
        if (GameManager.GetEntityTransform(item->Owner) is not { } owner) return;
        line = PooledEntityViewUpdater.Instance!.ShowEffect(PooledEntityViewUpdater.Instance.InSkin(look, item->Owner),
            owner);
        line.LinkedUnits.Add(View);
    }

    protected override void OnUpdate(float time)
    {
        if (View.Kind != EffectKind.Line || View.Frame is not { } frame
            || frame.Find<ItemData>(View.Entity) is var item && item == null) return;
        // Lightning reaches one unit after the other.
        var reached = frame.Open(item->EjectionApplyEntity);
        for (int i = View.LinkedUnits.Count; i < reached.Count; i++)
            if (GameManager.GetEntityTransform(reached[i]) is { } victim) View.LinkedUnits.Add(victim);
            else break;
    }
}
