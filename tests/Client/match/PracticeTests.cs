/*
 * Plays a practice match in a test scene and checks what its buttons do to the simulation and to
 * the screen. The constructor opens the practice settings before each test; xUnit creates the
 * class anew for every test, so none inherits another's match. Tests press buttons through Tap,
 * which lets a moment pass, and then compare the frame, read through Me, with the widgets in the
 * scene.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class PracticeTests : IDisposable
{
    readonly TestMatch match = new(mode: MatchModeType.Practice);

    public PracticeTests()
    {
        match.Run(.3f);
        match.App.Stage.Tap("practiceBtn");
    }

    public void Dispose() => match.Dispose();

    /// <summary>
    /// Looked up at each use, because an exchange gives the player another entity; being a ref, it
    /// also lets a test write into the frame.
    /// </summary>
    ref CharacterData Me => ref match.Frame.Get<CharacterData>(match.Me);

    /// <summary>
    /// Lets .1 s pass after the tap, so that callers can check its effect at once.
    /// </summary>
    void Tap(string button)
    {
        match.App.Stage.Tap(button);
        match.Run(.1f);
    }

    [Fact]
    public void Practice_settings_change_the_hero_through_the_simulation()
    {
        int gold = (int)Me.Coins;
        Tap("addCoins");
        Assert.Equal(gold + 1000, (int)Me.Coins);
        Tap("levelUp");
        Tap("levelUp");
        Assert.Equal(2, Me.Level);
        // The skill level is written straight into the frame, without a button, and .1 s passes
        // before Skill0 is tapped.
        Me.InputInfo.Skill1Level = 1;
        match.Run(.1f);
        match.App.Stage.Tap("Skill0");
        match.Run(1);
        var cooldownText = match.Scene.Root.Find("Skill0").Find<Widget>("text");
        Assert.NotEqual("", cooldownText.Text);
        Tap("resetLevel");
        // Levels count from 0. The widget found above is read again: its cooldown must be gone
        // along with the level.
        Assert.Equal((0, ""), (Me.Level, cooldownText.Text));
        Tap("invincible");
        Tap("cooling");
        Assert.Equal((true, true), (Me.IsInvincible, Me.IsCooling));            // IsCooling: skills have no cooldown
        Assert.False(match.Frame.Get<PlayerData>(match.Opponent).IsAiDisable);
        Tap("aiDisable");
        Assert.True(match.Frame.Get<PlayerData>(match.Opponent).IsAiDisable);
        // Taps toggle: the second one ends invincibility and must leave cooling as it was.
        Tap("invincible");
        Assert.Equal((false, true), (Me.IsInvincible, Me.IsCooling));
    }

    [Fact]
    public void Practice_exchanges_the_hero_together_with_its_skills_and_shop()
    {
        var oldHero = match.Me;
        Tap("addCoins");
        Tap("exchange");
        var selection = match.Scene.Root.GetComponentInChildren<SelectionHero>()!;
        // Card 1 must bring GameData.Heroes[1], so both lists have to keep the same order.
        match.App.Stage.Tap(selection.Node.FindAll<Node>("card")[1]);
        match.Run(1);
        Assert.Equal(GameData.Heroes[1].HeroName, HeroLooks.FindInfo(match.Me)!.HeroName);
        Assert.False(match.Frame.Exists(oldHero));
        var skill = match.Scene.Root.Find("UiSkill0").Find<Widget>("image");
        Assert.Equal($"skill/{GameData.Heroes[1].Folder}_1", skill.Look);
        Tap("shopBtn");
        match.Run(.5f);
        var gold = match.Scene.Root.FindAll<Widget>("coinsTxts").Find(label => label.IsShown)!;
        Assert.Equal($"{(int)Me.Coins}", gold.Text);
    }

    int CountMinions()
    {
        int count = 0;
        foreach (var unit in match.Frame.With<MinionAI>()) count++;
        return count;
    }

    [Fact]
    public void Portraits_of_two_heroes_are_next_to_the_score()
    {
        // Of the six places, 2 and 3 are the inner ones on either side of the score; with one hero
        // a side, the outer four stay empty.
        var places = Enumerable.Range(0, 6).Where(i =>
        {
            var portrait = match.Scene.Root.Find("miniHero" + i);
            return portrait.Visible && !portrait.Find("defaultAvatar").Visible;
        });
        Assert.Equal([2, 3], places);
    }

    [Fact]
    public void Practice_settings_hide_and_show_parts_of_the_screen()
    {
        var root = match.Scene.Root;
        Node FindLayer(OverlayLayer layer) => root.Find("CanvasHealthBar").Children[(int)layer];
        (string Button, Func<bool> IsVisible)[] switches =
        [
            ("showHud", () => root.Find("settingBtn").IsShown),
            ("showHealth", () => FindLayer(OverlayLayer.Bars).Children.Any(bar => bar.Visible)
                || FindLayer(OverlayLayer.OwnBar).Children.Any(bar => bar.Visible)),
            ("showSkillIndicator", () => Indicator.Instance!.isCanShow),
            ("showController", () => root.Find("MobileController").Alpha + root.Find("MobileControllerFX").Alpha > 0),
            ("showPlayer", () => !match.View(match.Me).IsBodyHidden),
        ];
        // Each state is read afresh before the tap, after it and after a second one; the button's
        // name tells which switch failed.
        foreach (var (button, isVisible) in switches)
        {
            Assert.True(isVisible(), button);
            Tap(button);
            Assert.False(isVisible(), button);
            Tap(button);
            Assert.True(isVisible(), button);
        }
        // Minions must exist first, or the count of 0 after the tap would prove nothing.
        match.RunUntil(() => CountMinions() > 0);
        Tap("showMinion");
        match.Run(1);
        Assert.Equal(0, CountMinions());
        Tap("showMinion");
        match.RunUntil(() => CountMinions() > 0);
    }
}
