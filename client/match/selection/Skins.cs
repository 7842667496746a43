using Velmora.Client.Core;
using Velmora.Client.Shop;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The chosen hero on his stage, and what he can wear.</summary>
public sealed partial class CharacterSelectionManager
{
    const float SkinGap = 22;

    [Id] readonly Node Content = null!, locked = null!, CharacterInfoUI = null!;
    [Id] readonly Rows SkinParent = null!;
    [Id] readonly Widget heroOrSkin = null!;

    HeroSheet sheet = null!;
    Figure? model;
    int heroOnStage = -1, worn;

    /// <summary>What he wears in this match alone, as in practice; null: what he always wears.</summary>
    int? triedSkin;

    static UserManager Player => UserManager.Instance;
    static bool IsPractice => MatchSimulation.ModeType == MatchModeType.Practice;

    void FindLooks()
    {
        sheet = new(CharacterInfoUI);
        sheet.Show(heroes.First(static hero => hero.isUnLock).Info);
        SkinParent.Bind = (row, i) =>
        {
            row.Find<Widget>("portrait").Look = "bust/" + LookOf(i);
            row.Find("unLockHero").Visible = !IsOwned(i) && !IsPractice;
            row.Find("selectedIndicator").Visible = i == worn;
        };
        SkinParent.OnTap(OnSkinClicked);
    }

    HeroInfo Hero => heroes[heroOnStage].Info;
    string LookOf(int skin) => skin == 0 ? Hero.Folder : $"{Hero.Folder}_{skin}";
    string KeyOf(int skin) => $"{Hero.HeroName}_{skin}";
    bool IsOwned(int skin) => skin == 0 || Player.unlockSkin.GetValueOrDefault(KeyOf(skin));

    /// <summary>The hero takes the place of the list.</summary>
    void ShowHeroAndSkinsIcon(int hero)
    {
        heroOnStage = hero;
        worn = Player.skinSelectedIndex.GetValueOrDefault(Hero.HeroName);
        if (worn < 0 || worn > Hero.Skins.Length || !IsOwned(worn)) worn = 0;
        Content.Visible = CharacterInfoUI.Visible = false;
        locked.Visible = true;
        HideOffer();
        SkinParent.Count = Hero.Skins.Length + 1;
        SkinParent.Size.X = SkinParent.Count * SkinParent.Step.X - SkinGap;
        SkinParent.Refresh();
        ShowHeroOrSkinModel();
    }

    void HideOffer() => Scene.Root.ComponentBelow<ShopBuyView>()?.Hide();

    void ShowHeroOrSkinModel()
    {
        var look = App.Looks.Get("puppets/" + LookOf(worn));
        if (model == null) model = Figure.InPlaceOf(heroOrSkin, look);
        else model.Player.Look = look;
        HeroSheet.Greet(model);
        App.Tweens.Run(model, .25f, t => model.Scale = .9f + .1f * t, Screen.Motion.Ease.OutBack);
    }

    void OnSkinClicked(int skin)
    {
        GUISoundManager.Instance?.PlayHeroChoseClick();
        if (!IsOwned(skin) && !IsPractice)
        {
            Unlocking.Ask(Scene, Offer.OfSkin(Hero, skin), SkinParent.Refresh);
            return;
        }
        if (IsOwned(skin))
        {
            Player.skinSelectedIndex[Hero.HeroName] = skin;
            _ = Cloud.Alone(() => TapDataStorage.Instance.UpdateSkinsIndex(Player.skinSelectedIndex));
        }
        (worn, triedSkin) = (skin, skin);
        records.Choose(heroOnStage, isLock: true, skin);
        SkinParent.Refresh();
        ShowHeroOrSkinModel();
    }
}
