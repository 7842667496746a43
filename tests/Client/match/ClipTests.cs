/*
 * Checks which animation clip a unit shows for what happens in the match. A test changes the
 * simulation through match.Frame or raises an event, lets time pass with match.Run, and then reads
 * the clip from the unit's view. xUnit creates a new instance of the class for each test, so each
 * starts with its own match and Dispose ends it.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class ClipTests : IDisposable
{
    /// <summary>
    /// This isn't readonly, because tests that need another hero dispose the match and put a new
    /// one here. Dispose then ends the current one.
    /// </summary>
    TestMatch match = new();

    string ClipName => match.View(match.Me).ClipPlayer!.ClipName;
    AnimationSystem Animation => match.Component<AnimationSystem>(match.Me);

    public void Dispose() => match.Dispose();

    /// <summary>
    /// This raises only the event that the view reacts to. The simulation itself doesn't cast the
    /// ability.
    /// </summary>
    void UseAbility(AbilityType type, Fp time) => match.RaiseEvent(new EventAbilityTriggered
        { Owner = match.Me, Type = type, AnimationTime = time, FireDirection = new(1, 0) });

    [Fact]
    public void One_shot_clip_plays_until_its_time_is_over()
    {
        Assert.Equal("idle", ClipName);
        UseAbility(AbilityType.Skill_1, (Fp)0.4);
        match.Run(.1f);
        Assert.Equal("skill_1", ClipName);
        // Neither a looping clip nor another one-shot clip may replace the skill after 0.1 of its
        // 0.4 seconds. After 0.6 seconds it is over, and the hero is idle again.
        Animation.PlayAnim("walk", 0, true);
        Animation.PlayAnim("skill_2", (Fp)0.4, false);
        Assert.Equal("skill_1", ClipName);
        match.Run(.5f);
        Assert.Equal("idle", ClipName);
        Animation.PlayAnim("skill_2", Fp.FromRaw(654), false);                      // too short for an attack
        Assert.Equal("idle", ClipName);
        // The shortest time that is played lies exactly here: raw value 654 is ignored and 655
        // starts the clip.
        Animation.PlayAnim("skill_2", Fp.FromRaw(655), false);
        Assert.Equal("skill_2", ClipName);
    }

    [Fact]
    public void Roll_interrupts_the_clip_of_an_attack()
    {
        match.Dispose();
        match = new("lizi");
        UseAbility(AbilityType.Attack, (Fp)0.6);
        match.Run(.1f);
        // The attack still has 0.5 seconds left. This hero's second skill replaces it, whereas a
        // running skill in the test above isn't replaced.
        UseAbility(AbilityType.Skill_2, (Fp)0.3);
        match.Run(.1f);
        Assert.Equal("skill_2", ClipName);
    }

    [Fact]
    public void Dead_hero_lies_on_the_ground_until_it_respawns()
    {
        match.Scene.Root.Find("hangUpPrompt").Visible = true;
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value = 0;
        match.Frame.Get<CharacterData>(match.Me).Cooldown = 1;
        match.Run(.5f);
        Assert.Equal("death", ClipName);
        UseAbility(AbilityType.Attack, (Fp)0.5);
        match.Run(.1f);
        Assert.Equal("death", ClipName);
        Assert.True(match.Scene.Root.Find("UI").Visible);                // the panel with the seconds until the respawn
        Assert.False(match.Scene.Root.Find("hangUpPrompt").IsShown);   // the prompt for idle players has the same place
        // Single frames are run so that the next check sees the first frame after the respawn. The
        // limit of 60 keeps a hero that stays dead from blocking the test.
        for (int frame = 0; frame < 60 && ClipName == "death"; frame++) match.Run(1 / 60f);
        var clip = match.View(match.Me).ClipPlayer!;
        // The bounds must equal those of the idle pose itself, so there is no transition from the
        // lying pose.
        Assert.Equal(clip.Puppet.GetBounds("idle", clip.Frame), clip.GetBounds());     // stands at once
        match.Run(.1f);
        Assert.False(match.Scene.Root.Find("UI").Visible);
        Assert.True(match.Scene.Root.Find("hangUpPrompt").IsShown);
    }

    [Fact]
    public void Knocked_up_hero_flies_and_lands()
    {
        // The ref makes the changes go into the frame's own data and not into a copy.
        ref var unit = ref match.Frame.Get<CharacterData>(match.Me);
        unit.PlayerState = PlayerState.Airborne;
        unit.StateTime = (Fp)0.5;
        unit.Airborne = new() { IsEnabled = true, AirbornePower = 5, AirborneGravity = -20 };
        match.Run(.2f);
        Assert.Equal("airborne", ClipName);
        // With speed 5 and gravity -20 the height after 0.2 seconds is about 5 · 0.2 - 10 · 0.04 =
        // 0.6. The hero lands after 2 · 5 / 20 = 0.5 seconds, well before the second check at 0.7.
        Assert.InRange(match.View(match.Me).Height, .3f, 1);
        match.Run(.5f);
        Assert.Equal(("idle", 0f), (ClipName, match.View(match.Me).Height));
    }

    [Fact]
    public void Skill_that_is_cast_twice_plays_another_clip_for_each_cast()
    {
        match.Dispose();
        match = new("wukong");
        match.RaiseEvent(new EventPlayCompositeAnimation
        {
            Owner = match.Me, Type = AbilityType.Skill_2, State = CompositeAnimationState.Start,
            AnimationTime = (Fp)0.3
        });
        match.Run(.1f);
        Assert.Equal("skill_2", ClipName);
        match.Run(.5f);
        UseAbility(AbilityType.Skill_2_Strengthen, (Fp)0.2);
        match.Run(.1f);
        Assert.Equal("skill_2_attack", ClipName);
    }

    [Fact]
    public void Second_form_plays_its_death_clip_during_an_attack()
    {
        match.Dispose();
        match = new("rongrong");
        match.Frame.Get<CharacterData>(match.Me).IsSecondForm = true;
        // The view gets a moment to change to the second form before the attack starts.
        match.Run(.1f);
        UseAbility(AbilityType.Attack, 1);
        match.Run(.1f);
        Assert.Equal("skill_3_loop_attack", ClipName);
        match.Frame.Get<CharacterData>(match.Me).Cooldown = 1;
        // The attack lasts 1 second and has played for only 0.1, so the death clip has to
        // interrupt it.
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value = 0;
        match.Run(.1f);
        Assert.Equal("skill_3_loop_death", ClipName);
    }

    [Theory]
    [InlineData(StrikeEffectType.Vibration, StrikeEffectType.Swing)]
    [InlineData(StrikeEffectType.Swing, StrikeEffectType.Vibration)]
    public void Hero_stands_straight_again_after_two_hits(params StrikeEffectType[] strikes)
    {
        foreach (var type in strikes)
        {
            match.RaiseEvent(new EventStrike { Target = match.Me, Type = type });
            // The second hit comes after 0.05 seconds, so that the two effects can overlap. Both
            // orders are tested.
            match.Run(.05f);
        }
        match.Run(2);
        Assert.Equal((0f, Vector2.One), (match.View(match.Me).Rotation, match.View(match.Me).Stretch));
    }

    [Fact]
    public void Minion_plays_its_death_clip_before_it_disappears()
    {
        EntityRef minion = default;
        while (minion.IsNone)
        {
            match.Run(1);
            foreach (var e in match.Frame.With<MinionAI, CharacterData>()) minion = e;
        }
        // The view is fetched while the minion exists, since its entity is gone by the last check.
        var view = match.View(minion);
        match.Frame.Get<CharacterData>(minion).BaseStats.Health.Value = 0;
        match.Run(.1f);
        Assert.Equal(("death", false), (view.ClipPlayer!.ClipName, view.IsDestroyed));
        match.Run(3);
        Assert.Equal((false, true), (match.Frame.Exists(minion), view.IsDestroyed));
    }

    [Fact]
    public void Tower_collapses_when_it_is_destroyed_while_shooting()
    {
        EntityRef tower = default;
        // Other units can have TowerData too, so the type is compared as well.
        foreach (var e in match.Frame.With<TowerData, CharacterData>())
            if (match.Frame.Get<CharacterData>(e).Type == UnitType.Tower) tower = e;
        match.RaiseEvent(new EventAbilityTriggered
            { Owner = tower, Type = AbilityType.Attack, AnimationTime = 1, FireDirection = new(1, 0) });
        // No time passes between the shot and the destruction, so the explosion has to win over
        // the attack clip.
        match.Frame.Get<CharacterData>(tower).BaseStats.Health.Value = 0;
        match.Run(3);
        var clip = match.View(tower).ClipPlayer!;
        Assert.Equal(("explosion", true), (clip.ClipName, clip.IsEnded));
    }

    /// <summary>The player has used a skill, but the hero was stunned just before.</summary>
    [Fact]
    public void Hero_moves_normally_when_a_stun_has_prevented_its_second_form()
    {
        // This local match hides the field of the same name and is disposed at the end of the
        // method.
        using var match = new TestMatch("rongrong");
        match.RaiseEvent(new EventPlayCompositeAnimation
        {
            Owner = match.Me, Type = AbilityType.Skill_3, State = CompositeAnimationState.Start,
            AnimationTime = Fp.Half
        });
        match.Run(.1f);
        Assert.Equal("skill_3_start", match.View(match.Me).ClipPlayer!.ClipName);
        // Only the start event was raised, and the hero never got its second form in the frame.
        // After the 0.5 seconds of the start clip it must therefore return to the normal idle
        // clip.
        match.Run(1);
        Assert.Equal("idle", match.View(match.Me).ClipPlayer!.ClipName);
    }
}
