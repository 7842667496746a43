/*
 * Plays through the panels of a match: shop, quick-buy buttons, scoreboard, announcements, end
 * screens and map pins. Most tests tap widgets as a player would, let the match run, and compare
 * the texts on screen with the simulation frame. Gold, scores and kill events are put into the
 * match directly, so that a test need not earn them. PanelTests shares one started match per test
 * between its helpers, while the other classes start their matches themselves because their setup
 * differs.
 */
using Velmora.Client.Equipment;
using Velmora.Client.Match;
using Velmora.Running;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class PanelTests : IDisposable
{
    readonly TestMatch match = new();

    /// <summary>
    /// The test framework creates a new instance for each test, so each one gets a fresh match that
    /// has already run for .3 seconds.
    /// </summary>
    public PanelTests() => match.Run(.3f);

    public void Dispose() => match.Dispose();

    /// <summary>
    /// Looks the component up at each use and returns a reference, so an assignment such as
    /// Me.Coins = 300 changes the frame itself.
    /// </summary>
    ref CharacterData Me => ref match.Frame.Get<CharacterData>(match.Me);

    string Text(string id) => match.Scene.Root.Find<Widget>(id).Text;

    /// <summary>
    /// Reads the inventory in the simulation, not the one on screen. An empty slot gives -1.
    /// </summary>
    int GetItem(int index) => match.Frame.Open(match.Frame.Get<Inventory>(match.Me).Items)[index].Index;

    [Fact]
    public void Shop_shows_the_gold_of_the_simulation_after_buying_and_selling()
    {
        Me.Coins = 300;
        match.Run(.1f);
        var price = match.Scene.Root.Find("mainViewShopItem1").Find<Widget>("coinsTxt");
        Assert.Equal((true, "280"), (price.IsShown, price.Text));
        match.App.Stage.Tap("mainViewShopItem1");
        match.Run(.1f);
        Assert.Equal(4101, GetItem(0));
        Assert.Equal(20, (int)Me.Coins);
        Assert.Equal("20", Text("coinsTxts"));
        // The 20 coins that are left, 300 - 280, buy nothing more, so the offer disappears.
        Assert.False(match.Scene.Root.Find("mainViewShopItem1").Visible);

        match.App.Stage.Tap("shopBtn");
        // The shop uses widgets of the same name for its goods and for the hero's own items. The
        // slot tells them apart: 0 is the first owned item, and goods have a negative slot.
        var soldItem = match.Scene.Root.FindAll<Widget>("commodityItem")
            .Find(b => b.GetComponent<ShopItem>() is { Slot: 0 })!;
        match.App.Stage.Tap(soldItem);
        // The price is the last word of its text. It is read before the sale and used below to
        // work out the new sum.
        string sellPrice = Text("sellPriceTxt").Split(' ')[^1];
        match.App.Stage.Tap("sellBtn");
        match.Run(.1f);
        Assert.Equal(-1, GetItem(0));
        Assert.Equal(20 + int.Parse(sellPrice), (int)Me.Coins);
        Assert.Equal(Numbers.Format((int)Me.Coins), Text("coinsTxts"));
        Assert.False(match.Scene.Root.Find("sellBtn").Visible);
    }

    [Fact]
    public void Level_ups_and_purchases_fly_between_the_hero_and_their_buttons()
    {
        var hero = ((CharacterEntityView)match.View(match.Me)).FigureBounds;
        var levelUpButton = match.Scene.Root.Find("UiLevelUpSkill1");
        var badge = match.Component<CharacterUIMain>(match.Me).Bar!.Find("badge");
        // Spends the skill point that is available at the start. The button is then hidden, and
        // the level gained below has to bring it back.
        match.App.Stage.Tap("LevelUpSkill0");
        match.Run(1);
        Assert.False(levelUpButton.Visible);
        Me.AddXPAndCoin(match.Frame, match.Me, Me.GetLevelXP(Me.Level + 1), 0);
        match.Run(.1f);
        // Shrinking by a negative amount enlarges the area by 40 units on each side. Just after
        // the level-up, the image must still be near the hero and the badge must be enlarged.
        Assert.True(hero.Shrink(-40, -40, -40, -40).Contains(FindFlyingImage("levelupBlue")!.Bounds.Middle)
            && badge.Scale > 1.2f);
        // While the image flies, the button is already visible but fully transparent. It turns
        // opaque when the image has arrived.
        Assert.Equal((true, 0f), (levelUpButton.Visible, levelUpButton.Alpha));
        match.Run(.6f);
        Assert.Equal((null, 1f, 1f), (FindFlyingImage("levelupBlue"), levelUpButton.Alpha, badge.Scale));

        Me.Coins = 300;
        match.Run(.1f);
        match.App.Stage.Tap("mainViewShopItem1");
        match.Run(.45f);
        // A purchase flies the other way, so its image is near the hero at the end of the flight.
        // After .65 seconds in all, it must be gone.
        Assert.True(hero.Shrink(-80, -80, -80, -80).Contains(FindFlyingImage("item/4101")!.Bounds.Middle));
        match.Run(.2f);
        Assert.Null(FindFlyingImage("item/4101"));

        // Flying images are direct children of the canvas, outside the tree under Root, and are
        // recognised by their picture.
        Widget? FindFlyingImage(string look) =>
            match.Scene.Canvas.Children.OfType<Widget>().FirstOrDefault(widget => widget.Look == look);
    }

    [Fact]
    public void Match_clock_shows_all_results_when_tapped_and_hides_them_at_the_next_tap()
    {
        match.App.Stage.Tap("clockBtn");
        match.Run(.1f);
        Assert.StartsWith("你 (1) - 0/0/0 - farm: 0", Text("FinalScoreTeam0"));
        Assert.Equal(5, Text("FinalScoreTeam1").Split('\n').Length);
        Assert.Equal(FontSizeOf("FinalScoreTeam1"), FontSizeOf("FinalScoreTeam0"));
        match.App.Stage.Tap("clockBtn");
        // There is no run before this check, so the second tap has to close the panel at once.
        Assert.False(match.Scene.Root.Find("FinalScorePanel").Visible);

        float FontSizeOf(string id)
        {
            var label = match.Scene.Root.Find<Widget>(id);
            // Text that does not fit gives 0, so the sizes differ when just one of the two teams
            // overflows its label.
            return label.FitsText() ? label.MinFontSize : 0;
        }
    }

    [Fact]
    public void Hero_page_shows_the_cooldowns_that_equipment_shortens()
    {
        Me.Coins = 9000;
        match.Run(.1f);
        match.App.Stage.Tap("statisticsBtn");
        match.App.Stage.Tap(match.Scene.Root.Find("statisticsView").Find<Widget>("hero"));
        string cooldown = Text("cdTxt");
        // Buys by a command to the simulation, without the shop. The hero page stays open and has
        // to update its cooldown from 5.5 to 5.2 seconds by itself.
        MatchSimulation.Send(new ShopCommand { PurchaseEquipment = true, CommodityIndex = 2102 });
        match.Run(.2f);
        Assert.Equal(("5.5 s", "5.2 s"), (cooldown, Text("cdTxt")));
    }

    [Fact]
    public void Frame_rate_is_correct_when_slow_frames_skip_ticks()
    {
        while (match.Frame.Tick % 2 == 0) match.App.Update(1 / 60f);
        // The loop above stops at an odd tick, so frames that each advance by two ticks would
        // never meet an even one. The 70 frames cover about 2.3 seconds, enough for the display to
        // be updated.
        for (int i = 0; i < 70; i++) match.App.Update(1 / 30f);
        Assert.Equal("FPS 30", Text("FpsText"));
    }

    [Theory]
    [InlineData("mainViewShopItem1")]
    [InlineData("purchaseBtn")]
    public void Shop_buys_once_on_a_double_click(string button)
    {
        Me.Coins = 9000;
        if (button == "purchaseBtn") match.App.Stage.Tap("shopBtn");
        match.Run(1);
        // Each pause follows its tap, so the taps come at 0, 0, .15 and .45 seconds. Together they
        // may buy one item. The last pause of .6 seconds lets the next tap count as a new
        // purchase.
        foreach (float pause in (float[])[0, .15f, .3f, .6f])
        {
            match.App.Stage.Tap(button);
            match.Run(pause);
        }
        Assert.Equal((true, -1), (GetItem(0) > 0, GetItem(1)));
        // The first purchase was a pair of boots, and the shop suggests no second pair. So the player opens another
        // page of the shop.
        if (button == "purchaseBtn") match.App.Stage.Tap("physicsToggle");
        match.App.Stage.Tap(button);
        match.Run(.1f);
        Assert.True(GetItem(1) > 0);
    }

    [Fact]
    public void Quick_buy_ignores_a_tap_just_after_its_offer_has_changed()
    {
        Me.Coins = 300;
        match.Run(1);
        Me.Coins = 9000;                                      // now the button offers the whole piece instead of a part
        match.Run(.1f);
        match.App.Stage.Tap("mainViewShopItem1");
        // The first tap came .1 seconds after the change and must have no effect. The next one
        // comes a second after the change and buys.
        match.Run(.9f);
        Assert.Equal(-1, GetItem(0));
        match.App.Stage.Tap("mainViewShopItem1");
        match.Run(.1f);
        Assert.True(GetItem(0) > 0);
    }

    [Fact]
    public void Quick_buy_buys_what_it_offered_when_the_tap_began()
    {
        Me.Coins = 300;
        match.Run(1);
        var stage = match.App.Stage;
        var button = match.Scene.Root.Find("mainViewShopItem1");
        int offeredItem = button.GetComponent<ShopItem>()!.Index;
        // Presses the button without releasing it, which Tap can't do. Pointer positions are in
        // pixels, while bounds are in canvas units, hence the factor.
        stage.HandlePointer(0, TouchPhase.Down, button.Bounds.Middle * stage.PixelsPerUnit);
        Me.Coins = 9000;
        match.Run(1);
        // Makes sure that the offer really has changed under the finger. Otherwise, the last check
        // would prove nothing.
        Assert.NotEqual(offeredItem, button.GetComponent<ShopItem>()!.Index);
        stage.HandlePointer(0, TouchPhase.Up, button.Bounds.Middle * stage.PixelsPerUnit);
        match.Run(.1f);
        Assert.Equal(offeredItem, GetItem(0));
    }

    /// <summary>
    /// Only two quick taps in a row on the same item plan it. In the third case, 1101 is tapped
    /// twice, but 1102 comes between. In the fourth, .6 seconds are too long for a double tap.
    /// </summary>
    [Theory]
    [InlineData(.2f, true, 1101, 1101)]
    [InlineData(.2f, false, 1101, 1102)]
    [InlineData(.2f, false, 1101, 1102, 1101)]
    [InlineData(.6f, false, 1101, 1101)]
    public void Shop_plans_a_purchase_only_on_a_double_tap(float pause, bool isPlanned, params int[] itemIndexes)
    {
        match.App.Stage.Tap("shopBtn");
        match.App.Stage.Tap("physicsToggle");
        match.Run(1);
        foreach (int itemIndex in itemIndexes)
        {
            match.App.Stage.Tap(ShopItems.Find(item => item.Index == itemIndex)!.Node);
            match.Run(pause);
        }
        // The button names what its next tap would do, so it offers to cancel when the purchase is
        // planned.
        Assert.Equal(isPlanned ? "取消预购" : "预购", Text("preOrderTxt"));
    }

    [Fact]
    public void Shop_suggests_other_equipment_and_warns_when_the_hero_has_boots()
    {
        Me.Coins = 9000;
        match.App.Stage.Tap("shopBtn");
        match.Run(1);
        match.App.Stage.Tap("purchaseBtn");
        match.Run(1);
        Assert.Equal(4201, GetItem(0));
        // A second pair of boots is not forbidden: the button stays enabled, and the details end
        // with a warning.
        Assert.True(match.Scene.Root.Find("purchaseBtn").Enabled);
        Assert.EndsWith("只有一双鞋加速</color>", Text("detailsTxt"));
        // Closes the shop. It is opened again below because a new suggestion is made on opening.
        match.App.Keys.PressKey(Key.Escape);
        match.Run(.1f);
        match.App.Keys.ReleaseKey(Key.Escape);
        match.App.Stage.Tap("shopBtn");
        match.Run(1);
        Assert.DoesNotContain(4201, SelectedItems);
        // The thousands of an index give the category, for example 2102 / 1000 = 2. Each of these
        // pages must suggest exactly one item of its own category.
        foreach (var (tab, category) in new[] { ("magicToggle", 2), ("defenseToggle", 3), ("physicsToggle", 1) })
        {
            match.App.Stage.Tap(tab);
            match.Run(.1f);
            Assert.Equal(category, Assert.Single(SelectedItems) / 1000);
            Assert.True(match.Scene.Root.Find("purchaseBtn").Enabled);
        }
        // On the page with the boots, nothing is suggested as the hero has a pair. A tap on an
        // item must still select it, and the purchase goes into the second slot.
        match.App.Stage.Tap("moveToggle");
        match.Run(.1f);
        Assert.Empty(SelectedItems);
        Assert.False(match.Scene.Root.Find("purchaseBtn").IsShown);
        match.App.Stage.Tap(ShopItems.Find(item => item.Index == 4203)!.Node);
        match.Run(.1f);
        match.App.Stage.Tap("purchaseBtn");
        match.Run(.1f);
        Assert.Equal(4203, GetItem(1));
    }

    /// <summary>
    /// The goods for sale, without the hero's own items, whose slots start at 0. The list is built
    /// anew at each use, so it follows the page that is open.
    /// </summary>
    List<ShopItem> ShopItems =>
    [
        .. match.Scene.Root.FindAll<Widget>("commodityItem").Select(static button => button.GetComponent<ShopItem>()!)
            .Where(static item => item is { Slot: < 0 })
    ];

    int[] SelectedItems =>
        [.. ShopItems.Where(static item => item.Node.Find("aperture").IsShown).Select(static item => item.Index)];

    [Fact]
    public void Shop_can_plan_equipment_again_after_buying_it()
    {
        Me.Coins = 5000;
        match.App.Stage.Tap("shopBtn");
        match.Run(.3f);
        // Plans the suggested item before buying it. The purchase must use up the plan, so that
        // the button offers planning again.
        match.App.Stage.Tap("preOrderBtn");
        Assert.Equal("取消预购", Text("preOrderTxt"));
        match.App.Stage.Tap("purchaseBtn");
        match.Run(.1f);
        Assert.Equal("预购", Text("preOrderTxt"));
    }

    [Fact]
    public void Kill_streak_of_five_and_its_end_are_announced_in_order()
    {
        var lines = new List<string>();
        // Kept in a variable because the same delegate is needed to remove the listener at the
        // end.
        UEventListener.EventListenerDelegate recordLine = e => lines.Add((string)e.eventParams!);
        ObjectEventDispatcher.dispatcher.AddEventListener(EventTypeName.ANNOUNCE_VOICE, recordLine);
        // The score of the team and the streak of the hero are written before each kill event, so
        // that the announcer finds them up to date.
        ref var kills = ref match.Frame.Global.TeamScores[0].HeroKills;
        for (int streak = 1; streak <= 5; streak++)
        {
            kills++;
            match.Frame.Get<Score>(match.Me).HeroContinuousKills = streak;
            Kill(match.Me, match.Opponent);
            // The pauses of 11 seconds separate the kills into 1, 2 and 3, 4 and 5. Kills 3 and 5
            // follow just 3 seconds after another and are therefore announced as double kills,
            // too.
            match.Run(streak is 1 or 3 ? 11 : 3);
        }
        for (int i = 0; i < 2; i++)
        {
            Kill(match.Opponent, match.Me);
            match.Run(3);
        }
        ObjectEventDispatcher.dispatcher.RemoveEventListener(EventTypeName.ANNOUNCE_VOICE, recordLine);
        // The third kill gives "double_blood" and "killing_spree", the fifth "double_blood" and
        // "mega_kill". The first death ends the streak and adds "shutdown", which the second does
        // not. The welcome is left out because it has nothing to do with the kills.
        Assert.Equal(
        [
            "first_blood", "you_slain_enemy", "double_blood", "killing_spree", "dominating", "double_blood",
            "mega_kill", "shutdown", "you_been_slain", "you_been_slain",
        ], lines.Where(s => s != EventAnnounceParam.WELCOME).Select(s => s["announce_".Length..]));

        void Kill(EntityRef owner, EntityRef target)
        {
            var team = match.Frame.Get<CharacterData>(owner).TeamID;
            match.RaiseEvent(new EventKillMessage { Owner = owner, Target = target, TeamID = team });
        }
    }

    [Fact]
    public void Scoreboard_adds_up_the_gold_and_kills_of_each_team()
    {
        int gold = 0;
        foreach (var hero in match.Heroes)
        {
            ref var unit = ref match.Frame.Get<CharacterData>(hero);
            // Gives each hero a different sum, so a hero counted for the wrong team would change
            // the total.
            unit.TotalCoins = 2000 + 300 * match.Heroes.IndexOf(hero);
            if (unit.TeamID == 0) gold += (int)unit.TotalCoins;
        }
        match.Frame.Global.TeamScores[0].HeroKills = 7;
        match.Frame.Global.TeamScores[1].HeroKills = 3;
        // The hero has 4 kills and the team 7, so the row of the hero and the team total can't be
        // mistaken for each other.
        match.Frame.Get<Score>(match.Me) = new() { HeroKills = 4, Deaths = 1, HeroAssists = 2 };
        match.App.Stage.Tap("statisticsBtn");
        match.Run(.1f);
        // The integer division cuts the sum down to whole hundreds before it is formatted. 6950,
        // for example, becomes 69 and then 6.9, where rounding could give 7.0.
        float thousands = gold / 100 / 10f;
        Assert.Equal(FormattableString.Invariant($"{thousands:f1}k"), Text("totalCoinBlue"));
        Assert.Equal(("7", "3"), (Text("totalKillBlue"), Text("totalKillRed")));
        Assert.Equal(("7", "3"), (Text("ScoreUITeamA"), Text("ScoreUITeamB")));
        var ownRow = match.Scene.Root.Find("ownerBg").Parent!;
        Assert.Equal("4", ownRow.Find<Widget>("HeroKills").Text);
        Assert.Equal("1", ownRow.Find<Widget>("Deaths").Text);
        Assert.Equal("2", ownRow.Find<Widget>("HeroAssists").Text);
    }

    [Fact]
    public void Scoreboard_shows_the_same_attributes_on_both_pages()
    {
        ref var stats = ref match.Frame.Get<CharacterData>(match.Me).BaseStats;
        // Fractions near the next whole number reveal a page that rounds while the other cuts off:
        // 271.7 would be 272 on one and 271 on the other.
        stats.PhysicalResistance.Value = (Fp)271.7;
        stats.MagicResistance.Value = (Fp)229.9;
        match.App.Stage.Tap("statisticsBtn");
        match.Run(.1f);
        var root = match.Scene.Root;
        // Several rows have such a frame. The one wanted also has a magic resistance.
        var ownRow = root.FindAll<Node>("ownerBg").Select(static frame => frame.Parent!)
            .First(static row => row.FindOrNull("magicResistance") != null);
        match.App.Stage.Tap(root.FindAll<Node>("hero").Find(static tab => tab.IsShown)!);
        match.Run(.1f);
        string[] attributes = ["health", "physics", "physicalResistance", "magicResistance"];
        // The hero page has no separate ids for its values, so they are matched by position. The
        // first four must be in the order of the attributes above.
        var heroPageValues = root.Find("numbers").FindAll<Widget>("statValue").Take(4);
        Assert.Equal(attributes.Select(id => ownRow.Find<Widget>(id).Text),
            heroPageValues.Select(static value => value.Text));
    }

    /// <summary>Some heroes are broad or have a bushy tail, and could hide a face.</summary>
    [Fact]
    public void End_screen_shows_the_faces_of_all_team_mates()
    {
        const float MaxHiddenWidth = 45;                                            // canvas units, a third of a face
        // Collects all collisions, so that one run names each pair of heroes that needs attention.
        // The set drops repeated messages.
        var errors = new HashSet<string>();
        foreach (string screen in (string[])["victory", "defeat"])
            foreach (var localHero in GameData.Heroes)
                foreach (var friend in GameData.Heroes)
                {
                    var places = match.App.Screens.Build(screen).Find("heroes");
                    // The friend stands on both sides of the local hero, so each pair of heroes is
                    // tried in both places.
                    foreach (var (place, hero) in new[] { ("hero0", localHero), ("hero1", friend), ("hero2", friend) })
                    {
                        var image = places.Find<Widget>(place);
                        var puppet = match.App.PuppetFiles.Get("puppets/" + hero.Folder);
                        // The picture name has a second part after a colon, which is passed on to
                        // the puppet that takes the place of the image.
                        PuppetNode.Replace(image, puppet, image.Look.Split(':')[1]);
                    }
                    // Has to come after the replacement, since it works on the puppets.
                    ResultUI.ShowFaces(places);
                    PuppetNode[] puppets = [.. places.Children.OfType<PuppetNode>()];
                    // Compares each puppet with the later ones, which are the ones that may hide
                    // it.
                    for (int i = 0; i < puppets.Length; i++)
                        for (int k = i + 1; k < puppets.Length; k++)
                            if (ResultUI.GetHiddenFaceWidth(puppets[i], puppets[k])
                                is >= MaxHiddenWidth and var hiddenWidth)
                                errors.Add($"{screen}: {puppets[k].ClipPlayer.Puppet.Name} hides {hiddenWidth} of "
                                    + $"{puppets[i].ClipPlayer.Puppet.Name}");
                }
        Assert.Empty(errors);
    }

    [Theory]
    [InlineData(0, "victory")]
    [InlineData(1, "defeat")]
    public void Match_end_is_announced_and_leads_via_the_results_to_the_main_menu(int winner, string screen)
    {
        match.RaiseEvent(new EventGameEnded { VictoriousTeam = winner });
        // The screen must be missing after 2.6 seconds and visible after 4.4.
        match.Run(2.6f);                                                   // the palace falls first
        Assert.Null(match.Scene.Root.FindOrNull(screen));
        match.Run(1.8f);
        Assert.True(match.Scene.Root.Find(screen).Visible);
        // Finds the palace of the team that has lost, as that is the one that falls. Single also
        // fails if there is more than one.
        var palace = Enumerable.Range(0, EntityViews.Instance!.Count).Select(static i => EntityViews.Instance[i])
            .OfType<CharacterEntityView>()
            .Single(view => view.Type == UnitType.Base && view.Team != winner);
        foreach (string widget in (string[])["hero0", "hero1", "hero2", winner == 0 ? "WinLogo" : "DefeatLogo"])
            Assert.True(match.Scene.Root.Find(widget).Bounds.Intersect(palace.FigureBounds).IsEmpty,
                widget + " covers the palace as it falls");
        match.RunUntil(() => match.TakeTrace("sound").Any(s => s.EndsWith("announce_" + screen)));
        // The heroes on the end screen cheer.
        if (winner == 0) match.RunUntil(() => match.TakeTrace("sound").Any(static s => s.Contains("match/Cheer")));
        match.App.Stage.Tap("backButton");
        match.Run(.5f);
        Assert.Equal(6, match.Scene.Root.Find("overview").Children.Count(static row => row.IsShown));
        match.Run(1);
        // The heroes have disappeared, so nobody cheers.
        match.App.Sound.Listener = static settings => Assert.NotEqual("match/Cheer", settings.Source.SoundName);
        match.Run(.1f);
        match.App.Sound.Listener = null;
        match.App.Stage.Tap("backLobbyBtn");
        match.Run(.3f);                                                    // after the transition
        // The main menu must be the only scene left, and the session of the match must have ended.
        Assert.Equal("MainMenu", Assert.Single(match.App.Scenes.All).Name);
        Assert.Null(MatchSimulation.Session);
    }
}

