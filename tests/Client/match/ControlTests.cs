using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>What fingers and keys do, as the simulation gets it.</summary>
public sealed class ControlTests : IDisposable
{
    TestMatch match = new();

    public ControlTests() => Learn();

    public void Dispose() => match.Dispose();

    void Learn()
    {
        ref var unit = ref match.Frame.Get<CharacterData>(match.Me);
        (unit.Level, unit.InputInfo.Skill1Level, unit.InputInfo.Skill2Level) = (3, 1, 1);
        match.Run(.6f);
        match.Told("input");
    }

    Stage Stage => match.App.Stage;

    Vector2 Middle(string id) => match.Scene.Root.Find(id).Place.Middle;

    void Touch(int finger, Phase phase, Vector2 at)
    {
        Stage.Pointer(finger, phase, at * Stage.K);
        match.Run(.05f);
    }

    void Drag(int finger, string id, float x, float y)
    {
        Touch(finger, Phase.Down, Middle(id));
        Touch(finger, Phase.Move, Middle(id) + new Vector2(x, y));
    }

    [Theory]
    [InlineData(0, 0, -150, 1)]
    [InlineData(0, -150, -150, 23)]
    [InlineData(1, 150, -150, 23)]                       // the second team sees everything mirrored
    public void The_stick_gives_a_direction_until_it_is_let_go(int team, float x, float y, byte direction)
    {
        if (team == 1)
        {
            match.Dispose();
            match = new(team: 1);
            match.Run(.6f);
        }
        match.Told("input");
        Drag(1, "dpadInner", x, y);
        Touch(1, Phase.Up, Middle("dpadInner"));
        Assert.Equal(["Direction=" + direction, "-"], match.Told("input"));
    }

    [Fact]
    public void A_second_skill_cancels_the_first_and_still_aims()
    {
        Drag(1, "Skill0", 100, 0);
        Drag(2, "Skill1", 0, -200);
        Touch(2, Phase.Up, Middle("Skill1"));
        var input = match.Told("input");
        Assert.Equal("curPressedSkillId=1", input[0]);
        Assert.Equal("cancelSkillId=1 curPressedSkillId=2", input[1]);
        Assert.StartsWith("AbilityDirection=1 curPressedSkillId=2 skillId=2 AbilityDistance=", input[3]);
        Assert.DoesNotContain(input, i => i.Contains(" skillId=1"));
    }

    [Theory]
    [InlineData("Atk0")]
    [InlineData("Atk1")]
    public void A_skill_still_aims_when_a_finger_leaves_the_attack(string attack)
    {
        Touch(1, Phase.Down, Middle(attack));
        Drag(2, "Skill0", 100, 0);
        Touch(1, Phase.Up, Middle(attack));
        Touch(2, Phase.Up, Middle("Skill0"));
        Assert.Contains(match.Told("input"), input => input.StartsWith("AbilityDirection=") && input.Contains(" skillId=1 "));
    }

    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void The_attack_strikes_when_it_is_pressed_and_goes_on_while_it_is_held(bool isKey)
    {
        match.Frame.Get<Transform2D>(match.Foe).Position = new(-48, 5);
        if (isKey) match.App.Keys.Down(Key.Space);
        else Touch(1, Phase.Down, Middle("Atk0"));
        match.Run(.1f);
        Assert.True(IsAsked());
        match.Frame.Get<Abilities>(match.Me).IsAutoAttack = false;      // something has made him stop
        match.Run(.5f);
        Assert.True(IsAsked());
        if (isKey) match.App.Keys.Up(Key.Space);
        else Touch(1, Phase.Up, Middle("Atk0"));
        match.Run(.1f);
        match.Told("");
        match.Frame.Get<Abilities>(match.Me).IsAutoAttack = false;
        match.Run(.5f);
        Assert.False(IsAsked());

        bool IsAsked() => match.Told("input").Any(static input => input.Contains("skillId=4"));
    }

    [Fact]
    public void Keys_pressed_in_one_picture_cast_one_after_the_other()
    {
        foreach (var key in (Key[])[Key.W, Key.Q]) match.App.Keys.Down(key);
        match.Run(.1f);
        Assert.Equal(["skillId=1", "skillId=2", "-"], match.Told("input"));
    }

    [Fact]
    public void Keys_heal_lead_home_and_call_the_friends_but_none_with_which_others_walk()
    {
        foreach (var (key, command) in new[] { (Key.R, "OptionSkillCommand Recovery=True"),
            (Key.B, "OptionSkillCommand BackToCity=True"), (Key.A, ""), (Key.S, ""), (Key.D, ""), (Key.X, "InputMessageCommand") })
        {
            match.Told("");
            match.App.Keys.Down(key);
            match.Run(.1f);
            match.App.Keys.Up(key);
            string[] told = match.Told("command");
            if (command == "") Assert.Empty(told);
            else Assert.StartsWith(command, Assert.Single(told));
        }
    }

