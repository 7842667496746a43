using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>What a hero has done so far, and what he carries.</summary>
public sealed unsafe class RecordItem : HeroRow
{
    readonly NumberLabel kill, death, assist, coin;
    readonly List<Widget> equipmentIcon;
    readonly int[] shown = new int[Inventory.MAX_ITEMS];

    public RecordItem(Node widgets) : base(widgets)
    {
        (kill, death) = (Number("kill"), Number("death"));
        (assist, coin) = (Number("assist"), Number("coin"));
        equipmentIcon = widgets.FindAll<Widget>("equipmentIcon");
    }

    public void SetInfo(Frame frame, int localTeamID, in CharacterProxy hero)
    {
        Show(frame, localTeamID, hero);
        kill.Show(hero.Score->HeroKills);
        death.Show(hero.Score->Deaths);
        assist.Show(hero.Score->HeroAssists);
        coin.Show((int)hero.CharacterData->TotalCoins);
        if (hero.Inventory == null) return;
        var items = frame.Open(hero.Inventory->Items);
        for (int slot = 0; slot < items.Count && slot < shown.Length; slot++)
        {
            int held = Math.Max(0, items[slot].Index);
            if (held == shown[slot]) continue;
            shown[slot] = held;
            equipmentIcon[slot].Look = held > 0 ? "item/" + held : "fill/#00000094";
        }
    }
}