/// <summary>
/// These tests start their own matches because a hero's build has to be stored before the match
/// begins, or because they need a second client.
/// </summary>
public sealed class BuildTests
{
    [Fact]
    public void Quick_buy_prefers_the_players_build_and_skips_unknown_equipment()
    {
        string hero = GameData.Heroes.First(h => h.Folder == "dianmao").HeroName;
        // The empty part, "x" and 9999 name no equipment and are skipped. 1101 and 4203 are
        // therefore the first two offers.
        UserManager.Instance.preparation[hero] = "/1101//x/9999/4203/4204/1102";
        using var match = new TestMatch();
        match.Run(.3f);

        match.Frame.Get<CharacterData>(match.Me).Coins = 5000;
        match.Run(.1f);
        Assert.Equal((1101, 4203), (GetOfferedItem(1), GetOfferedItem(2)));
        Buy(2);
        // With 4203 bought, 4204 is passed over and 1102 moves up to the second button. When 1101
        // is bought next, 1102 moves on to the first, so Buy(1) twice empties the build.
        Assert.Equal((1101, 1102), (GetOfferedItem(1), GetOfferedItem(2)));  // the second pair of boots is left out
        Buy(1);
        Buy(1);
        Assert.Equal((0, 0), (GetOfferedItem(1), GetOfferedItem(2)));

        // A hidden button counts as 0, which means that nothing is offered.
        int GetOfferedItem(int button)
        {
            var item = match.Scene.Root.Find("mainViewShopItem" + button);
            return item.Visible ? item.GetComponent<ShopItem>()!.Index : 0;
        }

        void Buy(int button)
        {
            match.App.Stage.Tap("mainViewShopItem" + button);
            // Waits long enough that the next tap is not taken for the second half of a double
            // click.
            match.Run(.6f);
        }
    }

