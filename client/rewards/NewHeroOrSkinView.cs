using Velmora.Client.Heroes;

namespace Velmora.Client.Rewards;

/// <summary>Presents a new hero or skin, with a voice line. A tap anywhere continues.</summary>
sealed class NewHeroOrSkinView()
    : Panel("", "NewHeroOrSkinView", opens: static sounds => sounds.PlayBadgeEntranceSound(), closes: static _ => { })
{
    const float VoiceDelay = .5f;

    [Id("tipsText2")] readonly Widget tipsText = null!;
    [Id] readonly Widget heroOrSkinNameText = null!, heroNameText = null!, hero = null!;
    HeroStage stage = null!;

    public Action CloseRequested = static () => { };

    protected override void OnCreate() => stage = new(hero);

    /// <summary>
    /// Only notifies <see cref="ClaimRewardsView"/>, which ignores taps that come too early.
    /// </summary>
    public override void Close() => CloseRequested();

    public void Show(RewardHeroInfo heroOrSkin)
    {
        bool isSkin = heroOrSkin.skin > 0;
        tipsText.Text = MenuManager.Localization(isSkin ? "获得新皮肤" : "获得新英雄");
        heroOrSkinNameText.Text = MenuManager.Localization(heroOrSkin.name);
        heroNameText.Text = MenuManager.Localization(heroOrSkin.hero.HeroName);
        heroNameText.Visible = isSkin;
        stage.Show(heroOrSkin.Look);
        Open();
        App.Scheduler.After(this, VoiceDelay, () => App.Sound.Play($"heroes/{heroOrSkin.hero.Folder}/kill"));
    }
}
