using Velmora.Client.Heroes;
using Velmora.Client.Shop;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The chosen hero on its stage, and its skins.</summary>
public sealed partial class CharacterSelectionManager
{
    const float SkinGap = 22;

    [Id] readonly Node Content = null!;                     // the list of heroes
    [Id] readonly Node locked = null!;                      // the chosen hero and its skins
    [Id] readonly Node CharacterInfoUI = null!;             // information about a hero from the list
    [Id] readonly ScrollList SkinParent = null!;            // the list of skins
    [Id] readonly Widget heroOrSkin = null!;                // where the chosen hero stands

    HeroSheet sheet = null!;
    HeroStage stage = null!;
    int heroOnStage = -1, shownSkin;

    /// <summary>
    /// The skin that the player has chosen for this match; null for the skin that the hero usually wears.
    /// </summary>
    int? triedSkin;

    /// <summary>The data of the signed-in player.</summary>
    static UserManager Player => UserManager.Instance;
    static bool IsPractice => MatchSimulation.ModeType == MatchModeType.Practice;

    void CreateSkinSelection()
    {
        sheet = new(CharacterInfoUI);
        stage = new(heroOrSkin);
        SkinParent.Bind = (row, i) =>
        {
            row.Find<Widget>("portrait").Look = "bust/" + HeroCollection.GetArtName(Hero, i);
            row.Find("unLockHero").Visible = !IsOwned(i) && !IsPractice;
            row.Find("selectedIndicator").Visible = i == shownSkin;
        };
        SkinParent.OnTap(OnSkinClicked);
    }

    HeroInfo Hero => heroes[heroOnStage].Info;
    bool IsOwned(int skin) => skin == 0 || HeroCollection.Owns(Hero, skin);

    /// <summary>Shows the hero in place of the list.</summary>
    void ShowHeroAndSkinsIcon(int hero)
    {
        heroOnStage = hero;
        shownSkin = HeroCollection.GetSelectedSkin(Hero);
        Content.Visible = CharacterInfoUI.Visible = false;
        locked.Visible = true;
        HideOffer();
        SkinParent.Count = Hero.Skins.Length + 1;
        SkinParent.Size.X = SkinParent.Count * SkinParent.Step.X - SkinGap;
        SkinParent.Refresh();
        ShowHeroOrSkinModel();
    }

    void HideOffer() => Scene.Root.GetComponentInChildren<ShopBuyView>()?.Hide();

    void ShowHeroOrSkinModel() => stage.Show(HeroCollection.GetArtName(Hero, shownSkin));

    void OnSkinClicked(int skin)
    {
        GUISoundManager.Instance?.PlayHeroChoseClick();
        if (!IsOwned(skin) && !IsPractice)
        {
            PurchaseDialog.Open(Scene, Offer.OfSkin(Hero, skin), SkinParent.Refresh);
            return;
        }
        if (IsOwned(skin)) HeroCollection.SelectSkin(Hero, skin);
        shownSkin = skin;
        triedSkin = skin;
        records.Choose(heroOnStage, isLock: true, skin);
        SkinParent.Refresh();
        ShowHeroOrSkinModel();
    }
}
