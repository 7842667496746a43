using Velmora.Client.Equipment;
using Velmora.Client.Rewards;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// A hero with the nine heirlooms that it wears, the attributes that they add, and the other heirlooms for each slot.
/// </summary>
public sealed class InheritView() : Panel("gear", opens: static sounds => sounds.PlayEnterEquipmentSound())
{
    const float GlowInterval = .08f;

    [Id] readonly Widget hero = null!, selectionHero = null!, chest = null!, oneClickUpgradeBtn = null!, tab1 = null!;
    [Id] readonly ScrollList slots = null!;

    HeroInfo wearer = null!;
    HeroStage stage = null!;
    InheritStatisticsView statisticsView = null!;
    BackupInheritView backupInheritView = null!;
    OneClickUpgradeView oneClickUpgradeView = null!;

    /// <summary>The selected set.</summary>
    int pageIndex;

    /// <summary>The selected slot; -1 for none.</summary>
    int equipIndex = -1;

    static UserManager Player => UserManager.Instance;

    /// <summary>The selected set; null if the account hasn't loaded yet.</summary>
    public InheritPage? Page =>
        pageIndex < Player.Heirlooms.inheritPageInfos.Count ? Player.Heirlooms.inheritPageInfos[pageIndex]
            : null;

    /// <summary>
    /// Shows dots on a button of the home screen if the player can improve the set that they have viewed last. Works
    /// even if this page has never been opened.
    /// </summary>
    public static void ShowDots(Node button, Preferences preferences)
    {
        string hero = (FindOrNull(button.Scene!, "gear") as InheritView)?.wearer.HeroName
            ?? GameData.Heroes[0].HeroName;
        var page = Player.Heirlooms.inheritPageInfos.ElementAtOrDefault(HeirloomSets.GetSelectedSet(hero, preferences));
        HeirloomBadges.GetRedDotData(page, out bool isRed, out int green);
        (button.Find("preparationRedDot").Visible, button.Find("inheritGreenDot").Visible) = (isRed, green > 0);
        button.Find<Widget>("greenDotCountTxt").Text = Numbers.FormatForDot(green);
    }

    protected override void OnCreate()
    {
        stage = new(hero);
        statisticsView = new(Widgets.Find("statisticsView"));
        backupInheritView = new(Widgets.Find("backupInheritView"), text => ShowToast(text));
        oneClickUpgradeView = AddWindow("oneClickUpgradeView", new OneClickUpgradeView(OnUpgraded));
        var pages = AddWindow("InheritPageView", new InheritPageView(() => pageIndex, UsePage, UpdateInfo));
        slots.Bind = (row, place) => InheritItem.Show(row, place, Page!.ids[place], place == equipIndex);
        slots.OnTap(OnSelectionInheritItem);
        OnTap("page", pages.SetActive);
        OnTap("oneClickUnloadBtn", OnOneClickUnload);
        OnTap("oneClickUpgradeBtn", () => oneClickUpgradeView.ShowOneClickUpgrade(Page!.ids));
        OnTap("closeInfo", CloseAlternatives);
        Widgets.Find("closeInfo").Attach(new KeyShortcut());
        OnTap("equip", () => RunForChosenHeirloom(OnEquip));
        OnTap("upgrade", () => RunForChosenHeirloom(oneClickUpgradeView.ShowInheritUpgrade));
        selectionHero.Clicked += () => SelectionHero.GetOrCreate(Scene, OnSelectionHeroAction).ChangeActive();
        tab1.Clicked += () => SwitchTo(GetOrCreate<PreparationView>(Scene).SelectHero(wearer));
        chest.Clicked += () => GetOrCreate(Scene, "chests")!.SetActive();
        OnSelectionHeroAction(GameData.Heroes[0]);
    }

    void OnTap(string id, Action action) => Widgets.Find<Widget>(id).Clicked += () =>
    {
        if (Page != null) action();
    };