    [Fact]
    public void A_cast_is_seen_and_heard_once()
    {
        match.Read("heroes/dianmao/skill_1");
        Drag(1, "Skill0", 100, 0);
        Touch(1, Phase.Up, Middle("Skill0"));
        List<string> clips = [], sounds = [];
        for (int i = 0; i < 20; i++)
        {
            match.Run(.05f);
            foreach (string line in match.Told("")) (line.StartsWith("clip") ? clips : sounds).Add(line);
        }
        Assert.Equal(["clip puppets/dianmao skill_1"], clips);
        Assert.Single(sounds, "sound heroes/dianmao/skill_1");
    }

    [Fact]
    public void What_nobody_let_go_casts_nothing()
    {
        Drag(1, "Skill0", 100, 0);
        Drag(2, "dpadInner", 0, -150);
        Stage.ReleaseAll();                                 // the window has lost the attention
        match.Run(.1f);
        Assert.Equal(["curPressedSkillId=1", "Direction=1 curPressedSkillId=1", "Direction=1 cancelSkillId=1 curPressedSkillId=1", "-"], match.Told("input"));

        // A stunned hero loses what he holds, and its aim: the next tap looks for a target by itself.
        Drag(1, "Skill0", 100, 0);
        ref var unit = ref match.Frame.Get<CharacterData>(match.Me);
        unit.PlayerState = PlayerState.Stunned;
        match.App.Update(0);
        Assert.True(match.Scene.Root.Find("UiSkill0").Find("nonRelease").Visible);
        unit.PlayerState = default;
        Touch(1, Phase.Up, Middle("Skill0"));
        match.Run(.1f);
        match.Told("input");
        Stage.Tap("Skill0");
        match.Run(.05f);
        Assert.Contains("skillId=1", match.Told("input")[0]);
    }

    [Theory]
    [InlineData("Skill0", "skillAimer0")]
    [InlineData("Optional1", "optionalAimer1")]
    public void What_begins_to_cool_down_under_the_finger_is_dropped(string button, string aimer)
    {
        var root = match.Scene.Root;
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value /= 2;
        Stage.Tap(button);
        Touch(1, Phase.Down, Middle(button));               // the second half of a double click
        Assert.True(root.Find(aimer).IsShown);
        match.Run(.8f);
        Assert.False(root.Find(aimer).IsShown || root.Find("SkillCancel").IsShown);
        match.Told("");
        Touch(1, Phase.Up, Middle(button));
        match.Run(.2f);
        Assert.DoesNotContain(match.Told("input"), i => i.Contains("killId="));

        match.Run(61);
        match.Told("");
        Touch(1, Phase.Down, Middle(button));
        Assert.True(root.Find(aimer).IsShown);
        Touch(1, Phase.Up, Middle(button));
        Assert.Contains(match.Told(""), line => line.Contains(button == "Skill0" ? "skillId=1" : "Recovery=True"));
    }

    [Fact]
    public void A_key_learns_only_what_can_be_learned()
    {
        match.Frame.Get<CharacterData>(match.Me).Level = 2;
        match.Run(.05f);
        foreach (var (key, isLearned) in ((Key, bool)[])[(Key.D3, false), (Key.D2, true)])
        {
            match.App.Keys.Down(key);
            match.Run(.05f);
            match.App.Keys.Up(key);
            int skill = key - Key.D1;
            Assert.Equal((isLearned, isLearned ? 1 : 0), (match.Scene.Root.Find("UiSkill" + skill).Find("lvlup").Visible, match.Told("command").Length));
        }
    }

