using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows the cooldown of a skill that a piece of equipment has.</summary>
public sealed class EquipSkillCd(Node widgets) : Component
{
    readonly Widget icon = widgets.Find<Widget>("icon"), cdMask = widgets.Find<Widget>("cdMask");
    int shownItem;

    public void Show(int commodity, Fp secondsLeft, Fp totalSeconds)
    {
        Node.Visible = true;
        if (shownItem != commodity) icon.Look = "item/" + commodity;
        shownItem = commodity;
        cdMask.Fill = Math.Min(.999f, Fp.SafeDiv(secondsLeft, totalSeconds).ToFloat());
    }
}
