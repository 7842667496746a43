using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// The list of the player's heirloom sets. While the player presses a set, the list shows its attributes. Players can
/// rename sets and choose the set that a hero wears.
/// </summary>
sealed class InheritPageItems
{
    /// <summary>Stands for a set that the player hasn't bought.</summary>
    const int LockedSet = -1;

    [Id] readonly Node attributeView = null!;

    readonly ScrollList items, attributes;
    readonly Func<int> getWornSet;

    /// <summary>The index of each row in the list.</summary>
    readonly Dictionary<Node, int> rowIndices = [];

    /// <summary>The set in each row.</summary>
    readonly List<int> shownSets = [];
    List<AttributeInfo> totals = [];

    /// <param name="window">contains an "attributeView"</param>
    /// <param name="getWornSet">returns the set that the hero wears</param>
    /// <param name="wearSet">lets the hero wear another set</param>
    /// <param name="onRenamed">called after a set has been renamed</param>
    public InheritPageItems(Node window, ScrollList items, ScrollList attributes, Func<int> getWornSet,
        Action<int> wearSet, Action onRenamed)
    {
        IdAttribute.Bind(this, window);
        this.items = items;
        this.attributes = attributes;
        this.getWornSet = getWornSet;
        attributes.Bind = (row, i) => InheritAttributeItem.Show(row, totals[i]);
        items.Bind = Fill;
        items.OnTap(i =>
        {
            wearSet(shownSets[i]);
            items.Refresh();
        }, "useBtn");
        items.OnTap(i =>
        {
            int number = shownSets[i];
            var scene = window.Scene!;
            NewNameView.GetOrCreate(scene).Show("传承页名称",
                Pages[number].name is { Length: > 0 } storedName ? storedName : HeirloomSets.GetName(Pages[number]),
                name =>
            {
                Pages[number].name = name;
                items.Refresh();
                onRenamed();
                _ = TapDataStorage.Instance.UpdateInheritPage(number, scene.App);
            }, filter: UpdateHeirloomSets.Truncate);
        }, "changeNameBtn");
    }

    static List<InheritPage> Pages => UserManager.Instance.Heirlooms.inheritPageInfos;

    /// <param name="rowCount">number of rows; those without a set are locked</param>
    public void Show(int rowCount)
    {
        shownSets.Clear();
        for (int i = 0; i < rowCount; i++) shownSets.Add(i < Pages.Count ? i : LockedSet);
        items.Count = rowCount;
        items.Offset = 0;
        attributeView.Visible = false;
        items.Refresh();
    }

    /// <summary>Shows the new set in the row where the player has bought it, until the list is opened again.</summary>
    public void Unlock(int entry)
    {
        shownSets[entry] = Pages.Count - 1;
        items.Refresh();
    }

    void Fill(Node row, int entry)
    {
        bool isNewRow = !rowIndices.ContainsKey(row);
        rowIndices[row] = entry;
        if (isNewRow)
            ((Widget)row).Touched += touch => OnShowDetails(touch.Phase is TouchPhase.Down or TouchPhase.Move,
                shownSets[rowIndices[row]]);
        int page = shownSets[entry];
        bool isUsed = page == getWornSet(), isLocked = page == LockedSet;
        ((Widget)row).Look = isUsed ? "row_dark_selected" : "row_dark";
        foreach (string part in (string[])["levelTxt", "nameTxt", "changeNameBtn"]) row.Find(part).Visible = !isLocked;
        (row.Find("useBtn").Visible, row.Find("inUse").Visible) = (!isUsed && !isLocked, isUsed);
        foreach (string part in (string[])["notUnlocked", "unlockBtn"])
            if (row.FindOrNull(part) is { } button) button.Visible = isLocked;
        if (isLocked) return;
        row.Find<Widget>("levelTxt").Text = FormatLevel(Pages[page]);
        row.Find<Widget>("nameTxt").Text = HeirloomSets.GetName(Pages[page]);
    }

    public static string FormatLevel(InheritPage page) =>
        Numbers.FormatLevel(HeirloomSets.GetInheritPageInfo(page.ids, out _));

    void OnShowDetails(bool isDown, int page)
    {
        isDown &= page != LockedSet;
        if (attributeView.Visible == isDown) return;
        attributeView.Visible = isDown;
        if (!isDown) return;
        HeirloomSets.GetInheritPageInfo(Pages[page].ids, out totals);
        attributes.Count = totals.Count;
        attributes.Refresh();
    }
}
