/*
 * Rebuilds two lists of entries, from the player's finds and from the table of definitions, each
 * time the panel is shown, and displays one of them at a time. ShowEntry draws the rows of both
 * and shows an entry without a value as unknown. Rows fetch their entries by index, so ShowOwned
 * and Filter set Count to the length of the list behind the rows before they refresh.
 * InitCollectionCards must run before either.
 */
using Velmora.Screen.Text;

namespace Velmora.Client.PetHome;

/// <summary>The items that the player's cats have found, and a list of all items that cats can find.</summary>
public sealed class CollectionView() : Panel("petbook", opens: static sounds => sounds.PlayEnterTaskListSound())
{
    /// <param name="Value">null if no cat has found the item</param>
    sealed record Entry(CollectionDefine Define, int? Value);

    /// <summary>
    /// Name colours of unknown items, indexed by rarity - 1, so each rarity from 1 to 5 needs one.
    /// </summary>
    static readonly Color[] unknownColours =
        [new(173, 173, 173), new(131, 205, 154), new(160, 90, 195), new(228, 139, 99), new(233, 100, 203)];

    /// <summary>The items that the player has.</summary>
    [Id] readonly ScrollList content = null!;

    /// <summary>All items that cats can find, or those of one rarity.</summary>
    [Id] readonly ScrollList encyclopedia = null!;

    /// <summary>The buttons that select a rarity.</summary>
    [Id] readonly Node subPanel = null!;
    [Id] readonly Node emptyContent = null!;
    [Id] readonly Widget toggle0 = null!, toggle1 = null!, arrow = null!, collectTotalValue = null!;
    [Id] readonly Widget[] subToggles = null!;
    Tabs rarities = null!;
    CollectionPopUp collectionPopUp = null!;
    List<Entry> myCollectionItems = [], collectionItems = [], shownEntries = [];
    /// <summary>
    /// Taken from the first row drawn, before its style is changed.
    /// </summary>
    TextStyle plainStyle = null!;

    protected override void OnCreate()
    {
        collectionPopUp = AddWindow("collectionPopUp", new CollectionPopUp());
        _ = new Tabs([toggle0, toggle1]);
        toggle0.Clicked += () => ShowWithSound(ShowOwned);
        toggle1.Clicked += () => ShowWithSound(ShowAll);
        rarities = new(subToggles);
        rarities.Changed += rarity => ShowWithSound(() => Filter(rarity));
        // The lambda reads the field anew for each row, because InitCollectionCards and Filter
        // replace the lists; a list passed directly would go stale.
        BindList(content, () => myCollectionItems);
        BindList(encyclopedia, () => shownEntries);
    }

    /// <summary>Adds the items that were found since the panel was last open, and keeps the selected page.</summary>
    protected override void OnShow()
    {
        InitCollectionCards();
        collectTotalValue.Text =
            PetTexts.JoinLabel("总收藏值：", Numbers.Format(myCollectionItems.Sum(static entry => entry.Value ?? 0)));
        // shownEntries still holds entries from before the rebuild, so the filter has to run
        // again.
        if (encyclopedia.Visible) Filter(rarities.SelectedIndex);
        else ShowOwned();
    }

    /// <summary>Lists the items that the player has, the rarest first, and all items, the most common first.</summary>
    void InitCollectionCards()
    {
        // A copy, so that sorting doesn't reorder the player's own list.
        List<PetCollectionInfo> owned = [.. UserManager.Instance.petInfo.collections];
        owned.Sort(static (a, b) => a.rarity != b.rarity ? b.rarity.CompareTo(a.rarity) : b.value.CompareTo(a.value));
        // Finds whose code has no definition are dropped, and so don't count towards the total
        // value either.
        myCollectionItems =
            [.. owned.Select(static find => (Define: CollectionConfig.OfGame.Find(find.code), find.value))
            .Where(static find => find.Define != null).Select(static find => new Entry(find.Define!, find.value))];
        // If a code occurs twice with equal rarity, Find returns the more valuable one, as owned
        // is sorted. No match gives null, which marks the item as not found.
        collectionItems = [.. CollectionConfig.OfGame.collectionDefines.OrderBy(static define => define.rarity)
            .ThenBy(static define => define.minValue)
            .Select(define => new Entry(define, owned.Find(find => find.code == define.code)?.value))];
    }

    void BindList(ScrollList list, Func<List<Entry>> entries)
    {
        list.Bind = (row, i) => ShowEntry(row, entries()[i]);
        list.OnTap(i =>
        {
            // Matches only entries with a value, so a tap on an unknown item does nothing.
            if (entries()[i] is { Value: { } value, Define: var define }) collectionPopUp.ShowPopUp(define, value);
        });
    }

    void ShowEntry(Node row, Entry entry)
    {
        var (define, value) = entry;
        int rarity = CollectionRarityUtils.ConvertCollectionRarity(define.rarity);
        // Rarity 1 gives CollectCommon itself and rarity 4 the value three higher, so these enum
        // values must stay consecutive and in order of rarity.
        var cardImages = CardUIAsset.GetAsset(CardRarityEnum.CollectCommon + rarity - 1);
        row.Find<Widget>("background").Look = cardImages.background;
        row.Find<Widget>("boarder").Look = cardImages.border;
        row.Find<Widget>("separator").Look = cardImages.separator;
        row.Find<Widget>("colImage").Look = $"item/find_{define.code}{(value == null ? "1" : "")}";
        var name = row.Find<Widget>("colName");
        plainStyle ??= name.Style;
        (name.Text, name.Style) = value == null
            ? ("???", plainStyle with { Colour = unknownColours[rarity - 1] })
            : (MenuManager.Localization(define.name), plainStyle);
        row.Find<Widget>("colRarity").Text = value == null
            ? "" : MenuManager.Localization(CollectionRarityUtils.TransferRarityText(define.rarity));
        row.Find<Widget>("colValue").Text = value is { } worth ? Numbers.Format(worth) : "";
    }

    static void ShowWithSound(Action showPage)
    {
        GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
        showPage();
    }

    void ShowOwned()
    {
        SelectList(isAll: false);
        content.Count = myCollectionItems.Count;
        emptyContent.Visible = myCollectionItems.Count == 0;
        subPanel.Visible = false;
        arrow.Rotation = -90;
        content.Offset = 0;
        content.Refresh();
    }

    /// <summary>Shows all items. A second tap shows or hides the rarities to filter by.</summary>
    void ShowAll()
    {
        // Must be read before SelectList, which makes the encyclopedia visible.
        bool wereOwnedItemsVisible = !encyclopedia.Visible;
        SelectList(isAll: true);
        emptyContent.Visible = false;
        // Coming from the owned items, the buttons appear in any case. Another tap while they are
        // visible hides them, and the method returns below with filter and scroll position
        // unchanged.
        subPanel.Visible = wereOwnedItemsVisible || !subPanel.Visible;
        arrow.Rotation = subPanel.Visible ? 90 : -90;
        if (!wereOwnedItemsVisible) return;
        rarities.Select(0, silent: true);
        Filter(0);
    }

    void SelectList(bool isAll) => (content.Visible, encyclopedia.Visible) = (!isAll, isAll);

    void Filter(int rarity)
    {
        // 0 selects all items. Rarities are converted first, so an item with rarity 9 appears
        // under 1.
        shownEntries = rarity == 0
            ? collectionItems
            : collectionItems.FindAll(entry =>
                CollectionRarityUtils.ConvertCollectionRarity(entry.Define.rarity) == rarity);
        encyclopedia.Count = shownEntries.Count;
        encyclopedia.Offset = 0;
        encyclopedia.Refresh();
    }
}
