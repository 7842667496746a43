using Velmora.Sim;

namespace Velmora.Client.Equipment;

/// <summary>
/// The equipment for sale in four categories, one for each tab. Basic items are on the left, and the best ones on the
/// right. Lines connect the selected item with its components.
/// </summary>
public sealed class EquipmentCatalogue
{
    const int RowHeight = 150, BottomMargin = 40;

    readonly ScrollList scroll;
    readonly Tabs tabs;
    readonly Func<Node> createRow;
    readonly Action<ShopItem> onItemTapped;
    readonly Node page = new();
    readonly Node? shelves;
    readonly Dictionary<int, (CommodityInfo Info, ShopItem Item)> items = [];

    /// <param name="scroll">the list that shows the items; its row is the template of an item</param>
    /// <param name="tabs">the tabs for physical attack, magic, defence and movement</param>
    /// <param name="firstPosition">position of the first item in a category</param>
    /// <param name="columnDistance">distance between two columns</param>
    /// <param name="onItemTapped">runs when the player taps an item</param>
    /// <param name="shelves">a background for each row, which scrolls with the items</param>
    public EquipmentCatalogue(ScrollList scroll, Tabs tabs, Vector2 firstPosition, float columnDistance,
        Action<ShopItem> onItemTapped, Node? shelves = null)
    {
        this.scroll = scroll;
        this.tabs = tabs;
        this.onItemTapped = onItemTapped;
        this.shelves = shelves;
        createRow = scroll.CreateRow;
        if (shelves != null) page.Add(shelves);
        foreach (var info in GameData.ShopEquipment)
        {
            var place = new Vector2(columnDistance * (Column(info.Index) - 1), RowHeight * (Row(info.Index) - 1));
            page.Add(AddCommodity(info, firstPosition + place));
        }
        scroll.CreateRow = () => page;
        scroll.Count = 1;
        tabs.Changed += group =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
            HideLines();
            ShowGroup(group);
        };
        ShowGroup(tabs.SelectedIndex);
    }

    public ShopItem? ItemOf(int commodity) => items.GetValueOrDefault(commodity).Item;
    public CommodityInfo? InfoOf(int commodity) => items.GetValueOrDefault(commodity).Info;

    /// <summary>Creates another button like those in the list, for example for the hero's inventory.</summary>
    public ShopItem CreateItem()
    {
        var button = (Widget)createRow();
        var item = button.Attach(new ShopItem(button));
        button.Clicked += () => onItemTapped(item);
        return item;
    }

    /// <summary>Switches to the category of this commodity.</summary>
    public void ShowCategoryOf(int commodity)
    {
        if (InfoOf(commodity) is not { } info) return;
        tabs.Select((int)info.Type, silent: true);
        ShowGroup(tabs.SelectedIndex);
    }

    /// <summary>Highlights one item instead of the last one; null highlights none.</summary>
    public void Choose(ShopItem? selectedItem)
    {
        foreach (var (_, item) in items.Values) item.IsChosen = item == selectedItem;
    }

    Node AddCommodity(CommodityInfo info, Vector2 position)
    {
        var item = CreateItem();
        var node = item.Node;
        node.Anchor = Vector2.Zero;
        node.Pivot = new(.5f);
        node.Position = position + node.Size / 2;
        item.SetIcon(info.Index);
        item.SetName(MenuManager.Localization(info.Name), info.Price);
        items.TryAdd(info.Index, (info, item));
        return node;
    }

    /// <summary>
    /// Shows a category. All its items are in a single row of the list, which is as high as the category.
    /// </summary>
    void ShowGroup(int group)
    {
        int rows = 0;
        foreach (var (info, item) in items.Values)
        {
            bool isShown = (int)info.Type == group;
            item.Node.Visible = isShown;
            if (isShown) rows = Math.Max(rows, Row(info.Index));
        }
        for (int i = 0; i < shelves?.Children.Count; i++) shelves.Children[i].Visible = i < rows;
        page.Size = new(scroll.Size.X, rows * RowHeight + BottomMargin);
        scroll.Step = new(0, page.Size.Y);
        scroll.Offset = 0;
    }

    // The index contains the position: 1203 is in the first category, second column, third row.
    internal static int Column(int commodity) => commodity / 100 % 10;
    static int Row(int commodity) => commodity % 100;

    // ---- the lines

    public void HideLines()
    {
        foreach (var (_, item) in items.Values) item.HideLines();
    }

    /// <summary>Draws the lines from an item to its components, and from each component to its components.</summary>
    public void ShowLines(CommodityInfo target)
    {
        foreach (int part in target.SynthesisIndexs)
        {
            if (InfoOf(part) is not { } info) continue;
            Connect(part, target.Index);
            ShowLines(info);
        }
    }

    /// <summary>The pieces of a line around an item: horizontal, up and down, on its right and on its left.</summary>
    const int Right = 1, RightUp = 2, RightDown = 3, Left = 4, LeftUp = 5, LeftDown = 6;

    /// <summary>
    /// Draws the line from a component to an item in the next column. If their rows differ, the line is vertical beside
    /// the lower one of the two.
    /// </summary>
    void Connect(int part, int target)
    {
        bool isNextColumn = part / 1000 == target / 1000 && Column(target) == Column(part) + 1;
        if (!isNextColumn) return;
        Show(part, Right);
        Show(target, Left);
        bool isPartLower = Row(part) > Row(target);
        int lower = isPartLower ? part : target;
        int topRow = Math.Min(Row(part), Row(target)), bottomRow = Row(lower);
        for (int row = topRow; row <= bottomRow; row++)
        {
            int item = lower - bottomRow + row;
            if (row > topRow) Show(item, isPartLower ? RightUp : LeftUp);
            if (row < bottomRow) Show(item, isPartLower ? RightDown : LeftDown);
        }

        void Show(int commodity, int piece) => ItemOf(commodity)?.ShowLine(piece);
    }
}
