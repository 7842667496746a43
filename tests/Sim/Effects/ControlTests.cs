/*
 * Checks how effects control a unit and act on abilities, forces and marks. Most tests call Apply
 * directly, with the opponent as the target and usually the hero as the source, and then read the
 * result from Victim without running a tick. Tests about durations and skill objects also advance
 * the match with Arena.Run, at 60 ticks per second. The steps within a test build on each other,
 * because they work on the same frame.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Effects;

public sealed class ControlTests : SkillObjectTestBase
{
    /// <summary>
    /// Looks the unit up on each use, so a read after Arena.Run sees the current state.
    /// </summary>
    ref CharacterData Victim => ref Arena.Unit(Opponent);

    [Fact]
    public void Toughness_shortens_stuns()
    {
        // A toughness of 0.25 takes a quarter off: 2 s become 1.5 s, and the score counts the
        // shortened time. The second stun would last 0.75 s, less than what is left, so the state
        // keeps its 1.5 s.
        Victim.BaseStats.Toughness.Value = (Fp)0.25;
        new StunnedEffect { StunnedTime = 2 }.Apply(Frame, Opponent, Hero);
        Assert.Equal((PlayerState.Stunned, (Fp)1.5), (Victim.PlayerState, Victim.StateTime));
        Assert.Equal((Fp)1.5, Frame.Get<Score>(Hero).TotalControlTime);
        new StunnedEffect { StunnedTime = 1 }.Apply(Frame, Opponent, Hero);
        Assert.Equal((Fp)1.5, Victim.StateTime);
    }

    /// <summary>
    /// A flight takes 2 · power / -gravity: 2 · 5 / 20 = 0.5 s, to which the expected time adds the
    /// AirborneTime of 0.05 s. Without power, or without downward gravity, only the 0.05 s remain;
    /// in the latter case the flight isn't enabled at all.
    /// </summary>
    [Theory]
    [InlineData(5, -20, 0.55, true)]   // half a second up and down, and a few ticks more
    [InlineData(0, -20, 0.05, true)]
    [InlineData(5, 0, 0.05, false)]   // without gravity nobody would land
    [InlineData(5, 20, 0.05, false)]
    public void Knock_up_lasts_as_long_as_the_flight(double power, double gravity, double seconds, bool flies)
    {
        var effect = new AirborneEffect
        {
            AirbornePower = (Fp)power, AirborneGravity = (Fp)gravity, AirborneTime = (Fp)0.05
        };
        effect.Apply(Frame, Opponent, Hero);
        Assert.InRange(Victim.StateTime.ToDouble(), seconds - 0.04, seconds + 0.04);
        Assert.Equal((PlayerState.Airborne, flies), (Victim.PlayerState, Victim.Airborne.IsEnabled));
        var controlTime = Frame.Get<Score>(Hero).TotalControlTime;
        // A second knock-up of a unit that is already in the air must not count as control time
        // again.
        effect.Apply(Frame, Opponent, Hero);
        Assert.Equal(controlTime, Frame.Get<Score>(Hero).TotalControlTime);
    }

    /// <summary>
    /// Each flag protects only against its own type of damage, so a stun of type None gets through
    /// even with both flags set.
    /// </summary>
    [Theory]
    [InlineData(DamageType.Magic, true, false, false)]
    [InlineData(DamageType.Physical, true, false, true)]
    [InlineData(DamageType.Physical, false, true, false)]
    [InlineData(DamageType.None, true, true, true)]
    public void Abilities_can_make_their_caster_immune_to_control(DamageType kind, bool resistsMagic,
        bool resistsPhysics,
        bool isStunned)
    {
        ref var ability = ref Frame.Open(Frame.Get<Abilities>(Opponent).Abilitys)[0];
        (ability.IsMagicExemptionControl, ability.IsPhysicsExemptionControl) = (resistsMagic, resistsPhysics);
        // Immunity holds only while the ability is in use. The test goes through three signs of
        // that, one at a time: a playing animation, a dash and a composite animation.
        ability.AnimationTime = 1;
        ability.MinAnimationTime = 1;
        ability.AnimationPlayTime = 1;
        new StunnedEffect { DamageType = kind, StunnedTime = 1 }.Apply(Frame, Opponent, Hero);
        Assert.Equal(isStunned, Victim.PlayerState == PlayerState.Stunned);
        Victim.EndControlStates();
        // This effect names no type of damage, and only the magic flag stops it: with physical
        // immunity alone the unit becomes unmovable.
        new PlayerStateEffect { State = PlayerState.Unmovable, PlayerStateTime = 1 }.Apply(Frame, Opponent);
        Assert.Equal(!resistsMagic, Victim.PlayerState == PlayerState.Unmovable);
        Victim.EndControlStates();
        (ability.AnimationPlayTime, ability.Drift.Timed) = (0, 1);   // the caster is dashing
        new StunnedEffect { DamageType = kind, StunnedTime = 1 }.Apply(Frame, Opponent, Hero);
        Assert.Equal(isStunned, Victim.PlayerState == PlayerState.Stunned);
        Victim.EndControlStates();
        // The caster is between two parts of the animation.
        ability.Drift.Timed = 0;
        // The play time and the dash are both 0 by now, so only the looping composite animation
        // can keep up the immunity.
        ability.CompositeAnimation = new() { IsEnabled = true, State = CompositeAnimationState.Loop };
        new StunnedEffect { DamageType = kind, StunnedTime = 1 }.Apply(Frame, Opponent, Hero);
        Assert.Equal(isStunned, Victim.PlayerState == PlayerState.Stunned);
    }

    [Fact]
    public void Control_immunity_covers_only_the_dash_of_a_skill_that_can_be_cast_twice()
    {
        ref var ability = ref Frame.Open(Frame.Get<Abilities>(Opponent).Abilitys)[0];
        ability.IsMagicExemptionControl = true;
        // With a strengthened follow-up set, the Start state still protects, but Loop no longer
        // does, although AnimationPlayTime stays at 1. The test above leaves this field alone and
        // expects protection in Loop.
        ability.StrengthenAbilityType = AbilityType.Skill_2_Strengthen;
        ability.AnimationPlayTime = 1;
        ability.CompositeAnimation = new() { IsEnabled = true, State = CompositeAnimationState.Start };
        var stun = new StunnedEffect { DamageType = DamageType.Magic, StunnedTime = 1 };
        stun.Apply(Frame, Opponent, Hero);
        Assert.Equal(PlayerState.Normal, Victim.PlayerState);
        ability.CompositeAnimation.State = CompositeAnimationState.Loop;
        stun.Apply(Frame, Opponent, Hero);
        Assert.Equal(PlayerState.Stunned, Victim.PlayerState);
    }

    /// <summary>
    /// A silence under a stun leaves the stun's 2 s alone and waits in its own timer, SilencedTime;
    /// as the main state it uses StateTime, and SilencedTime stays 0. Normal clears the stun at
    /// once, and the weaker states in the other rows don't shorten it.
    /// </summary>
    [Theory]
    [InlineData(PlayerState.Normal, PlayerState.Silenced, PlayerState.Silenced, 1, 0)]
    [InlineData(PlayerState.Stunned, PlayerState.Silenced, PlayerState.Stunned, 2, 1)]
    [InlineData(PlayerState.Stunned, PlayerState.Unmovable, PlayerState.Stunned, 2, 0)]
    [InlineData(PlayerState.Stunned, PlayerState.Normal, PlayerState.Normal, 0, 0)]
    [InlineData(PlayerState.Stunned, PlayerState.InjuryConvertedToTreatment, PlayerState.Stunned, 2, 0)]
    public void Stronger_control_state_replaces_a_weaker_one(PlayerState before, PlayerState applied, PlayerState after,
        int time, int silence)
    {
        if (before != PlayerState.Normal) (Victim.PlayerState, Victim.StateTime) = (before, 2);
        new PlayerStateEffect { State = applied, PlayerStateTime = 1 }.Apply(Frame, Opponent);
        Assert.Equal((after, (Fp)time), (Victim.PlayerState, Victim.StateTime));
        Assert.Equal(silence, Victim.PlayerStateTime.SilencedTime);
    }

    /// <summary>The states can start in any order, but nothing controls an invincible unit.</summary>
    [Theory]
    [InlineData("Stunned 0.5, Unmovable 1, Silenced 1.5", "Stunned 0.5, Unmovable 0.5, Silenced 0.5")]
    [InlineData("Unmovable 1, Stunned 0.5", "Stunned 0.5, Unmovable 0.5")]
    [InlineData("Stunned 1, SpeedUp 2", "Stunned 1")]
    [InlineData("Invincible 0.5, Stunned 2, Unmovable 2", "Invincible 0.5")]
    [InlineData("Invincible 0.5, Normal 0", "Invincible 0.5")]
    [InlineData("Silenced 1, Stunned 0.5, Normal 0", "")]
    public void Control_states_last_for_their_full_time(string applied, string expected)
    {
        // The effects are applied without a tick in between, so their times run in parallel. In
        // the first row the stun covers the first 0.5 s, Unmovable shows from 0.5 to 1 s and
        // Silenced from 1 to 1.5 s, which makes 0.5 s for each.
        foreach (string state in applied.Split(", "))
        {
            string[] words = state.Split(' ');
            var effect = new PlayerStateEffect
            {
                State = Enum.Parse<PlayerState>(words[0]), PlayerStateTime = (Fp)double.Parse(words[1])
            };
            effect.Apply(Frame, Opponent);
        }
        var ticks = new Dictionary<PlayerState, int>();
        // 200 ticks are over 3 s, longer than any state in the rows. The state is counted before
        // each tick, so the first count sees the effects as they were applied.
        for (int i = 0; i < 200; i++, Arena.Run())
        {
            ticks[Victim.PlayerState] = ticks.GetValueOrDefault(Victim.PlayerState) + 1;
            // Must also hold when a weaker state takes over from a stronger one that ran out: the
            // time left may not exceed the full duration.
            Assert.True(Victim.StateTime <= Victim.ControlTimes.FullDuration,
                $"{Victim.StateTime} s are left of {Victim.ControlTimes.FullDuration}");
        }
        ticks.Remove(PlayerState.Normal);
        // 30 ticks make 0.5 s. Rounding to one decimal allows a state to be a tick or two off.
        Assert.Equal(expected,
            string.Join(", ", ticks.Select(state => $"{state.Key} {Math.Round(state.Value / 60.0, 1)}")));
    }

    [Fact]
    public void Pull_moves_a_unit_to_the_start_of_the_shot_and_push_in_the_direction_of_the_shot()
    {
        var item = new ItemData { InitPosition = new(0, 0), FireDirection = new(0, 2) };
        ref var force = ref Frame.Get<KCC>(Opponent).Force;
        // The unit is no farther than 4 from the start of the shot, so this pull does nothing.
        // With a MinDistance of 1 it adds (-3, 0). The push adds (0, 2) rather than (0, 4),
        // because only the direction of FireDirection counts and not its length.
        new TractionForceEffect { Intensity = 3, MinDistance = 4 }.Apply(Frame, Opponent, Hero, item);
        Assert.Equal(FpVec2.Zero, force);
        new TractionForceEffect { Intensity = 3, MinDistance = 1 }.Apply(Frame, Opponent, Hero, item);
        new TractionForceEffect { Intensity = 2, IsFireDirection = true }.Apply(Frame, Opponent, Hero, item);
        Assert.Equal(new(-3, 2), force);
    }

    [Fact]
    public unsafe void Effects_can_strengthen_abilities_reset_their_cooldown_and_end_their_objects()
    {
        ref var abilities = ref Frame.Get<Abilities>(Hero);
        Frame.Open(abilities.Abilitys).Add(new()
        {
            Type = AbilityType.Attack_Strengthen, IsApplyStrengtheningAbility = true
        });
        // The effect names the plain attack, but it raises StrengthenAttack and clears the flag of
        // the strengthened attack that was added above.
        new StrengthenAbilityEffect { Type = AbilityType.Attack }.Apply(Frame, Hero);
        Assert.Equal(1, Arena.Unit(Hero).BaseStats.StrengthenAttack.Modifier);
        Assert.False(abilities.GetAbility(Frame, AbilityType.Attack_Strengthen)->IsApplyStrengtheningAbility);

        var attack = abilities.GetAbility(Frame, AbilityType.Attack);
        attack->TimeControl.Time = 5;
        new ResetCDEffect { Type = AbilityType.Skill_2 }.Apply(Frame, Hero);
        new ResetCDEffect { Type = AbilityType.Attack }.Apply(Frame, Hero);
        Assert.Equal(0, attack->TimeControl.Time);

        Define("mine",
            """{ "TIMEDDESTROY": { "Timeout": 9, "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }""");
        // The effect finds the object through CurrentProjectile. The mine would live for 9 s;
        // ending it early must still leave its ball behind.
        var mine = attack->CurrentProjectile = Shoot("mine", Opponent);
        new ApplyTimedDestroyEffect { Type = AbilityType.Attack }.Apply(Frame, Hero);
        Arena.Run();
        Assert.False(Frame.Exists(mine));
        Assert.Single(FindObjects());

        Frame.Get<Transform2D>(FindObjects()[0]).Position = new(0, 6);
        // The dash leads to the given object: a distance of 6 at a speed of 12 takes 0.5 s.
        new TriggerAbilityEffect { Type = AbilityType.Attack, MoveSpeed = 12 }.Apply(Frame, Hero, FindObjects()[0]);
        Assert.Equal((new FpVec2(0, 6), Fp.Half), (attack->Drift.Direction, attack->Drift.Time));
    }

    [Fact]
    public void Marks_last_until_they_are_used_or_expire()
    {
        Define("sign", """{ "FOLLOW": { "Conditions": "Snap" } }, { "APPLYWHENCLOSE": { "Distance": 9 } }""",
            """{ "MARK": { "Time": 0.5, "TriggerOnce": true } }""");
        Define("strike", """{ "APPLYWHENCLOSE": { "Distance": 9, "Conditions": "Destroy" } }""", """
            { "TRIGGERMARK": { "ProjectileDatas": [
              { "ProjectilePrototype": "ball" },
              { "ProjectilePrototype": "ball", "IsOwnerAsTarget": true }] } }
            """);
        var marks = Frame.Open(Victim.MarkInfos);
        // Two signs on one unit make a single mark, and using it up must remove both objects.
        var (first, second) = (Shoot("sign", Opponent), Shoot("sign", Opponent));
        Arena.Run();
        Assert.Equal(1, marks.Count);
        Shoot("strike", Opponent);
        Arena.Run(2);
        Assert.Equal(0, marks.Count);
        Assert.False(Frame.Exists(first) || Frame.Exists(second));
        // The first ball goes to the marked unit, the second to the owner because of
        // IsOwnerAsTarget.
        Assert.Equal([Opponent, Hero], FindObjects().Select(ball => Item(ball).Target));

        var sign = Shoot("sign", Opponent);
        // The mark lasts 0.5 s, or 30 ticks: it must still be there after 28 and be gone after 32.
        Arena.Run(28);
        Assert.Equal(1, marks.Count);
        Arena.Run(4);
        Assert.Equal(0, marks.Count);
        Assert.False(Frame.Exists(sign));
        Shoot("strike", Opponent);
        Arena.Run(2);
        // These are the two balls from before: a strike without a mark creates none.
        Assert.Equal(2, FindObjects().Count);
    }
}
