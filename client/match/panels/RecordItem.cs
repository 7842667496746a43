using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A row of the scoreboard with a hero's results and equipment. A widget that has the name of a field of
/// <see cref="Score"/> shows that field.
/// </summary>
public sealed unsafe class RecordItem : HeroRow
{
    readonly (ShapeMember Count, NumberLabel Label)[] counts;
    readonly NumberLabel coin;
    readonly List<Widget> equipmentIcon;
    readonly int[] shownItems = new int[Inventory.MAX_ITEMS];

    public RecordItem(Node widgets) : base(widgets)
    {
        counts = [.. Shape.Of<Score>().Members.Where(count => widgets.FindOrNull(count.Name) != null)
            .Select(count => (count, FindNumber(count.Name)))];
        coin = FindNumber("coin");
        equipmentIcon = widgets.FindAll<Widget>("equipmentIcon");
    }

    /// <summary>Returns a field of <see cref="Score"/> as a whole number.</summary>
    static int Read(byte* count, ShapeKind kind) => kind switch
    {
        // All 64-bit fields of Score are fixed-point numbers.
        ShapeKind.Long => ((Fp*)count)->FloorToInt,
        ShapeKind.Bool => *(bool*)count ? 1 : 0,
        _ => *(int*)count
    };

    public void SetInfo(Frame frame, int localTeamID, in CharacterProxy hero)
    {
        Show(frame, localTeamID, hero);
        foreach (var (count, label) in counts) label.Show(Read((byte*)hero.Score + count.Offset, count.Shape.Kind));
        coin.Show((int)hero.CharacterData->TotalCoins);
        if (hero.Inventory == null) return;
        var items = frame.Open(hero.Inventory->Items);
        for (int slot = 0; slot < items.Count && slot < shownItems.Length; slot++)
        {
            int itemIndex = Math.Max(0, items[slot].Index);
            if (itemIndex == shownItems[slot]) continue;
            shownItems[slot] = itemIndex;
            equipmentIcon[slot].Look = itemIndex > 0 ? "item/" + itemIndex : "";
        }
    }
}
