using Velmora.Sim;

namespace Velmora.Client.Equipment;

/// <summary>
/// All that can be bought, in four cabinets of which a tab shows one: simple things at the left, the finest at the right, and
/// yarn that ties a thing to its parts. <c>new Cabinets(scroll, tabs, first: default, column: 350, tapped: Show)</c>
/// </summary>
public sealed class Cabinets
{
    const int RowHeight = 150, Foot = 40;

    readonly ScrollList scroll;
    readonly Tabs tabs;
    readonly Func<Node> make;
    readonly Action<ShopItem> tapped;
    readonly Node page = new();
    readonly Node? shelves;
    readonly Dictionary<int, (CommodityInfo Info, ShopItem Item)> goods = [];

    /// <param name="scroll">a list whose row is one thing</param>
    /// <param name="tabs">physics, magic, defense, move</param>
    /// <param name="first">where the first thing of a cabinet stands</param>
    /// <param name="column">from one column to the next</param>
    /// <param name="shelves">a board for each row, which scrolls along behind</param>
    public Cabinets(ScrollList scroll, Tabs tabs, Vector2 first, float column, Action<ShopItem> tapped, Node? shelves = null)
    {
        (this.scroll, this.tabs) = (scroll, tabs);
        make = scroll.Make;
        (this.tapped, this.shelves) = (tapped, shelves);
        if (shelves != null) page.Add(shelves);
        foreach (var info in GameData.Goods) page.Add(Put(info, first + new Vector2(column * (Column(info.Index) - 1), RowHeight * (Row(info.Index) - 1))));
        (scroll.Make, scroll.Count) = (() => page, 1);
        tabs.Changed += group =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            HideLines();
            Turn(group);
        };
        Turn(tabs.Chosen);
    }

    public ShopItem? ItemOf(int commodity) => goods.GetValueOrDefault(commodity).Item;
    public CommodityInfo? InfoOf(int commodity) => goods.GetValueOrDefault(commodity).Info;

    /// <summary>Another button like those in the cabinets, as for what the hero carries.</summary>
    public ShopItem Make()
    {
        var button = (Widget)make();
        var item = button.Attach(new ShopItem(button));
        button.Clicked += () => tapped(item);
        return item;
    }

    /// <summary>Turns to the cabinet in which it stands.</summary>
    public void TurnTo(int commodity)
    {
        if (InfoOf(commodity) is not { } info) return;
        tabs.Choose((int)info.Type, silent: true);
        Turn(tabs.Chosen);
    }

    /// <summary>Frames one thing alone, or none.</summary>
    public void Choose(ShopItem? chosen)
    {
        foreach (var (_, item) in goods.Values) item.IsChosen = item == chosen;
    }

    Node Put(CommodityInfo info, Vector2 at)
    {
        var item = Make();
        var node = item.Node;
        (node.Anchor, node.Pivot, node.At) = (Vector2.Zero, new(.5f), at + node.Size / 2);
        item.SetIcon(info.Index);
        item.SetName(MenuManager.Localization(info.Name), info.Price);
        goods.TryAdd(info.Index, (info, item));
        return node;
    }

    /// <summary>All cabinets are one long row of the list, so they scroll as all lists do.</summary>
    void Turn(int group)
    {
        int rows = 0;
        foreach (var (info, item) in goods.Values)
            if (item.Node.Visible = (int)info.Type == group) rows = Math.Max(rows, Row(info.Index));
        for (int i = 0; i < shelves?.Kids.Count; i++) shelves.Kids[i].Visible = i < rows;
        page.Size = new(scroll.Size.X, rows * RowHeight + Foot);
        (scroll.Step, scroll.Offset) = (new(0, page.Size.Y), 0);
    }

    // An index tells where a thing stands: 1203 is in the first cabinet, second column, third row.
    static int Column(int commodity) => commodity / 100 % 10;
    static int Row(int commodity) => commodity % 100;

    // ---- the yarn

    public void HideLines()
    {
        foreach (var (_, item) in goods.Values) item.HideLines();
    }

    /// <summary>Ties a thing to its parts, and those to theirs.</summary>
    public void ShowLines(CommodityInfo target)
    {
        foreach (int part in target.SynthesisIndexs)
            if (InfoOf(part) is { } info)
            {
                Tie(part, target.Index);
                ShowLines(info);
            }
    }

    /// <summary>From a part to what it becomes, when that stands in the next column: a stub at each, and between their rows a run.</summary>
    void Tie(int part, int target)
    {
        if (part / 1000 != target / 1000 || Column(target) != Column(part) + 1) return;
        Show(part, 1);
        Show(target, 4);
        int from = Row(part), to = Row(target);
        if (to < from)
            for (int row = from; row >= to; row--)
            {
                if (row != to) Show(part - from + row, 2);
                if (row != from) Show(part - from + row, 3);
            }
        else
            for (int row = to; row >= from; row--)
            {
                if (row != from) Show(target - to + row, 5);
                if (row != to) Show(target - to + row, 6);
            }

        void Show(int commodity, int piece) => ItemOf(commodity)?.ShowLine(piece);
    }
}