    [Fact]
    public void Wishes_of_one_moment_travel_together_and_bursts_one_a_tick()
    {
        Stage.Tap("Optional0");
        Stage.Tap("LevelUpSkill1");
        match.Run(.1f);
        Assert.Equal(["OptionSkillCommand BackToCity=True LevelUpSkillId=2"], match.Told("command"));

        match.Frame.Get<CharacterData>(match.Me).Coins = 9000;
        var bought = new List<int>();
        MatchSimulation.Session!.TickClosed += frame =>
        {
            int filled = 0;
            foreach (ref var slot in frame.Open(frame.Get<Inventory>(match.Me).Items)) if (slot.Index > 0) filled++;
            bought.Add(filled);
        };
        foreach (int ware in (int[])[1101, 1102, 1103, 2101, 3101])
            ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.PURCHASE_EQUIPMENT, new FloatData(ware)), this);
        match.Run(.15f);
        Assert.Equal([1, 2, 3, 4, 5], bought.Distinct().Where(n => n > 0));
    }

    [Fact]
    public unsafe void A_ring_shows_how_long_a_skill_still_lasts()
    {
        var ring = match.Scene.Root.Find("UiSkill1").Find<Widget>("durationImage");
        ref var skill = ref match.Frame.Get<Abilities>(match.Me).GetAbility(match.Frame, AbilityType.Skill_2)[0];
        skill.StrengthenAbilityType = AbilityType.Skill_2_Strengthen;
        skill.CompositeAnimation = new() { IsEnabled = true, State = CompositeAnimationState.Start, StartAnimationTime = 1, LoopAnimationTime = 1 };
        skill.AnimationPlayTime = 1;
        match.Run(1.02f);
        Assert.True(ring.Visible);
        Assert.Equal(.5f, ring.Fill, .05f);
        match.Run(1.1f);
        Assert.False(ring.Visible);
    }

    [Fact]
    public void A_held_skill_tells_what_it_does_unless_it_is_made_to_be_held()
    {
        var skill = GameData.Heroes.First(hero => hero.Folder == "dianmao").Skills[0];
        bool IsTold(string button = "Skill0")
        {
            Touch(1, Phase.Down, Middle(button));
            match.Run(2);
            bool isTold = match.Scene.Root.Find("popUp").Visible;
            Touch(1, Phase.Up, Middle(button));
            return isTold;
        }
        Assert.True(IsTold());
        Assert.True(IsTold("Optional1"));
        skill.InvisibleOnTouch = true;
        try
        {
            Assert.False(IsTold());
            match.Frame.Get<CharacterData>(match.Me).InputInfo.Skill1Level = 0;
            Assert.True(IsTold());
        }
        finally { skill.InvisibleOnTouch = false; }
    }

    [Theory]
    [InlineData("Atk0")]
    [InlineData("Skill0")]
    public void A_press_that_finds_nobody_shows_how_near_one_has_to_come(string button)
    {
        match.Dispose();
        match = new("huniu");                               // both need somebody
        Learn();
        Assert.True(IsMissed(new(-30, 5)));
        Assert.False(IsMissed(new(-48, 5)));

        bool IsMissed(FpVec2 foe)
        {
            match.Frame.Get<Transform2D>(match.Foe).Position = foe;
            match.Run(1);                                   // what was shown before has faded
            Touch(1, Phase.Down, Middle(button));
            Touch(1, Phase.Up, Middle(button));
            return Indicator.Instance!.IsMissShown;
        }
    }

    /// <summary>They want one kind of foe each; any other is struck all the same.</summary>
    [Theory]
    [InlineData("Atk1", "附近没有可以攻击的防御塔")]
    [InlineData("Atk2", "附近没有可以攻击的小兵")]
    public void A_button_for_towers_or_minions_says_that_none_is_near(string button, string told)
    {
        match.Frame.Get<Transform2D>(match.Foe).Position = new(-48, 5);
        match.Run(.5f);
        Touch(1, Phase.Down, Middle(button));
        Touch(1, Phase.Up, Middle(button));
        match.Run(.1f);
        Assert.Equal([told], MessagesUI.AddTo(match.Scene).Toasts.Select(static row => ((Widget)row).Text.Trim()));
    }

    [Fact]
    public void What_is_pressed_while_the_match_stands_still_is_not_cast_seconds_later()
    {
        using var two = new TwoClients(otherTeam: 1);
        Cloud.Line.Watch(two.App);
        two.IsLineDown = true;
        two.Run(1.5f);
        two.App.Keys.Down(Key.Space);
        two.Run(.1f);
        two.App.Keys.Up(Key.Space);
        Assert.Equal(InputManager.Attack, InputManager.skillId);                // he can't know it yet, and it may be but a moment
        two.Run(2);
        Assert.Equal(InputManager.None, InputManager.skillId);
    }

    /// <summary>Over a line his steps are on their way already when he asks to be led home.</summary>
    [Fact]
    public void The_way_home_begins_as_the_arrow_key_comes_up()
    {
        using var two = new TwoClients(otherTeam: 1);
        for (int i = 0; i < 3; i++)
        {
            two.App.Keys.Down(Key.Right);
            two.Run(.5f);
            Assert.False(IsOnHisWay());
            two.App.Keys.Up(Key.Right);
            two.App.Keys.Down(Key.B);
            two.Run(.1f);
            two.App.Keys.Up(Key.B);
            two.Run(.4f);
            Assert.True(IsOnHisWay());
        }

        bool IsOnHisWay() => MatchSimulation.Verified!.Get<CharacterData>(GameManager.GetLocalPlayer()).IsBackToCity;
    }
}