    /// <summary>Refreshes the page, because chests may have contained new heirlooms since it was last shown.</summary>
    protected override async void OnShow()
    {
        CloseAlternatives();
        if (Page != null && LoginManager.PlayerLoaded.IsCompleted)
        {
            UpdateInfo();
            return;
        }
        await Cloud.RunAndLogErrors(async () =>
        {
            if (await LoadingOverlay.ShowWhile(Node, LoginManager.WaitForPlayer(this))) OnSelectionHeroAction(wearer);
        });
    }

    /// <summary>Selects the hero of the previous page.</summary>
    public InheritView SelectHero(HeroInfo hero)
    {
        if (hero != wearer) OnSelectionHeroAction(hero);
        return this;
    }

    /// <summary>Shows the set of a hero that the player has selected.</summary>
    void OnSelectionHeroAction(HeroInfo newHero)
    {
        wearer = newHero;
        pageIndex = HeirloomSets.GetSelectedSet(wearer.HeroName, App.Preferences);
        selectionHero.Text = MenuManager.Localization(wearer.HeroName);
        stage.Show(HeroCollection.GetArtName(wearer, HeroCollection.GetSelectedSkin(wearer)));
        CloseAlternatives();
    }

    void UsePage(int page)
    {
        pageIndex = page;
        HeirloomSets.SelectSet(wearer.HeroName, page, App.Preferences);
        CloseAlternatives();
    }

    /// <summary>Refreshes the page, because players can open chests in front of it and get new heirlooms.</summary>
    protected override void OnDataChanged() => UpdateInfo();

    /// <summary>Updates everything after heirlooms, levels or names have changed.</summary>
    void UpdateInfo()
    {
        slots.Count = Page?.ids.Count ?? 0;
        slots.Refresh();
        TreasureChestView.ShowOn(chest);
        if (Page == null) return;
        statisticsView.UpdateInfo(Page);
        // The gold button is the next step. Players without heirlooms must open a chest.
        bool hasPieces = Player.Heirlooms.infos.Count > 0;
        App.Screens.ApplyLook(chest, hasPieces ? "btn_blue" : "btn_gold");
        App.Screens.ApplyLook(oneClickUpgradeBtn, hasPieces ? "btn_gold" : "btn_blue");
        if (backupInheritView.Visible) backupInheritView.Refresh();
    }

    void OnUpgraded(IReadOnlyCollection<int> pieces)
    {
        UpdateInfo();
        float glowDelay = 0;
        foreach (var (place, slot) in slots.Children.Index())
        {
            if (!pieces.Contains(Page!.ids[place])) continue;
            glowDelay += GlowInterval;
            GlowEffect.Highlight(slot, slot.Find("bg"), glowDelay);
        }
    }

    // ---- slots and their alternatives

    /// <summary>Shows all heirlooms for the slot that the player has tapped.</summary>
    void OnSelectionInheritItem(int place)
    {
        equipIndex = place;
        backupInheritView.Show(place, Page!.ids[place]);
        (statisticsView.Visible, backupInheritView.Visible) = (false, true);
        slots.Refresh();
    }

    void CloseAlternatives()
    {
        equipIndex = -1;
        (statisticsView.Visible, backupInheritView.Visible) = (true, false);
        UpdateInfo();
    }

    void RunForChosenHeirloom(Action<InheritInfo> action)
    {
        if (backupInheritView.ChosenHeirloom is { } heirloom) action(heirloom);
        else ShowToast("请选择装备");
    }

    void OnEquip(InheritInfo heirloom)
    {
        Page!.ids[equipIndex] = heirloom.id;
        backupInheritView.Equip(heirloom.id);
        Save();
    }

    /// <summary>Removes all heirlooms from the set.</summary>
    void OnOneClickUnload()
    {
        Page!.ids = [.. new int[HeirloomSets.SlotCount]];
        Save();
    }

    void Save()
    {
        _ = TapDataStorage.Instance.UpdateInheritPage(pageIndex, App);
        UpdateInfo();
    }
}