    [Fact]
    public void Quick_buy_offers_nothing_for_an_empty_build()
    {
        string hero = GameData.Heroes.First(static hero => hero.Folder == "dianmao").HeroName;
        UserManager.Instance.preparation[hero] = "";
        using var match = new TestMatch();
        // With this much gold, a missing offer can't be due to its price.
        match.Frame.Get<CharacterData>(match.Me).Coins = 5000;
        match.Run(.5f);
        Assert.DoesNotContain(match.Scene.Root.FindAll<Node>("mainViewShopItem1"), static button => button.IsShown);
    }

    [Fact]
    public void Quick_buy_buys_once_when_pressed_repeatedly_without_a_connection()
    {
        using var match = new TwoClients(otherTeam: 0);
        var frame = MatchSimulation.Verified!;
        var localHero = GameManager.GetLocalPlayer();
        frame.Get<CharacterData>(localHero).Coins = 9000;
        match.Run(1);
        match.IsConnectionDown = true;
        for (int press = 0; press < 3; press++)
        {
            match.App.Stage.Tap("mainViewShopItem1");
            // The pauses are longer than those of a double click, so the shop has to remember the
            // purchase that is still waiting for the connection.
            match.Run(1.2f);
        }
        match.IsConnectionDown = false;
        match.Run(1);
        // Reads the verified frame after the connection has returned, which shows what was really
        // bought: one item in the first slot and nothing in the second.
        var items = frame.Open(frame.Get<Inventory>(localHero).Items);
        Assert.Equal((true, -1), (items[0].Index > 0, items[1].Index));
    }

