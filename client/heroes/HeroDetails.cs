/*
 * Shows one hero at a time, in one of its looks, and offers to buy or wear that look. The hero and
 * the look number are the state that everything else is drawn from. ShowHero redraws all of it for
 * a new hero and ends in SwitchSkin, which the skin carousel also calls; SwitchSkin updates the
 * stage and calls ShowOffer. ShowOffer alone runs again when a purchase completes, a skin is put
 * on, the panel appears or data changes. Shortly after a hero is shown, the neighbouring ones are
 * prepared in advance.
 */
using Velmora.Client.Shop;
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>A hero on a stage, with skills and skins. Players can buy what they don't own yet.</summary>
public sealed class HeroDetails()
    : Panel("hero", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    /// <summary>
    /// The order of the ratings must match the switch in OnCreate. The animations are indexed by
    /// skill number, where 3 is the passive, so the passive plays "show".
    /// </summary>
    static readonly string[] ratingNames = ["难度", "输出", "生存", "辅助"],
        skillAnimations = ["skill_1", "skill_2", "skill_3", "show"];

    [Id] readonly Widget HeroName = null!, occupationTxt = null!, model = null!, arrowLeftBtn = null!,
        arrowRightBtn = null!;

    /// <summary>
    /// The button to wear a skin, the text that the hero wears it, and the text that explains how to get it.
    /// </summary>
    [Id] readonly Widget wearBtn = null!, wearedTxt = null!, skinDescribe = null!;
    [Id] readonly Widget unlockHeroBtn = null!, unlockCoinObj = null!, unlockVoucherObj = null!, unlockCoinTxt = null!,
        unlockVoucherTxt = null!, unlockVoucherOriginalTxt = null!;
    [Id] readonly Node unlockHeroObj = null!, abilities = null!;
    [Id] readonly ScrollList ratings = null!, heroSkinContent = null!;

    HeroStage stage = null!;
    HeroAbilities skills = null!;
    HeroSkinManager carousel = null!;
    HeroInfo hero = null!;
    /// <summary>
    /// The page to bring back on closing, or null if there is none.
    /// </summary>
    Panel? hiddenPage;

    /// <summary>The shown look: 0 for the original hero, otherwise the number of a skin.</summary>
    int heroOrSkinIndex;
    /// <summary>
    /// The horizontal places of the two prices in the layout, kept because ShowOffer moves a single
    /// price to 0.
    /// </summary>
    float coinPlace, voucherPlace;

    protected override void OnCreate()
    {
        // The callbacks below read the hero, so it needs a value before any row is drawn.
        hero = GameData.Heroes[0];
        stage = new(model, maxOverhang: 130);
        skills = new(abilities, skill => stage.Perform(skillAnimations[skill]));
        carousel = heroSkinContent.Attach(new HeroSkinManager(heroSkinContent, ShowCard, SwitchSkin));
        (coinPlace, voucherPlace) = (unlockCoinObj.Position.X, unlockVoucherObj.Position.X);
        ratings.Bind = (row, i) =>
        {
            int mark = i switch
            {
                0 => hero.Marks.Difficulty,
                1 => hero.Marks.Damage,
                2 => hero.Marks.Survival,
                _ => hero.Marks.Assist
            };
            row.Find<Widget>("what").Text = MenuManager.Localization(ratingNames[i]);
            row.Find<Widget>("pips").Detail = row.Find<Widget>("pips").Detail with { Filled = mark };
        };
        ratings.Count = ratingNames.Length;
        arrowLeftBtn.Clicked += () => SwitchHero(-1);
        arrowRightBtn.Clicked += () => SwitchHero(1);
        unlockHeroBtn.Clicked += () =>
        {
            // Keeps the offer as it was at the click, since CurrentOffer follows whatever hero and
            // look are shown later.
            var offer = CurrentOffer;
            PurchaseDialog.Open(Scene, offer, () =>
            {
                ShowOffer();
                // The player may have switched to another hero before the purchase was complete.
                if (CurrentOffer.Key == offer.Key) stage.CelebratePurchase();
            });
        };
        wearBtn.Clicked += () =>
        {
            // Selecting changes the player's data at once, so ShowOffer can already replace the
            // button with the text.
            HeroCollection.SelectSkin(hero, heroOrSkinIndex);
            ShowOffer();
        };
        ShowHero();
    }

    /// <param name="pageToHide">the page to hide while this one is open</param>
    public void Show(HeroInfo newHero, Panel? pageToHide = null)
    {
        hero = newHero;
        this.hiddenPage = pageToHide;
        ShowHero();
        Open();
        if (pageToHide == null) return;
        App.Scheduler.After(Widgets, .2f, () =>                     // this page covers the other one by then
        {
            // The player may have closed this page within the 0.2 seconds. Close has then made the
            // other page visible again, and it must stay so.
            if (IsOpen) pageToHide.Widgets.Visible = false;
        });
    }

    public override void Close()
    {
        // Show the previous page first, or the home screen would appear for a moment.
        if (IsOpen && hiddenPage != null) hiddenPage.Widgets.Visible = true;
        // Forgets the page, so that closing again doesn't make it visible a second time.
        hiddenPage = null;
        base.Close();
    }

    protected override void OnShow() => ShowOffer();
    /// <summary>
    /// Ownership and the player's coins and vouchers decide what the offer looks like, so new data
    /// means a new offer; the hero and look stay.
    /// </summary>
    protected override void OnDataChanged() => ShowOffer();

    protected override void OnUpdate(float time)
    {
        KeyShortcut.Poll(arrowRightBtn, key: Key.C);
        KeyShortcut.Poll(arrowLeftBtn, key: Key.Z);
    }

    void SwitchHero(int step)
    {
        // There is no wrapping around: at the first hero, a step of -1 gives index -1 and nothing
        // happens, not even the sound.
        if (hero.Index + step < 0 || hero.Index + step >= GameData.Heroes.Length) return;
        GUISoundManager.Instance?.PlayModeSelectionSound();
        hero = GameData.Heroes[hero.Index + step];
        ShowHero();
    }

    void ShowHero()
    {
        HeroName.Text = MenuManager.Localization(hero.HeroName);
        occupationTxt.Text = HeroGrid.GetOccupation(hero.Role);
        (arrowLeftBtn.Enabled, arrowRightBtn.Enabled) = (hero.Index > 0, hero.Index < GameData.Heroes.Length - 1);
        ratings.Refresh();
        skills.Show(hero);
        // Starts with the look that the hero wears, which is 0 if the stored one can't be used.
        heroOrSkinIndex = HeroCollection.GetSelectedSkin(hero);
        // The carousel has one slide more than there are skins, because slide 0 is the original
        // hero.
        carousel.SetSlidesIndex(heroOrSkinIndex, hero.Skins.Length + 1);
        SwitchSkin(heroOrSkinIndex);
        // Restarts the wait with every switch. A player who flips quickly through the heroes
        // causes preloading only for the one where they pause for 0.1 seconds.
        App.Scheduler.Cancel(this);
        App.Scheduler.After(this, .1f, PreloadNeighbours);
    }

    /// <summary>
    /// Prepares what the player may look at next: the hero's other skins, and the neighbouring heroes.
    /// </summary>
    void PreloadNeighbours()
    {
        for (int look = 0; look <= hero.Skins.Length; look++) stage.Preload(HeroCollection.GetArtName(hero, look));
        // The next hero comes before the previous one; at either end of the list, the missing
        // neighbour is skipped.
        foreach (int index in (int[])[hero.Index + 1, hero.Index - 1])
        {
            if (index < 0 || index >= GameData.Heroes.Length) continue;
            var nextHero = GameData.Heroes[index];
            // Only the look that a neighbour wears is prepared for the stage, since that is the
            // one ShowHero starts with.
            stage.Preload(HeroCollection.GetArtName(nextHero, HeroCollection.GetSelectedSkin(nextHero)));
            skills.Preload(nextHero);
            App.Prerenderer.PrepareText(MenuManager.Localization(nextHero.HeroName), HeroName.Style);
            App.Prerenderer.PrepareText(HeroGrid.GetOccupation(nextHero.Role), occupationTxt.Style);
            // An existing card supplies the widget and the text style to prepare for. Without one,
            // the neighbour's cards are left out, but its stage image and texts are already
            // prepared.
            if (heroSkinContent.Children is not [var card, ..]) continue;
            for (int look = 0; look <= nextHero.Skins.Length; look++)
            {
                App.Prerenderer.PrepareLook(card.Find<Widget>("portraitImg"), GetCardLook(nextHero, look));
                App.Prerenderer.PrepareText(GetLookName(nextHero, look), card.Find<Widget>("nameTxt").Style);
            }
        }
    }

    /// <summary>
    /// Looks count from 1 for skins while the array counts from 0, so look 2 is Skins[1].
    /// </summary>
    static string GetLookName(HeroInfo hero, int look) =>
        MenuManager.Localization(look == 0 ? "经典" : hero.Skins[look - 1].Name);

    static string GetCardLook(HeroInfo hero, int look) => "cat/" + HeroCollection.GetArtName(hero, look);

    void ShowCard(Node card, int look)
    {
        card.Find<Widget>("portraitImg").Look = GetCardLook(hero, look);
        card.Find<Widget>("nameTxt").Text = GetLookName(hero, look);
    }

    void SwitchSkin(int look)
    {
        // Set before ShowOffer, which reads the look from this field through CurrentOffer.
        heroOrSkinIndex = look;
        stage.Show(HeroCollection.GetArtName(hero, look));
        ShowOffer();
    }

    Offer CurrentOffer => heroOrSkinIndex == 0 ? Offer.OfHero(hero) : Offer.OfSkin(hero, heroOrSkinIndex);

    /// <summary>Shows what the player can do with this look: buy it or wear it.</summary>
    void ShowOffer()
    {
        bool isOwned = HeroCollection.Owns(hero, heroOrSkinIndex);
        // This can be true for a hero that the player doesn't own, because the selected look falls
        // back to 0. That is why the button and the text below also ask for ownership.
        bool isWorn = HeroCollection.GetSelectedSkin(hero) == heroOrSkinIndex;
        var offer = CurrentOffer;
        (unlockCoinObj.Visible, unlockVoucherObj.Visible) = (offer.Coins > 0, offer.Vouchers > 0);
        // Together with ownership this picks exactly one of four things to show: the wear button,
        // the worn text, the purchase box, or the hint on how to get the look.
        bool isSold = offer.Coins > 0 || offer.Vouchers > 0;
        (wearBtn.Visible, wearedTxt.Visible) = (isOwned && !isWorn, isOwned && isWorn);
        (unlockHeroObj.Visible, skinDescribe.Visible) = (!isOwned && isSold, !isOwned && !isSold);
        // An owned look shows neither prices nor the hint, so their texts may keep the values of
        // the look before.
        if (isOwned) return;
        unlockCoinTxt.Text = Numbers.Format(offer.Coins);
        unlockVoucherTxt.Text = Numbers.Format(offer.Vouchers);
        unlockVoucherOriginalTxt.Text = Numbers.Format(offer.OriginalVouchers);
        // An original price of 0 means that there is none to show beside the current one.
        unlockVoucherOriginalTxt.Visible = offer.OriginalVouchers > 0;
        skinDescribe.Text = MenuManager.Localization(offer.HowToGet);
        // Having exactly the price is enough: 500 coins pay for an offer of 500.
        PriceTag.ApplyStyle(unlockCoinObj, offer.Coins <= UserManager.Instance.Coin);
        PriceTag.ApplyStyle(unlockVoucherObj, offer.Vouchers <= UserManager.Instance.Voucher);
        // A single price is centred.
        (unlockCoinObj.Position.X, unlockVoucherObj.Position.X) = offer.Coins > 0 && offer.Vouchers > 0
            ? (coinPlace, voucherPlace) : (0, 0);
    }
}
