/*
 * Feeds touches and keys to a TestMatch and reads from its trace what arrived in the simulation.
 * xUnit creates a new instance for each test case, so each starts with its own match, where
 * LearnSkills has raised the hero's level and learned two skills. Touch and Drag send pointer
 * events to named widgets and let the match run a little after each one. TakeTrace removes the
 * lines it returns, so tests call it first to drop older lines and then again to check new ones.
 * The last two tests use TwoClients to add a network between client and match.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>Checks how touches and keys arrive in the simulation.</summary>
public sealed class ControlTests : IDisposable
{
    /// <summary>
    /// Not readonly, because some tests play another hero or team. They dispose the old match
    /// before creating the next, and Dispose ends the one that is current.
    /// </summary>
    TestMatch match = new();

    public ControlTests() => LearnSkills();

    public void Dispose() => match.Dispose();

    /// <summary>
    /// Writes level and skills straight into the frame. A test that replaces the match has to call
    /// this again if it uses skills, as the change is lost with the old match.
    /// </summary>
    void LearnSkills()
    {
        ref var unit = ref match.Frame.Get<CharacterData>(match.Me);
        unit.Level = 3;
        unit.InputInfo.Skill1Level = 1;
        unit.InputInfo.Skill2Level = 1;
        match.Run(.6f);
        match.TakeTrace("input");
    }

    Stage Stage => match.App.Stage;

    Vector2 GetCentre(string id) => match.Scene.Root.Find(id).Bounds.Middle;

    void Touch(int finger, TouchPhase phase, Vector2 position)
    {
        // Widgets are measured in stage units, but pointers arrive in pixels.
        Stage.HandlePointer(finger, phase, position * Stage.PixelsPerUnit);
        match.Run(.05f);
    }

    void Drag(int finger, string id, float x, float y)
    {
        Touch(finger, TouchPhase.Down, GetCentre(id));
        Touch(finger, TouchPhase.Move, GetCentre(id) + new Vector2(x, y));
    }

    /// <summary>
    /// Negative y is up. Up and to the left gives 23 for team 0, and up and to the right gives the
    /// same 23 for team 1.
    /// </summary>
    [Theory]
    [InlineData(0, 0, -150, 1)]
    [InlineData(0, -150, -150, 23)]
    [InlineData(1, 150, -150, 23)]                       // the second team sees the map mirrored
    public void Stick_sends_a_direction_until_it_is_released(int team, float x, float y, byte direction)
    {
        if (team == 1)
        {
            match.Dispose();
            match = new(team: 1);
            match.Run(.6f);
        }
        match.TakeTrace("input");
        Drag(1, "dpadInner", x, y);
        Touch(1, TouchPhase.Up, GetCentre("dpadInner"));
        // Inputs that stay the same over several ticks make one line, and - is an input with
        // nothing pressed.
        Assert.Equal(["Direction=" + direction, "-"], match.TakeTrace("input"));
    }

    [Fact]
    public void Second_skill_cancels_the_first_and_has_its_own_aim()
    {
        Drag(1, "Skill0", 100, 0);
        Drag(2, "Skill1", 0, -200);
        Touch(2, TouchPhase.Up, GetCentre("Skill1"));
        var input = match.TakeTrace("input");
        // The input counts skills from 1 and the widgets from 0, so Skill0 is skill 1.
        Assert.Equal("curPressedSkillId=1", input[0]);
        Assert.Equal("cancelSkillId=1 curPressedSkillId=2", input[1]);
        Assert.StartsWith("AbilityDirection=1 curPressedSkillId=2 skillId=2 AbilityDistance=", input[3]);
        // Contains respects case, so curPressedSkillId=1 and cancelSkillId=1 in the earlier lines
        // do not count as a use of the skill.
        Assert.DoesNotContain(input, i => i.Contains(" skillId=1"));
    }

    [Theory]
    [InlineData("Atk0")]
    [InlineData("Atk1")]
    public void Skill_keeps_its_aim_when_the_attack_button_is_released(string attack)
    {
        Touch(1, TouchPhase.Down, GetCentre(attack));
        Drag(2, "Skill0", 100, 0);
        Touch(1, TouchPhase.Up, GetCentre(attack));
        Touch(2, TouchPhase.Up, GetCentre("Skill0"));
        // Direction and skill must be in the same input. Had the release of the attack button
        // cleared the aim, the skill would go out without a direction.
        Assert.Contains(match.TakeTrace("input"),
            input => input.StartsWith("AbilityDirection=") && input.Contains(" skillId=1 "));
    }

    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void Attack_starts_on_press_and_repeats_while_held(bool isKey)
    {
        match.Frame.Get<Transform2D>(match.Opponent).Position = new(-48, 5);
        if (isKey) match.App.Keys.PressKey(Key.Space);
        else Touch(1, TouchPhase.Down, GetCentre("Atk0"));
        match.Run(.1f);
        Assert.True(HasSentAttack());
        match.Frame.Get<Abilities>(match.Me).IsAutoAttack = false;      // something has interrupted the attack
        match.Run(.5f);
        // Each call takes the trace, so this sees attacks sent after the first check: the held
        // button has to send a new one.
        Assert.True(HasSentAttack());
        if (isKey) match.App.Keys.ReleaseKey(Key.Space);
        else Touch(1, TouchPhase.Up, GetCentre("Atk0"));
        match.Run(.1f);
        // Run first and then emptied, so that attacks sent before the release cannot fail the last
        // check.
        match.TakeTrace("");
        match.Frame.Get<Abilities>(match.Me).IsAutoAttack = false;
        match.Run(.5f);
        Assert.False(HasSentAttack());

        bool HasSentAttack() => match.TakeTrace("input").Any(static input => input.Contains("skillId=4"));
    }

    [Fact]
    public void Skill_keys_pressed_in_one_frame_are_sent_one_per_tick()
    {
        match.App.Keys.PressKey(Key.W);
        match.App.Keys.PressKey(Key.Q);
        match.Run(.1f);
        // W is pressed first, but skill 1 on Q goes out first: the order follows the skill
        // numbers. The closing - shows that neither is sent twice.
        Assert.Equal(["skillId=1", "skillId=2", "-"], match.TakeTrace("input"));
    }

    [Fact]
    public void Keys_heal_recall_and_signal_but_A_S_and_D_do_nothing()
    {
        (Key, string)[] cases =
        [
            (Key.R, "OptionSkillCommand Recovery=True"), (Key.B, "OptionSkillCommand BackToCity=True"),
            (Key.A, ""), (Key.S, ""), (Key.D, ""), (Key.X, "InputMessageCommand")
        ];
        foreach (var (key, command) in cases)
        {
            match.TakeTrace("");
            match.App.Keys.PressKey(key);
            match.Run(.1f);
            match.App.Keys.ReleaseKey(key);
            string[] commands = match.TakeTrace("command");
            if (command == "") Assert.Empty(commands);
            else Assert.StartsWith(command, Assert.Single(commands));
        }
    }

    [Fact]
    public void Skill_plays_its_clip_and_sound_once()
    {
        match.LoadSound("heroes/dianmao/skill_1");
        Drag(1, "Skill0", 100, 0);
        Touch(1, TouchPhase.Up, GetCentre("Skill0"));
        List<string> clips = [], sounds = [];
        for (int i = 0; i < 20; i++)
        {
            match.Run(.05f);
            // All lines that are not clips land in sounds, inputs too. That is why the sound is
            // checked with Single for one value and the clips with Equal.
            foreach (string line in match.TakeTrace("")) (line.StartsWith("clip") ? clips : sounds).Add(line);
        }
        Assert.Equal(["clip puppets/dianmao skill_1"], clips);
        Assert.Single(sounds, "sound heroes/dianmao/skill_1");
    }

    [Fact]
    public void Held_skill_is_not_used_when_the_window_loses_focus_or_the_hero_is_stunned()
    {
        Drag(1, "Skill0", 100, 0);
        Drag(2, "dpadInner", 0, -150);
        Stage.ReleaseAll();                                 // as when the window loses the focus
        match.Run(.1f);
        // The cancel goes out in one input while the direction is still set, and then everything
        // is released. No line has a skillId, so the skill is not used.
        Assert.Equal(
        [
            "curPressedSkillId=1", "Direction=1 curPressedSkillId=1",
            "Direction=1 cancelSkillId=1 curPressedSkillId=1", "-"
        ], match.TakeTrace("input"));

        // Stunning the hero cancels the held skill and its aim. The next tap finds a target by itself.
        Drag(1, "Skill0", 100, 0);
        ref var unit = ref match.Frame.Get<CharacterData>(match.Me);
        unit.PlayerState = PlayerState.Stunned;
        // Lets the buttons react to the stun while no time passes.
        match.App.Update(0);
        Assert.True(match.Scene.Root.Find("UiSkill0").Find("nonRelease").Visible);
        unit.PlayerState = default;
        Touch(1, TouchPhase.Up, GetCentre("Skill0"));
        match.Run(.1f);
        match.TakeTrace("input");
        Stage.Tap("Skill0");
        match.Run(.05f);
        Assert.Contains("skillId=1", match.TakeTrace("input")[0]);
    }

    [Theory]
    [InlineData("Skill0", "skillAimer0")]
    [InlineData("Optional1", "optionalAimer1")]
    public void Held_button_is_released_when_its_cooldown_begins(string button, string aimer)
    {
        var root = match.Scene.Root;
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value /= 2;
        // The tap starts the cooldown, but the client has yet to learn of it, so the second press
        // still opens the aimer.
        Stage.Tap(button);
        Touch(1, TouchPhase.Down, GetCentre(button));               // the second half of a double click
        Assert.True(root.Find(aimer).IsShown);
        match.Run(.8f);
        Assert.False(root.Find(aimer).IsShown || root.Find("SkillCancel").IsShown);
        match.TakeTrace("");
        Touch(1, TouchPhase.Up, GetCentre(button));
        match.Run(.2f);
        // Both spellings are needed because Contains respects case: skillId is a use, while
        // curPressedSkillId and cancelSkillId have a capital S.
        Assert.DoesNotContain(match.TakeTrace("input"), i => i.Contains("skillId=") || i.Contains("SkillId="));

        // Longer than the cooldown of either button.
        match.Run(61);
        match.TakeTrace("");
        Touch(1, TouchPhase.Down, GetCentre(button));
        Assert.True(root.Find(aimer).IsShown);
        Touch(1, TouchPhase.Up, GetCentre(button));
        Assert.Contains(match.TakeTrace(""), line => line.Contains(button == "Skill0" ? "skillId=1" : "Recovery=True"));
    }

    [Fact]
    public void Level_keys_only_learn_skills_that_are_available()
    {
        match.Frame.Get<CharacterData>(match.Me).Level = 2;
        match.Run(.05f);
        foreach (var (key, isLearned) in ((Key, bool)[])[(Key.D3, false), (Key.D2, true)])
        {
            match.App.Keys.PressKey(key);
            match.Run(.05f);
            match.App.Keys.ReleaseKey(key);
            // Key.D2 minus Key.D1 is 1, which is the second skill, as the widgets count from 0.
            int skill = key - Key.D1;
            Assert.Equal(isLearned, match.Scene.Root.Find("UiSkill" + skill).Find("lvlup").Visible);
            Assert.Equal(isLearned ? 1 : 0, match.TakeTrace("command").Length);
        }
    }

    [Fact]
    public void Commands_of_one_frame_are_combined_and_purchases_sent_one_per_tick()
    {
        Stage.Tap("Optional0");
        Stage.Tap("LevelUpSkill1");
        match.Run(.1f);
        Assert.Equal(["OptionSkillCommand BackToCity=True LevelUpSkillId=2"], match.TakeTrace("command"));

        match.Frame.Get<CharacterData>(match.Me).Coins = 9000;
        var itemCounts = new List<int>();
        MatchSimulation.Session!.TickVerified += frame =>
        {
            int itemCount = 0;
            foreach (ref var slot in frame.Open(frame.Get<Inventory>(match.Me).Items))
                if (slot.Index > 0) itemCount++;
            itemCounts.Add(itemCount);
        };
        foreach (int commodity in (int[])[1101, 1102, 1103, 2101, 3101])
        {
            var purchase = new UEvent(EventTypeName.PURCHASE_EQUIPMENT, new FloatData(commodity));
            // Sends the event five times within one frame, so the client has to hold purchases
            // back and spread them over the ticks.
            ObjectEventDispatcher.dispatcher.DispatchEvent(purchase, this);
        }
        match.Run(.15f);
        // Distinct drops the ticks in which nothing arrived. Two purchases in one tick would leave
        // a gap, such as 1, 3, 4, 5.
        Assert.Equal([1, 2, 3, 4, 5], itemCounts.Distinct().Where(n => n > 0));
    }

    [Fact]
    public unsafe void Skill_button_shows_how_long_the_skill_still_lasts()
    {
        var ring = match.Scene.Root.Find("UiSkill1").Find<Widget>("durationImage");
        ref var skill = ref match.Frame.Get<Abilities>(match.Me).GetAbility(match.Frame, AbilityType.Skill_2)[0];
        skill.StrengthenAbilityType = AbilityType.Skill_2_Strengthen;
        // One second of start and one of loop make two in all. After 1.02 seconds about half is
        // left, and after 2.12 the ring must be gone.
        skill.CompositeAnimation = new()
        {
            IsEnabled = true, State = CompositeAnimationState.Start, StartAnimationTime = 1, LoopAnimationTime = 1
        };
        skill.AnimationPlayTime = 1;
        match.Run(1.02f);
        Assert.True(ring.Visible);
        Assert.Equal(.5f, ring.Fill, .05f);
        match.Run(1.1f);
        Assert.False(ring.Visible);
    }

    [Fact]
    public void Held_skill_button_shows_its_description_unless_the_skill_is_used_by_holding()
    {
        var skill = GameData.Heroes.First(hero => hero.Folder == "dianmao").Skills[0];
        Assert.True(ShowsDescription("Skill0"));
        Assert.True(ShowsDescription("Optional1"));
        // GameData is shared with other tests, hence the finally that resets it.
        skill.InvisibleOnTouch = true;
        try
        {
            Assert.False(ShowsDescription("Skill0"));
            // A skill that is not learned cannot be used by holding, so the description appears
            // again.
            match.Frame.Get<CharacterData>(match.Me).InputInfo.Skill1Level = 0;
            Assert.True(ShowsDescription("Skill0"));
        }
        finally { skill.InvisibleOnTouch = false; }

        bool ShowsDescription(string button)
        {
            Touch(1, TouchPhase.Down, GetCentre(button));
            match.Run(2);
            bool isShown = match.Scene.Root.Find("popUp").Visible;
            Touch(1, TouchPhase.Up, GetCentre(button));
            return isShown;
        }
    }

    [Theory]
    [InlineData("Atk0")]
    [InlineData("Skill0")]
    public void Attack_or_skill_shows_its_range_when_it_finds_no_target(string button)
    {
        match.Dispose();
        match = new("huniu");                               // both the attack and the skill of this hero need a target
        LearnSkills();
        // At -30 the opponent is out of reach, at -48 it is a target.
        Assert.True(ShowsRange(new(-30, 5)));
        Assert.False(ShowsRange(new(-48, 5)));

        bool ShowsRange(FpVec2 opponent)
        {
            match.Frame.Get<Transform2D>(match.Opponent).Position = opponent;
            match.Run(1);                                   // until the last mark has faded
            Touch(1, TouchPhase.Down, GetCentre(button));
            Touch(1, TouchPhase.Up, GetCentre(button));
            return Indicator.Instance!.IsMissShown;
        }
    }

    [Fact]
    public void Range_of_a_held_attack_disappears_when_the_match_ends()
    {
        match.App.Keys.PressKey(Key.Space);
        match.Run(.5f);
        Assert.True(Indicator.Instance!.IsAimShown);
        GameManager.Instance!.IsGameEnded = true;
        match.Run(.1f);
        Assert.False(Indicator.Instance.IsAimShown);
    }

    /// <summary>
    /// Each button prefers one kind of unit. If no such unit is near, the hero attacks any other opponent.
    /// </summary>
    [Theory]
    [InlineData("Atk1", "附近没有可以攻击的防御塔")]
    [InlineData("Atk2", "附近没有可以攻击的小兵")]
    public void Tower_and_minion_buttons_say_when_no_such_unit_is_near(string button, string message)
    {
        // An enemy hero is in reach, and yet the player must be told, once, that the unit the
        // button prefers is missing.
        match.Frame.Get<Transform2D>(match.Opponent).Position = new(-48, 5);
        match.Run(.5f);
        Touch(1, TouchPhase.Down, GetCentre(button));
        Touch(1, TouchPhase.Up, GetCentre(button));
        match.Run(.1f);
        Assert.Equal([message], MessagesUI.AddTo(match.Scene).Toasts.Select(static row => ((Widget)row).Text.Trim()));
    }

    /// <summary>Lady Halo's second skill ends stuns. Its cooldown may end while she is stunned.</summary>
    [Theory, InlineData("shengnv", true), InlineData("dianmao", false)]
    public void Skill_becomes_ready_during_a_stun_only_if_it_can_be_used_then(string hero, bool isReady)
    {
        match.Dispose();
        match = new(hero);
        LearnSkills();
        ref var unit = ref match.Frame.Get<CharacterData>(match.Me);
        unit.PlayerState = PlayerState.Stunned;
        // Long enough to outlast both checks, so that the result for a cooldown of zero depends on
        // the hero alone.
        unit.StateTime = 10;
        SetCooldown(5);
        Assert.False(CanUseSkill());
        SetCooldown(0);
        Assert.Equal(isReady, CanUseSkill());

        bool CanUseSkill()
        {
            match.Run(.1f);
            match.TakeTrace("input");
            match.App.Keys.PressKey(Key.W);
            match.Run(.1f);
            match.App.Keys.ReleaseKey(Key.W);
            return match.TakeTrace("input").Any(static input => input.Contains("skillId=2"));
        }

        unsafe void SetCooldown(Fp seconds) => match.Frame.Get<Abilities>(match.Me)
            .GetAbility(match.Frame, AbilityType.Skill_2)->TimeControl.Time = seconds;
    }

    [Fact]
    public void Input_is_dropped_when_the_connection_stays_lost()
    {
        using var clients = new TwoClients(otherTeam: 1);
        Cloud.Connectivity.Watch(clients.App);
        clients.IsConnectionDown = true;
        clients.Run(1.5f);
        clients.App.Keys.PressKey(Key.Space);
        clients.Run(.1f);
        clients.App.Keys.ReleaseKey(Key.Space);
        // The client doesn't know yet whether the connection is lost.
        Assert.Equal(InputManager.Attack, InputManager.skillId);
        // By about 3.6 seconds after the break the client counts the connection as lost and
        // discards the waiting attack, which would otherwise be carried out late.
        clients.Run(2);
        Assert.Equal(InputManager.None, InputManager.skillId);
    }

    /// <summary>Over the network, the hero may still walk for a moment after the player has released the key.</summary>
    [Fact]
    public void Recall_starts_when_the_arrow_key_is_released()
    {
        using var clients = new TwoClients(otherTeam: 1);
        // From the second round on, the hero is still recalling when the arrow key goes down, so
        // the first check also shows that walking ends a recall.
        for (int i = 0; i < 3; i++)
        {
            clients.App.Keys.PressKey(Key.Right);
            clients.Run(.5f);
            Assert.False(IsRecalling());
            clients.App.Keys.ReleaseKey(Key.Right);
            // Pressed in the same frame as the release, so the recall meets the last steps of the
            // walk.
            clients.App.Keys.PressKey(Key.B);
            clients.Run(.1f);
            clients.App.Keys.ReleaseKey(Key.B);
            clients.Run(.4f);
            Assert.True(IsRecalling());
        }

        bool IsRecalling() => MatchSimulation.Verified!.Get<CharacterData>(GameManager.GetLocalPlayer()).IsBackToCity;
    }
}