    [Fact]
    public void Equipment_is_described_in_every_language()
    {
        using var match = new TestMatch();
        var errors = new List<string>();
        foreach (string language in TextTable.Languages)
        {
            match.App.Texts.Language = language;
            foreach (var reference in match.Frame.Assets.Find(match.Frame.Config.ShopInfo)!.ShopInfos)
            {
                var info = match.Frame.Assets.Find(reference)!;
                string text = CommodityTexts.FormatDescription(info, !match.App.Texts.IsLatin)
                    + CommodityTexts.GetEquipDetails(info, !match.App.Texts.IsLatin);
                // Finds two kinds of gaps: a description that still contains the Chinese word for
                // "description", and Chinese characters in a language with Latin script.
                if (text.Contains("描述") || match.App.Texts.IsLatin && text.Any(c => c is > '\u4e00' and < '\u9fff'))
                    errors.Add($"{language} {info.Index}: {text}");
            }
        }
        Assert.Empty(errors);
    }
}

public sealed class PinTests
{
    /// <summary>
    /// The palace pressed is the left one on the map in both cases, but it lies at X -65 for team 0
    /// and 43 for team 1. Dragging up asks for an attack, dragging down for a defence.
    /// </summary>
    [Theory]
    [InlineData(0, -25, PinedMessageType.Attack, -65)]
    [InlineData(1, 25, PinedMessageType.Defend, 43)]
    public void Map_pin_marks_the_place_that_was_pressed(int team, float distance, PinedMessageType type, float palaceX)
    {
        using var match = new TestMatch(team: team);
        match.Run(.3f);
        var pins = new List<EventPin>();
        MatchSimulation.Session!.Events.Subscribe<EventPin>(this, pins.Add);
        var stage = match.App.Stage;
        stage.Tap("minimap");
        match.Run(.3f);
        // The large map has just been opened. Its layout is brought up to date before the bounds
        // of the palace are read.
        stage.UpdateLayout();
        var map = match.Scene.Root.Find("bigmap");
        var palace = map.Find("leftPalace").Bounds.Middle;                            // on the left for both teams

        // A drag of 15 units is too short to choose a message. The full 25 units are enough.
        Drag(distance * .6f);
        Assert.Empty(pins);
        Drag(distance);
        var pin = Assert.Single(pins);
        Assert.Equal((team, type), (pin.TeamID, pin.Type));
        // The pin belongs where the finger went down, not where it was lifted.
        Assert.Equal(palaceX, pin.Position.X.ToFloat(), .1f);
        Assert.Equal(5, pin.Position.Y.ToFloat(), .2f);
        Assert.False(map.IsShown);

        // Presses the palace, moves by y canvas units and lets go. The short run afterwards gives
        // the event time to reach the subscriber.
        void Drag(float y)
        {
            stage.HandlePointer(1, TouchPhase.Down, palace * stage.PixelsPerUnit);
            stage.HandlePointer(1, TouchPhase.Move, (palace + new Vector2(0, y)) * stage.PixelsPerUnit);
            stage.HandlePointer(1, TouchPhase.Up, (palace + new Vector2(0, y)) * stage.PixelsPerUnit);
            match.Run(.1f);
        }
    }
}
