/*
 * Runs novice guidance matches in a test scene and checks which lessons, masks and hints appear,
 * and when. Some tests attach a TutorialPlayer, which reads the screen and acts from a scheduled
 * callback while the test only advances time. Others jump ahead with CompleteLessons, position the
 * heroes with Place, and send keys, taps or events themselves. The tests share the `match` field,
 * but xUnit builds a new instance for each test case, so no state passes between them. A change to
 * the frame usually needs an update or a run before the scene shows its effect.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class TutorialMatchTests : IDisposable
{
    /// <summary>
    /// Game seconds after which the loop of the full playthrough gives up; the check for the win
    /// logo then fails instead of the test hanging.
    /// </summary>
    const int MaxSeconds = 300;

    /// <summary>
    /// The order matters, because tests pick entries by index and range. The index isn't the number
    /// in a node name: the attack text is entry 4 but belongs to node "lesson3", while entry 8
    /// belongs to "lesson8".
    /// </summary>
    static readonly string[] lessons =
    [
        "欢迎来到新手引导", "购买装备提升属性", "点击 + 号学习技能", "向战场(箭头)方向移动",
        "攻击敌方单位", "消灭敌方单位获得金币和经验", "点击商店购买更多装备", "在该区域滑动可自由移动镜头",
        "点击该区域查看对局信息", "看完了就关掉计分板，继续战斗", "摧毁敌方防御塔", "摧毁敌方基地，获得胜利",
    ];

    readonly TestMatch match = new("shengnv", mode: MatchModeType.NoviceGuidance);

    public void Dispose() => match.Dispose();

    /// <summary>
    /// "patient" keeps the player's default speed of 1.2 s per swipe and .5 s between taps, "hasty"
    /// acts faster and taps the skip button as soon as it is visible, and "keys" uses the keyboard
    /// where a lesson has a key.
    /// </summary>
    [Theory, Trait("Long", "")]
    [InlineData("patient")]
    [InlineData("hasty")]
    [InlineData("keys")]
    public void Tutorial_teaches_all_lessons_and_is_won_by_following_them(string kind)
    {
        var newcomer = new TutorialPlayer(match.Scene) { UsesKeys = kind == "keys" };
        if (kind == "hasty")
        {
            newcomer.SwipeTime = .3f;
            newcomer.Pause = .1f;
            newcomer.SkipsTutorial = true;
        }
        var nextBtn = match.Scene.Root.Find("nextBtn");
        while (match.Frame.Global.Status == GamePlayStatus.Game && match.Frame.Global.GameTime < MaxSeconds)
        {
            match.App.Update(1 / 20f);
            // Checked after each 50 ms step, so even a brief appearance of the fallback button
            // fails the test. The message names the text that the player was reading; the list can
            // still be empty in the first steps.
            Assert.False(nextBtn.IsShown, $"\"{newcomer.SeenTexts.LastOrDefault()}\" can't find its button");
        }
        // Leaves time for the win logo to appear after the status has changed.
        match.Run(6);
        Assert.NotNull(match.Scene.Root.FindOrNull("WinLogo"));
        // The last lesson appears together with the button that skips it.
        string[] expected = [.. (newcomer.SkipsTutorial ? lessons[..^1] : lessons).Select(MenuManager.Localization)];
        // Warnings and other tips are filtered out, and Distinct keeps the first sighting of each
        // text. If a warning interrupts lesson A, the player records A, warning, A, which still
        // counts as a single A. The order of first sightings must match.
        Assert.Equal(expected, newcomer.SeenTexts.Where(expected.Contains).Distinct());
    }

    [Fact]
    public void Tutorial_goes_on_within_seconds_when_the_player_never_stops_attacking()
    {
        const int maxDelay = 10;
        var newcomer = new TutorialPlayer(match.Scene) { NeverStopsAttacking = true };
        // Four kills are the starting point: from here on, the remaining lessons must come
        // although the hero keeps attacking.
        RunUntil(() => match.Frame.Global.NoviceGuidance.KillMinionCount >= 4);
        // Marks the end of the texts read so far, so that the last check looks only at later ones.
        int readCount = newcomer.SeenTexts.Count;
        foreach (string lesson in lessons[6..9].Select(MenuManager.Localization))
        {
            // The clock restarts for each of the entries 6, 7 and 8, so each may take up to ten
            // seconds after the one before it was seen.
            double start = match.App.Time;
            while (!newcomer.SeenTexts.Contains(lesson))
            {
                // The message is built on each pass, even when the check succeeds, so at least one
                // text must have been read by now. The kills above come after the first lessons,
                // which ensures that.
                Assert.True(match.App.Time - start < maxDelay,
                    $"waits for \"{lesson}\" but reads \"{newcomer.SeenTexts[^1]}\"");
                match.App.Update(1 / 20f);
            }
        }
        // The text about gold may have been read before the fourth kill, but must not come back
        // afterwards.
        Assert.DoesNotContain("消灭敌方单位获得金币和经验", newcomer.SeenTexts[readCount..]);
    }

    [Fact]
    public void Tutorial_explains_gold_to_a_player_who_never_uses_the_skill()
    {
        // With 4, the helper sets Attack but leaves ReleaseSkill false, which is the state of a
        // player who has fought without using the skill.
        CompleteLessons(4);
        match.Frame.Global.NoviceGuidance.KillMinionCount = 4;
        // The heroes stand 3 units apart, far from the places used in the tower tests, so there is
        // an enemy to fight.
        Place(match.Me, new(-20, 5));
        Place(match.Opponent, new(-17, 5));
        var skill = match.Scene.Root.Find("lesson4");
        var gold = match.Scene.Root.Find("lesson6");
        match.App.Keys.PressKey(Key.D1);
        match.RunUntil(() => skill.IsShown);
        // Space attacks without casting the skill, and stays down until the gold lesson appears.
        match.App.Keys.PressKey(Key.Space);
        match.RunUntil(() => gold.IsShown);
        // Proves that the gold lesson didn't come because the skill had been used after all.
        Assert.False(match.Frame.Global.NoviceGuidance.ReleaseSkill);
    }

    [Fact]
    public void Tutorial_skips_lessons_that_the_player_has_already_done()
    {
        var newcomer = new TutorialPlayer(match.Scene);
        Node[] masks = [match.Scene.Root.Find("softMask"), match.Scene.Root.Find("step3Mask")];
        // Waits until the walking lesson has been read and both masks are gone, because a mask
        // would keep the taps below from reaching the scoreboard buttons.
        match.RunUntil(() => newcomer.SeenTexts.Contains(MenuManager.Localization(lessons[3]))
            && !Array.Exists(masks, static mask => mask.IsShown));
        // Opening and closing the scoreboard does the lesson about match information in advance.
        foreach (string button in (string[])["statisticsBtn", "close"])
        {
            // Several nodes can carry the same name, so the tap goes to the one that is shown.
            match.App.Stage.Tap(match.Scene.Root.FindAll<Node>(button).Find(node => node.IsShown)!);
            match.Run(.5f);
        }
        var stage = match.App.Stage;
        var start = match.Scene.Root.Find("cameraCornerMove").Bounds.Middle * stage.PixelsPerUnit;
        // Finger 5 keeps this gesture apart from the simulated player, who uses fingers 1 and 2 at
        // the same time.
        stage.HandlePointer(5, TouchPhase.Down, start);
        // Swings the finger 300 units to either side for 2 seconds in total, which does the camera
        // lesson in advance.
        for (int i = 0; i < 20; i++)
        {
            stage.HandlePointer(5, TouchPhase.Move,
                start + new Vector2(i % 2 == 0 ? 300 : -300, 0) * stage.PixelsPerUnit);
            match.Run(.1f);
        }
        stage.HandlePointer(5, TouchPhase.Up, start);
        RunUntil(() => newcomer.SeenTexts.Contains("摧毁敌方防御塔"));
        // The shop lesson wasn't done early, so it must still appear; only entries 7 and 8, the
        // camera and the match information, may be left out.
        Assert.Contains(MenuManager.Localization(lessons[6]), newcomer.SeenTexts);
        Assert.Equal([], newcomer.SeenTexts.Intersect(lessons[7..9].Select(MenuManager.Localization)));
    }

    /// <summary>Runs with the frame rate of a slow device.</summary>
    void RunUntil(Func<bool> condition) => TestScene.RunUntil(match.App, condition, () => match.App.Update(1 / 20f));

    /// <summary>
    /// Time passes after both the press and the release, so the game sees each state in an update
    /// and a following press counts as a new one.
    /// </summary>
    void Press(Key key)
    {
        match.App.Keys.PressKey(key);
        match.Run(.1f);
        match.App.Keys.ReleaseKey(key);
        match.Run(.1f);
    }

    [Fact]
    public void Tutorial_prevents_attacks_on_neutral_creatures_until_a_tower_has_fallen()
    {
        EntityRef creature = default;            // the creature farthest from the opponents' towers
        // FindCreature also stores its result in `creature`, so the variable is set once this
        // returns.
        match.RunUntil(FindCreature);
        var place = match.Frame.Get<Transform2D>(creature).Position;
        Place(match.Me, new Vector2(place.X.ToFloat(), place.Y.ToFloat()) - new Vector2(2, 0));
        // Space is never released, so the same held attack that does nothing now must take effect
        // as soon as the flag is set below.
        match.App.Keys.PressKey(Key.Space);
        match.Run(3);
        Assert.Equal((false, false), (IsHurt(creature), IsHurt(match.Me)));
        match.Frame.Global.NoviceGuidance.DestroyTower = true;
        // Both must lose health: the hero's attack lands, and the creature fights back.
        match.RunUntil(() => IsHurt(creature) && IsHurt(match.Me));

        // Goes through all units in one call and keeps the NPC with the smallest X. Returns false
        // while no NPC exists yet, which makes RunUntil try again.
        bool FindCreature()
        {
            foreach (var unit in match.Frame.With<Transform2D, CharacterData>())
                if (match.Frame.Get<CharacterData>(unit).Type == UnitType.NPC
                    && (creature.IsNone || X(unit) < X(creature))) creature = unit;
            return !creature.IsNone;
        }

        Fp X(EntityRef unit) => match.Frame.Get<Transform2D>(unit).Position.X;

        bool IsHurt(EntityRef unit)
        {
            var health = match.Frame.Get<CharacterData>(unit).BaseStats.Health;
            return health.Value < health.MaxValue;
        }
    }

    [Fact]
    public void Tutorial_delays_the_attack_lesson_while_a_tower_reaches_the_hero()
    {
        // With 3, the helper leaves Attack false, so the attack lesson is the next one due.
        CompleteLessons(3);
        var tower = match.Frame.LanePaths.GetTowerPoint(1, 0);
        // The first place is 4 units from the tower and the second 12. Both heroes move together,
        // so an enemy is equally close in both cases and only the distance to the tower differs.
        var nearTower = new Vector2(tower.X.ToFloat() - 4, tower.Y.ToFloat());
        var outOfRange = nearTower - new Vector2(8, 0);
        var attackLesson = match.Scene.Root.Find("lesson3");
        var retreatArrow = match.Scene.Root.Find("handMoveLeft");
        Place(match.Opponent, nearTower);
        Place(match.Me, nearTower);
        match.RunUntil(() => retreatArrow.IsShown);
        match.Run(5);                                                  // until the warning is over
        // The arrow must outlast the warning text, and the lesson must wait for as long as the
        // hero stays near the tower.
        Assert.Equal((true, false), (retreatArrow.IsShown, attackLesson.IsShown));
        Place(match.Opponent, outOfRange);
        Place(match.Me, outOfRange);
        match.RunUntil(() => attackLesson.IsShown);
        Assert.False(retreatArrow.IsShown);
    }

    [Theory]
    [InlineData(true, 0)]
    [InlineData(false, 0)]
    [InlineData(false, 2)]
    public void Tutorial_lets_Esc_close_the_scoreboard_while_the_teacher_explains_it(bool isAtOnce, int page)
    {
        CompleteLessons(8);
        match.RunUntil(() => match.Scene.Root.Find("lesson8").IsShown && match.Scene.Root.Find("hiddenBtn").IsShown);
        // Opens and closes the settings beforehand, so the test covers Esc after another window
        // has already been used.
        match.Scene.Root.GetComponentInChildren<MatchSettings>()!.Open();
        match.Scene.Root.GetComponentInChildren<MatchSettings>()!.Close();
        match.App.Stage.Tap("hiddenBtn");
        match.Scene.Root.GetComponentInChildren<StatisticsView>()!.OnChangeToggle(page);
        if (isAtOnce)
        {
            // Presses Esc inside the focus event itself, before the test regains control. The
            // other branch waits until the explanation and its button are visible, as a slower
            // player would.
            TutorialEvents.OnTutorialFocus += (_, _) => match.App.Keys.PressKey(Key.Escape);
            match.RunUntil(() => match.App.Keys.IsDown(Key.Escape));
        }
        else
        {
            match.RunUntil(() =>
                match.Scene.Root.Find("lesson13").IsShown && match.Scene.Root.Find("hiddenBtn").IsShown);
            Press(Key.Escape);
        }
        match.Run(1);
        Assert.False(match.Scene.Root.GetComponentInChildren<StatisticsView>()!.IsShown);
        // Closing the scoreboard must also take away the teacher who was explaining it.
        Assert.False(match.Scene.Root.Find("TutorialPopup").IsShown);
    }

    /// <summary>
    /// The player's finger reaches its target after a quarter of the swipe and then rests there.
    /// With 12 seconds it moves for 3 and holds the stick for 9, so the tutorial has to stop the
    /// hero; lifting the finger won't.
    /// </summary>
    [Theory]
    [InlineData(1.2f)]
    [InlineData(12)]
    public void Tutorial_stops_the_hero_in_the_middle_until_the_minions_arrive(float swipeTime)
    {
        var newcomer = new TutorialPlayer(match.Scene) { SwipeTime = swipeTime };
        while (!newcomer.SeenTexts.Contains("攻击敌方单位"))
        {
            match.App.Update(1 / 60f);
            // Checked after every update, because the flag must not be set even for a moment
            // before the attack text has been read.
            Assert.False(match.Frame.Global.NoviceGuidance.CarefulTower,
                "the hero was led to a tower before the lesson about attacking");
            Assert.True(match.Frame.Global.GameTime < 60);
        }
    }

    [Fact]
    public void Tutorial_keeps_the_hero_in_place_until_the_first_purchase()
    {
        match.Run(4);
        var place = match.Frame.Get<Transform2D>(match.Me).Position;
        // The key stays down through the purchase, so the hero must first ignore it and then start
        // walking without a new press.
        match.App.Keys.PressKey(Key.Right);
        match.Run(2);
        Assert.Equal(place, match.Frame.Get<Transform2D>(match.Me).Position);
        match.App.Stage.Tap("hiddenBtn");
        match.Run(.3f);
        Assert.True(match.Frame.Global.NoviceGuidance.PurchaseEquipment);
        Assert.NotEqual(place, match.Frame.Get<Transform2D>(match.Me).Position);
    }

    [Fact]
    public void Tutorial_teacher_covers_neither_the_hero_nor_the_explained_button()
    {
        var popup = match.Scene.Root.Find("TutorialPopup");
        match.Run(3);
        (int, string)[] cases =
            [(0, "lessonSpot"), (1, "LevelUpSkill0"), (2, "dpadInner"), (3, "Atk0"), (8, "statisticsBtn")];
        foreach (var (lesson, target) in cases)
        {
            // Shows the step directly, without completing the ones before it; the wait gives the
            // popup time to reach its place.
            TutorialController.instance!.ShowStep(lesson);
            match.Run(1.5f);
            var hero = match.View(match.Me);
            // Converts the hero's ground point to canvas coordinates. The box around the figure is
            // 120 units wide, 60 to either side of the feet, and reaches from the feet up to the
            // top of the health bar.
            var feet = hero.World.Bounds.Position + hero.World.ToCanvas(hero.Ground);
            var figure = new Box(feet - new Vector2(60, hero.BarTop), new(120, hero.BarTop));
            Assert.True(popup.IsShown);
            Assert.True(popup.Bounds.Intersect(figure).IsEmpty,
                $"the hero is hidden by \"{popup.Find<Widget>("contentText").Text}\"");
            Assert.True(popup.Bounds.Intersect(match.Scene.Root.Find(target).Bounds).IsEmpty, $"{target} is hidden");
        }
    }

    [Fact]
    public void Tutorial_hints_never_cover_each_other()
    {
        CompleteLessons(8);
        // Raises step 10 without step 9, on top of the eight completed lessons, to get all four
        // hints on screen together.
        match.RaiseEvent(new EventNoviceGuidanceStep { Owner = match.Me, Step = 10 });
        match.Run(3);
        string[] ids = ["lesson8", "TutorialPopup", "skipTutorialObj", "statisticsBtn"];
        Node[] hints = [.. ids.Select(match.Scene.Root.Find)];
        // Checked first, because bounds that don't overlap prove nothing about a hint that is
        // hidden.
        Assert.All(hints, hint => Assert.True(hint.IsShown, hint.Name));
        foreach (var firstHint in hints)
            foreach (var secondHint in hints.Where(secondHint => secondHint != firstHint))
                Assert.True(firstHint.Bounds.Intersect(secondHint.Bounds).IsEmpty,
                    $"{firstHint.Name} and {secondHint.Name} cover each other");
    }

    [Fact]
    public void Tutorial_teacher_disappears_during_fights_and_announcements()
    {
        CompleteLessons(8);
        var teacher = match.Scene.Root.Find("TutorialPopup");
        var paw = match.Scene.Root.Find("lesson8");
        var line = match.Scene.Root.Find<Widget>("tipsTxt");
        // The first pass announces a kill and the second simulates a fight. Each begins by waiting
        // for the teacher, so the second also proves that the teacher returns after an
        // announcement.
        foreach (bool isFight in (bool[])[false, true])
        {
            match.RunUntil(() => teacher.IsShown);
            // Setting the injury to the current tick makes the hero count as just hit, without any
            // loss of health.
            if (isFight) match.Frame.Get<CharacterData>(match.Me).InjuredFrame = match.Frame.Tick;
            else match.RaiseEvent(new EventKillMessage { Owner = match.Me, Target = match.Opponent });
            match.RunUntil(() => !teacher.IsShown);
            Assert.True(paw.IsShown);
            // When the teacher is gone, the tip line has to carry the text of the lesson, and the
            // paw stays.
            Assert.Equal((true, MenuManager.Localization(lessons[8])), (line.IsShown, line.Text));
        }
    }

    /// <summary>
    /// Brings the tutorial to the state after the given number of lessons without playing them.
    /// With 4, it sets Attack, leaves ReleaseSkill false and raises steps 1 to 4 in order. The
    /// flags are set before the events, so handlers of the steps already find them.
    /// </summary>
    void CompleteLessons(int lessonCount)
    {
        match.Run(.5f);
        // A ref local, so the assignments change the frame itself and not a copy.
        ref var progress = ref match.Frame.Global.NoviceGuidance;
        progress.Attack = lessonCount > 3;
        progress.ReleaseSkill = lessonCount > 4;
        for (int step = 1; step <= lessonCount; step++)
            match.RaiseEvent(new EventNoviceGuidanceStep { Owner = match.Me, Step = step });
        match.Run(.1f);
    }

    /// <summary>
    /// Moves a hero at once by writing the fixed-point position and marking the move as a teleport.
    /// The short run afterwards means that .1 s of play has already passed when this returns.
    /// </summary>
    void Place(EntityRef hero, Vector2 position)
    {
        match.Frame.Get<Transform2D>(hero).Position = new((Fp)position.X, (Fp)position.Y);
        match.Frame.Get<CharacterData>(hero).ForceTeleport();
        match.Run(.1f);
    }

    /// <summary>
    /// Swipes in both directions must count, although the animated paw shows only one of them.
    /// </summary>
    [Theory]
    [InlineData(-60)]
    [InlineData(60)]
    public void Tutorial_accepts_any_swipe_for_looking_around(float distance)
    {
        CompleteLessons(7);
        var paw = match.Scene.Root.Find("lesson7");
        match.RunUntil(() => paw.IsShown);
        var stage = match.App.Stage;
        // Finger down and up at the same point, which must leave the lesson open.
        stage.HandlePointer(1, TouchPhase.Down, new Vector2(1300, 880) * stage.PixelsPerUnit);
        stage.HandlePointer(1, TouchPhase.Up, new Vector2(1300, 880) * stage.PixelsPerUnit);
        match.Run(.1f);
        Assert.True(paw.IsShown, "a tap isn't a swipe");
        stage.HandlePointer(1, TouchPhase.Down, new Vector2(1300, 880) * stage.PixelsPerUnit);
        stage.HandlePointer(1, TouchPhase.Move, new Vector2(1300 + distance, 880) * stage.PixelsPerUnit);
        match.Run(.1f);
        stage.HandlePointer(1, TouchPhase.Up, new Vector2(1300 + distance, 880) * stage.PixelsPerUnit);
        // No time passes after the finger is lifted, so the paw must be gone by the end of that
        // call.
        Assert.False(paw.IsShown);
    }

    [Fact]
    public void Tutorial_delays_the_camera_lesson_near_a_tower()
    {
        CompleteLessons(7);
        var tower = match.Frame.LanePaths.GetTowerPoint(1, 0);
        // Just outside the range of the tower.
        Place(match.Me, new Vector2(tower.X.ToFloat(), tower.Y.ToFloat()) - new Vector2(8, 0));
        var warning = match.Scene.Root.Find("handMoveLeft");
        var paw = match.Scene.Root.Find("lesson7");
        // Waiting for the warning to appear comes first; otherwise the next wait would succeed at
        // once, before there was any warning.
        match.RunUntil(() => warning.IsShown);
        match.RunUntil(() => !warning.IsShown);
        match.Run(2);
        // The player gets a text without the paw.
        Assert.Equal((false, true), (paw.IsShown, match.Scene.Root.Find("tipsObj").IsShown));
        // Far from the tower, the lesson must come back with its paw.
        Place(match.Me, new(-70, 5));
        match.RunUntil(() => paw.IsShown);
    }

    [Fact]
    public void Tutorial_teaches_attacking_even_if_minions_die_by_themselves()
    {
        CompleteLessons(3);
        // Reports step 4 while Attack is still false, as if minions had died without the player's
        // help. The attack lesson must appear all the same.
        match.RaiseEvent(new EventNoviceGuidanceStep { Owner = match.Me, Step = 4 });
        Place(match.Me, new(-20, 5));
        Place(match.Opponent, new(-17, 5));
        match.RunUntil(() => match.Scene.Root.Find("lesson3").IsShown);
    }

    /// <summary>A later lesson is about using the first skill.</summary>
    [Fact]
    public void Tutorial_lets_the_player_learn_only_the_first_skill_at_first()
    {
        match.Run(4);
        // The second skill is tried first: after D1 has set the flag, a refused D2 could no longer
        // be told from an accepted one.
        foreach (var (key, isLearned) in ((Key, bool)[])[(Key.D2, false), (Key.D1, true)])
        {
            Press(key);
            Assert.Equal(isLearned, match.Frame.Global.NoviceGuidance.LearningSkill);
        }
    }

    [Fact]
    public void Tutorial_can_be_left_with_Esc_while_the_teacher_speaks()
    {
        match.Run(4);
        Press(Key.Escape);
        match.Run(.5f);
        foreach (string button in (string[])["surrenderBtn", "confirmLabel"])
        {
            // Checked before each tap, so neither Esc nor the first button may end the match; only
            // the confirmation does.
            Assert.Equal(GamePlayStatus.Game, match.Frame.Global.Status);
            match.App.Stage.Tap(button);
            match.Run(.3f);
        }
        match.RunUntil(() => match.Scene.Root.FindOrNull("WinLogo") != null);
    }

    [Fact]
    public void Tutorial_healing_button_works_during_any_lesson()
    {
        match.Run(4);
        Assert.True(match.Scene.Root.Find("TutorialPopup").IsShown);
        ref var health = ref match.Frame.Get<CharacterData>(match.Me).BaseStats.Health;
        // Lowers the health, through the ref above, so that there is something to heal.
        health.Value = 100;
        match.App.Stage.Tap("Optional1");
        match.Run(.2f);
        // A running timer shows that the ability has started, even while the lesson's popup is
        // open.
        Assert.True(match.Frame.Get<Abilities>(match.Me).Recovery.TimeControl.Time > 0);
    }

    [Fact]
    public void Tutorial_asks_for_a_skill_only_when_it_is_ready()
    {
        match.Run(.3f);
        // Learns the skill and casts it at once, so that it is still recharging when its lesson
        // becomes due.
        Press(Key.D1);
        Press(Key.Q);
        var skill = InputManager.Instance!.skillButtons[0];
        var skillLesson = match.Scene.Root.Find("lesson4");
        CompleteLessons(4);
        Place(match.Me, new(-20, 5));
        Place(match.Opponent, new(-17, 5));
        match.Run(1);
        Assert.Equal((false, false), (skill.GetActiveState(), skillLesson.IsShown));
        // Until the skill is ready, the player is told to attack instead.
        Assert.Equal("攻击敌方单位", match.Scene.Root.Find<Widget>("tipsTxt").Text);
        match.RunUntil(skill.GetActiveState);
        match.RunUntil(() => skillLesson.IsShown);
        Assert.True(skill.GetActiveState());
    }

    [Fact]
    public void Tutorial_explains_why_the_hero_survived_a_deadly_hit()
    {
        match.Run(.5f);
        var tip = match.Scene.Root.Find<Widget>("tipsTxt");
        // The same event for the opponent must not show the tip, which is meant only for the
        // player's own hero.
        match.RaiseEvent(new EventChangesHealth { Target = match.Opponent, IsImmunity = true });
        match.Run(.1f);
        Assert.False(tip.IsShown);
        match.RaiseEvent(new EventChangesHealth { Target = match.Me, IsImmunity = true });
        match.Run(.1f);
        Assert.True(tip.IsShown);
        Assert.Equal("这场教学里不会被击倒，但也快退开", tip.Text);
        // A kill message arrives while the tip is still visible, so both are on screen and must
        // not overlap.
        match.RaiseEvent(new EventKillMessage { Owner = match.Me, Target = match.Opponent });
        match.Run(.5f);
        var killMessage = match.Scene.Root.Find("KillMessage");
        Assert.True(killMessage.IsShown);
        Assert.True(killMessage.Bounds.Intersect(tip.Bounds).IsEmpty, "the kill message covers the tip");
        match.Run(5);
        Assert.False(tip.IsShown);
    }
}
