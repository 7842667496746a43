using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Equipment;

/// <summary>
/// The page on which the player chooses the items that each hero buys in matches, and their order. The lower part shows
/// all equipment of the match shop.
/// </summary>
public sealed class PreparationView() : Panel("builds", opens: static sounds => sounds.PlayEnterEquipmentSound())
{
    static readonly string[] groups = ["physics", "magic", "defense", "move"];

    [Id] readonly ScrollList slots = null!, scroll = null!;
    [Id] readonly Widget tab0 = null!, selectionHero = null!, portrait = null!, HeroName = null!, change = null!,
        restore = null!, cancel = null!, determine = null!;
    [Id] readonly Widget detailIcon = null!, detailName = null!, price = null!, text = null!;
    [Id] readonly Node editing = null!, details = null!;

    EquipmentCatalogue catalogue = null!;
    ItemBuild build = null!;
    CommodityInfo? selectionCommodityInfo;
    int chosenSlot = -1;

    /// <summary>Whether the player is editing the build.</summary>
    bool isChangePreparation;

    /// <summary>Whether the account has a build for every hero.</summary>
    bool isComplete;

    protected override void OnCreate()
    {
        tab0.Clicked += () => SwitchTo(GetOrCreate<InheritView>(Scene).SelectHero(build.Hero));
        var tabs = new Tabs([.. groups.Select(Widgets.Find<Widget>)], selectedIndex: 1);
        catalogue = new(scroll, tabs, firstPosition: default, columnDistance: 350,
            item => Choose(item, -1, item.Index));
        slots.Bind = FillSlot;
        slots.OnTap(slot => Choose(null, slot, build[slot]));
        slots.OnTap(Add, "AddBtn");
        slots.OnTap(slot => Edit(() => build.Replace(slot, selectionCommodityInfo!.Index)), "ReplaceBtn");
        slots.OnTap(slot => Edit(() => build.Clear(slot)), "ClearBtn");
        slots.Count = ItemBuild.SlotCount;
        selectionHero.Clicked += () => SelectionHero.GetOrCreate(Scene, OnSelectionHeroAction).ChangeActive();
        change.Clicked += () => Edit(() => ShowButton(true));
        restore.Clicked += () => Confirm("提示", "是否恢复默认出装", "确定", () => Edit(build.RestoreDefault));
        cancel.Clicked += () =>
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            ShowButton(false);
            OnSelectionHeroAction(build.Hero);
        };
        determine.OnTapAsync(async () =>
        {
            Edit(() => ShowButton(false));
            await build.Save();
        });
        ShowButton(false);
        OnSelectionHeroAction(GameData.Heroes[0]);
    }

    /// <summary>When the account's builds have been loaded, adds a build for every hero that has none.</summary>
    protected override async void OnShow()
    {
        if (isComplete) return;
        await Cloud.RunAndLogErrors(async () =>
        {
            bool isLoaded = await LoginManager.WaitForPlayer(this);
            if (!isLoaded || isComplete) return;
            isComplete = true;
            var saveTask = ItemBuild.AddMissingBuilds(App.Preferences);
            if (!isChangePreparation) OnSelectionHeroAction(build.Hero);
            await saveTask;
        });
    }

    /// <summary>Selects the hero of the previous page, unless the player is editing a build.</summary>
    public PreparationView SelectHero(HeroInfo hero)
    {
        if (hero != build.Hero && !isChangePreparation) OnSelectionHeroAction(hero);
        return this;
    }

    /// <summary>Shows the build of a hero that the player has selected.</summary>
    void OnSelectionHeroAction(HeroInfo hero)
    {
        build = new(hero, App.Preferences);
        portrait.Look = "avatar/" + hero.Folder;
        HeroName.Text = MenuManager.Localization(hero.HeroName);
        // An item from the catalogue stays selected, because the player may want it for several heroes.
        bool isFromCatalogue = selectionCommodityInfo != null && chosenSlot < 0;
        if (!isFromCatalogue)
        {
            ShowDetails(catalogue.InfoOf(build[0]));
            if (selectionCommodityInfo != null) catalogue.ShowCategoryOf(selectionCommodityInfo.Index);
            chosenSlot = selectionCommodityInfo != null ? 0 : -1;
            catalogue.Choose(null);
        }
        slots.Refresh();
    }

    void FillSlot(Node row, int slot)
    {
        int commodity = build[slot];
        bool isEmpty = commodity < 0;
        bool hasChosen = selectionCommodityInfo != null;
        row.Find("IconImg").Visible = !isEmpty;
        if (!isEmpty) row.Find<Widget>("IconImg").Look = "item/" + commodity;
        row.Find<Widget>("cell").Look = isEmpty ? "cell_0" : "cell_1";
        row.Find("aperture").Visible = slot == chosenSlot;
        row.Find("AddBtn").Visible = isChangePreparation && isEmpty;
        row.Find("ReplaceBtn").Visible = isChangePreparation && !isEmpty && hasChosen;
        row.Find("ClearBtn").Visible = isChangePreparation && !isEmpty && !hasChosen;
    }

    /// <summary>Selects an item. A second tap deselects it.</summary>
    void Choose(ShopItem? item, int slot, int commodity)
    {
        GUISoundManager.Instance?.PlayHeroChoseClick();
        var info = catalogue.InfoOf(commodity);
        if (info != null) ShowDetails(info == selectionCommodityInfo ? null : info);
        chosenSlot = slot;
        catalogue.Choose(selectionCommodityInfo == null ? null : item);
        slots.Refresh();
    }

    /// <summary>Selects an item and shows its details; null deselects the current one.</summary>
    void ShowDetails(CommodityInfo? info)
    {
        selectionCommodityInfo = info;
        catalogue.HideLines();
        foreach (var part in details.Children) part.Visible = info != null;
        if (info == null) return;
        detailIcon.Look = "item/" + info.Index;
        detailName.Text = MenuManager.Localization(info.Name);
        price.Text = Numbers.Format(info.Price);
        string description = CommodityTexts.FormatDescription(info, !App.Texts.IsLatin);
        text.Text = description[(description.IndexOf('\n') + 1)..];                 // detailName shows the first line
        catalogue.ShowLines(info);
    }

    void Add(int slot)
    {
        if (selectionCommodityInfo is { } selectedInfo) Edit(() => build.Add(slot, selectedInfo.Index));
        else ShowToast("请选择装备");
    }

    void Edit(Action action)
    {
        action();
        slots.Refresh();
    }

    void ShowButton(bool isEditing)
    {
        isChangePreparation = isEditing;
        editing.Visible = isEditing;
        change.Visible = !isEditing;
    }
}
