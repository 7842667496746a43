using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows the cooldown of a skill that a piece of equipment has.</summary>
public sealed class EquipSkillCd(Node widgets) : Component
{
    readonly Widget icon = widgets.Find<Widget>("icon"), cdMask = widgets.Find<Widget>("cdMask");
    int shown;

    public void Show(int commodity, Fp left, Fp whole)
    {
        Node.Visible = true;
        if (shown != commodity) icon.Look = "item/" + commodity;
        shown = commodity;
        cdMask.Fill = Math.Min(.999f, Fp.SafeDiv(left, whole).ToFloat());
    }
}
