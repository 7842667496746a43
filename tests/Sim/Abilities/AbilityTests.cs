/*
 * Runs abilities in a small simulated arena and checks what happens in which tick. A test gives
 * the hero abilities, presses a button or sets raw input, lets the arena run, and then compares
 * the log, positions, health or entities. A log entry has the tick, the event and the ability;
 * "fire" adds the cooldown that starts, and "hit" shows the damage. There are 60 ticks per second,
 * so 0.5 s is 30 ticks. What a test sets between two runs counts from the next tick on, which is
 * why a press after a single tick leads to a cast in tick 2.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>
/// Abilities that a hero casts at an enemy. The expected texts are logs of a <see cref="Timeline"/>. A wind-up of 0.1 s
/// takes 7 ticks, including the tick of the cast.
/// </summary>
public sealed class AbilityTests
{
    /// <summary>
    /// With IsAttackFollow, the hero walks until the target is within AttackRange. The number given
    /// to Timeline is the opponent's x, and the hero starts at 0, so an opponent at 5 is attacked
    /// from 3.
    /// </summary>
    static readonly SkillShot MeleeShot = new() { IsAttackFollow = true, AttackRange = 2, ViewRange = 8 };
    static readonly SkillShot StraightShot = new() { Directional = true, AttackRange = 6, ViewRange = 6 };

    /// <summary>
    /// In ticks, the wind-up lasts 6 and the animation 30, and another skill may cut the animation
    /// short after 15. The cooldown starts when the wind-up ends, not with the cast.
    /// </summary>
    static Ability CreateAbility(AbilityType type, double cooldown = 8) => new()
    {
        Type = type, TimeControl = new() { Cooldown = (Fp)cooldown },
        AnimationTime = Fp.Half, MinAnimationTime = (Fp)0.25, DelayInstantiateProjectile = (Fp)0.1,
    };

    [Fact]
    public void Attack_speed_shortens_wind_up_and_cooldown()
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot);
        timeline.Abilities.IsAutoAttack = true;
        timeline.Arena.Run(70);
        // The attack cast in tick 70 has already begun, so it keeps its wind-up of 6 ticks but
        // gets the halved cooldown. The next cast follows 32 ticks after that shot instead of 62,
        // and its wind-up takes 3 ticks.
        timeline.Arena.Unit(timeline.Hero).BaseStats.AttackSpeedAddition.Value = 1;
        timeline.Arena.Run(50);
        Assert.Equal("2 cast Attack; 8 fire Attack 1; 8 hit 10; 70 cast Attack; 76 fire Attack 0.5; 76 hit 10; "
            + "108 cast Attack; 111 fire Attack 0.5; 111 hit 10", timeline.ToString());
    }

    [Fact]
    public void Melee_attack_walks_to_its_target_first()
    {
        using var timeline = new Timeline(5);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot);
        timeline.Arena.Run();
        timeline.Press(AbilityType.Attack);
        timeline.Arena.Run(80);
        // The order is given after tick 1, but the cast waits until tick 48, when the hero has
        // walked the 3 units that bring the enemy into range.
        Assert.Equal("48 cast Attack; 54 fire Attack 1; 54 hit 10", timeline.ToString());
        Assert.Equal(3, timeline.Arena.Position(timeline.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void Basic_attack_goes_on_with_another_enemy_after_a_kill()
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot with { IsAutoFind = true });
        var minion = timeline.Arena.AddMinion(1, 0, 1);
        // Raw input instead of Press, to name a target as well: skillId 4 is the basic attack, and
        // LockHeroId counts heroes from 1, so 2 is the opponent. The input stays in force until it
        // is replaced, so the test resets it to release the button.
        timeline.Arena[0] = new() { skillId = 4, LockHeroId = 2 };
        timeline.Arena.Run(3);
        timeline.Arena[0] = default;
        timeline.Arena.Run(60);
        // The minion is just as near as the opponent, but the order names the opponent, so the
        // minion must be unharmed so far.
        Assert.Equal(1000, timeline.Arena.Unit(minion).BaseStats.Health.Value);
        timeline.Arena.Hit(timeline.Opponent, EntityRef.None, 5000);
        timeline.Arena.RunSeconds(12);
        Assert.True(timeline.Arena.Unit(minion).BaseStats.Health.Value < 900);
        // The opponent must be alive again by now. Otherwise the check of the position wouldn't
        // show that the hero stays with the minion instead of going after him.
        Assert.False(timeline.Arena.Unit(timeline.Opponent).IsDead);
        Assert.Equal(0, timeline.Arena.Position(timeline.Hero).X.ToDouble(), 1);
    }

    [Theory]
    [InlineData(0, true, true)]
    [InlineData(0, false, false)]
    [InlineData(2, false, true)]   // the player has tapped the enemy's portrait
    public void Basic_attack_gives_up_a_target_that_hides_or_escapes(byte lockedHeroId, bool isHiding,
        bool isMinionNear)
    {
        using var timeline = new Timeline(7);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot with { IsAutoFind = true });
        timeline.Arena[0] = new() { skillId = 4, LockHeroId = lockedHeroId };
        timeline.Arena.Run(2);
        timeline.Arena[0] = default;
        timeline.Arena.Run(10);
        // Makes sure that the hero is on his way but hasn't arrived, as the opponent at 7 is out
        // of his range of 2.
        Assert.True(timeline.Arena.Position(timeline.Hero).X > 0);

        // Added only now, so that the attack order couldn't choose the minion in place of the
        // opponent.
        var minion = isMinionNear ? timeline.Arena.AddMinion(1, 0, 2) : default;
        if (isHiding)
        {
            // The state lasts 60 s, far longer than the 3 s of the test, so the opponent doesn't
            // reappear. In the other case he is moved to 30, well beyond the ViewRange of 8.
            timeline.Arena.Unit(timeline.Opponent).PlayerState = PlayerState.Disappear;
            timeline.Arena.Unit(timeline.Opponent).StateTime = 60;
        }
        else timeline.Arena.Frame.Get<Transform2D>(timeline.Opponent).Position = new(30, 0);
        timeline.Arena.RunSeconds(3);
        // A hero who kept following would get to x = 5 at least, since he stops 2 units before a
        // target at 7 or farther.
        Assert.True(timeline.Arena.Position(timeline.Hero).X < 2);
        if (isMinionNear) Assert.True(timeline.Arena.Unit(minion).BaseStats.Health.Value < 1000);
    }

    [Theory]
    [InlineData(UnitType.Hero)]
    [InlineData(UnitType.Minion)]
    [InlineData(UnitType.Tower)]
    public void Attack_turns_to_the_target_that_the_player_chooses_on_the_way_to_another(UnitType type)
    {
        // The opponent at 7 is out of range, so the hero is still walking when the second order
        // comes. The new target stands on the other side at -4, where he can't hit it by accident
        // on his way.
        using var timeline = new Timeline(7);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot with { IsAutoFind = true });
        timeline.Arena[0] = new() { skillId = 4, LockHeroId = 2 };
        timeline.Arena.Run(2);
        timeline.Arena[0] = default;
        timeline.Arena.Run(10);

        var target = type switch
        {
            UnitType.Hero => timeline.Arena.AddHero(3, -4),
            UnitType.Minion => timeline.Arena.AddMinion(1, -4),
            _ => timeline.Arena.AddTower(1, -4),
        };
        timeline.Arena.Run();
        // Heroes are chosen by number, and the one added as 3 has LockHeroId 4. Minions and towers
        // have no number here, so a flag asks for their kind and LockHeroId stays 0.
        timeline.Arena[0] = new()
        {
            skillId = 4, LockHeroId = (byte)(type == UnitType.Hero ? 4 : 0),
            IsAttackMinion = (byte)(type == UnitType.Minion ? 1 : 0),
            IsAttackTowerBase = (byte)(type == UnitType.Tower ? 1 : 0),
        };
        timeline.Arena.Run(2);
        timeline.Arena[0] = default;
        timeline.Arena.RunSeconds(2);
        Assert.True(timeline.Arena.Unit(target).BaseStats.Health.Value < 1000);
        // Full health proves that the hero dropped the first target and didn't attack it before
        // turning.
        Assert.Equal(1000, timeline.Arena.Unit(timeline.Opponent).BaseStats.Health.Value);
    }

    /// <summary>The enemy steps away as fast as the hero follows.</summary>
    [Fact]
    public void Each_press_of_attack_chases_a_fleeing_enemy_only_a_short_way()
    {
        using var timeline = new Timeline(4);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot with { IsAutoFind = true, ViewRange = 5 });
        double lastX = 0;
        for (int press = 0; press < 2; press++)
        {
            timeline.Arena[0] = new() { skillId = 4 };
            timeline.Arena.Run(2);
            timeline.Arena[0] = default;
            for (int tick = 0; tick < 600; tick++)
            {
                // Keeps the enemy 4 units ahead in each tick: within the ViewRange of 5, but never
                // within the AttackRange of 2. So only a limit on the chase can stop the hero.
                var escapePosition = timeline.Arena.Position(timeline.Hero) + new FpVec2(4, 0);
                timeline.Arena.Frame.Get<Transform2D>(timeline.Opponent).Position = escapePosition;
                timeline.Arena.Run();
            }
            double x = timeline.Arena.Position(timeline.Hero).X.ToDouble();
            // Measured from where the previous chase ended. Each press is good for about 5 units,
            // although 600 ticks would be enough for a much longer way, and the second press must
            // start a new chase of the same length.
            Assert.InRange(x - lastX, 4.5, 5.5);
            lastX = x;
        }
    }

    [Fact]
    public void Skill_that_also_works_on_allies_chooses_allies_or_enemies_with_each_cast()
    {
        using var timeline = new Timeline(30);
        // A blow with negative damage heals, here by 50 points.
        var heal = timeline.AddBlow("heal", -50);
        timeline.Add(CreateAbility(AbilityType.Skill_1, 1) with
        {
            SameTeamProjectile = new() { IsEnabled = true, SameTeamProjectilePrototype = heal }
        }, new SkillShot { IsAutoFind = true, AttackRange = 7, ViewRange = 7 });
        timeline.Arena.Unit(timeline.Arena.AddHero(2, 3)).BaseStats.Health.Value = 500;
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1);
        timeline.Arena.Run(3);
        // The stun comes after tick 4, while the shot would follow in tick 8. So the first cast
        // has chosen an ally but ends without effect and without a cooldown, and the skill is
        // ready again for the second cast.
        ref var unit = ref timeline.Arena.Unit(timeline.Hero);
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, Fp.Half);
        timeline.Arena.Run(60);
        // Until now the opponent at 30 was out of reach, which left the ally at 3 as the only
        // target. At 4 he is within the range of 7.
        timeline.Arena.Frame.Get<Transform2D>(timeline.Opponent).Position = new(4, 0);
        timeline.Arena.Run();
        timeline.Arena[0] = new() { skillId = 1, LockHeroId = 2 };
        timeline.Arena.Run(30);
        // The usual hit of 10 shows that the second cast used the projectile for enemies. A choice
        // left over from the first cast would have used the heal.
        Assert.Equal(990, timeline.Arena.Unit(timeline.Opponent).BaseStats.Health.Value);
    }

    [Fact]
    public void Skill_that_follows_its_target_can_also_work_on_allies()
    {
        using var timeline = new Timeline(30);
        var heal = timeline.AddBlow("heal", -50);
        timeline.Add(CreateAbility(AbilityType.Skill_1) with
        {
            SameTeamProjectile = new() { IsEnabled = true, SameTeamProjectilePrototype = heal }
        }, MeleeShot);
        var friend = timeline.Arena.AddHero(2, 1);
        timeline.Arena.Unit(friend).BaseStats.Health.Value = 500;
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1);
        timeline.Arena.Run(10);
        // The heal of 50 arrives on top of the 500 points set above. The opponent at 30 is beyond
        // the ViewRange of 8, so the ally is the only possible target.
        Assert.Equal(550, timeline.Arena.Unit(friend).BaseStats.Health.Value);
    }

    [Theory]
    [InlineData(AbilityType.Attack)]
    [InlineData(AbilityType.Attack_Strengthen)]
    public void Both_forms_of_the_basic_attack_use_the_players_last_target(AbilityType formWithTarget)
    {
        using var timeline = new Timeline(30);
        var attack = CreateAbility(AbilityType.Attack, 1);
        attack.StrengthenAbilityType = AbilityType.Attack_Strengthen;
        timeline.Add(attack, MeleeShot with { IsAutoFind = true });
        timeline.Add(CreateAbility(AbilityType.Attack_Strengthen, 1), MeleeShot with { IsAutoFind = true });
        timeline.Arena.AddMinion(1, 0, 1);
        // Gives one form an old target far away at 30, while a minion stands next to the hero. If
        // that form later used its own target instead of the one both share, the hero would walk
        // off.
        timeline[formWithTarget].Data.SkillShot.Target = timeline.Opponent;
        bool isStrengthened = formWithTarget == AbilityType.Attack;
        for (int tick = 0; tick < 240; tick++)
        {
            // First, one form receives the player's order. Then the other form attacks without an order.
            int modifier = isStrengthened == tick < 60 ? 1 : 0;
            // The comparison with 60 is evaluated first. When Attack holds the old target, the
            // modifier is 1 in ticks 0 to 59, so the strengthened form gets the order in tick 5,
            // and 0 from tick 60 on, when Attack takes over. The other case is the reverse.
            timeline.Arena.Unit(timeline.Hero).BaseStats.StrengthenAttack.Modifier = modifier;
            timeline.Arena[0] = tick == 5 ? new() { skillId = 4 } : default;
            timeline.Arena.Run();
        }
        // The minion is within reach from where the hero stands, so any movement would mean that
        // he went for the opponent.
        Assert.Equal(0, timeline.Arena.Position(timeline.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void Dash_ends_two_units_before_its_target()
    {
        using var timeline = new Timeline(6);
        timeline.Add(CreateAbility(AbilityType.Skill_1),
            new SkillShot { IsAttackShift = true, AttackRange = 8, ViewRange = 8 });
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1);
        timeline.Arena.Run(20);
        Assert.Equal("2 cast Skill_1; 8 fire Skill_1 8; 8 hit 10", timeline.ToString());
        // The opponent stands at 6, and 6 - 2 = 4.
        Assert.Equal(4, timeline.Arena.Position(timeline.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void Area_skill_without_aim_goes_towards_the_target_up_to_its_range()
    {
        using var timeline = new Timeline(7);
        timeline.Add(CreateAbility(AbilityType.Skill_3), new RangeSkill
        {
            AttackRange = 6, SkillRange = 4, IsCancelIfNoTarget = true
        });
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_3);
        timeline.Arena.Run();
        // The press has no direction, so the skill aims at the opponent at 7 and is cut to its
        // AttackRange of 6. He is still hit, because he is 1 unit from that point and the
        // SkillRange is 4.
        Assert.Equal(new(6, 0), timeline[AbilityType.Skill_3].AbilityPosition);
        timeline.Arena.Run(10);
        Assert.Equal("2 cast Skill_3; 8 fire Skill_3 8; 8 hit 10", timeline.ToString());
    }

    /// <summary>
    /// Start and loop take 6 and 12 ticks, and the cooldown begins in tick 22, before the end part
    /// is over. With 5 more ticks, the stun comes after tick 14, in the middle of the loop, and the
    /// cooldown begins in tick 16 already. With 40, the stun comes too late to matter.
    /// </summary>
    [Theory]
    [InlineData(40, "22 fire Skill_2 8")]
    [InlineData(5, "16 fire Skill_2 8")]   // stunned during the loop
    public void Three_part_animation_starts_the_cooldown_when_its_loop_ends(int ticks, string expected)
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Skill_2) with
        {
            StrengthenAbilityType = AbilityType.Skill_2_Strengthen,
            CompositeAnimation = new()
            {
                IsEnabled = true, StartAnimationTime = (Fp)0.1, LoopAnimationTime = (Fp)0.2, EndAnimationTime = (Fp)0.1
            }
        }, StraightShot);
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_2, new(1, 0));
        timeline.Arena.Run(8);
        Assert.Equal(CompositeAnimationState.Loop, timeline[AbilityType.Skill_2].CompositeAnimation.State);
        timeline.Arena.Run(ticks);
        timeline.Arena.Unit(timeline.Hero).EnterState(PlayerState.Stunned, 1);
        timeline.Arena.Run(10);
        Assert.Equal(expected, timeline.ToString());
    }

    [Fact]
    public void Skill_waits_until_the_animation_of_another_skill_may_be_cut_short()
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Skill_1), StraightShot);
        timeline.Add(CreateAbility(AbilityType.Skill_2), StraightShot);
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        timeline.Arena.Run(3);
        timeline.Press(AbilityType.Skill_2, new(1, 0));
        timeline.Arena.Run(40);
        // The second press comes during the wind-up of the first skill and is kept. Its cast in
        // tick 19 is 17 ticks after the first: past MinAnimationTime, which is 15 ticks, but well
        // before the full 30.
        Assert.Equal("2 cast Skill_1; 8 fire Skill_1 8; 19 cut; 19 cast Skill_2; 25 fire Skill_2 8",
            timeline.ToString());
    }

    [Theory]
    [InlineData(PlayerState.Stunned, "2 cast Skill_1; 2 cast Attack; 46 cast Skill_1; 52 fire Skill_1 8")]
    [InlineData(PlayerState.Silenced,
        "2 cast Skill_1; 2 cast Attack; 8 fire Attack 1; 8 hit 10; 46 cast Skill_1; 52 fire Skill_1 8")]
    public void Stun_or_silence_cancels_a_skill_without_starting_its_cooldown(PlayerState state, string expected)
    {
        using var timeline = new Timeline(1);
        // IsFree lets both abilities run at the same time, so both are cast in tick 2. A single
        // press each then shows which of them the state cancels: a stun both, silence only the
        // skill.
        timeline.Add(CreateAbility(AbilityType.Skill_1) with { IsFree = true }, StraightShot);
        timeline.Add(CreateAbility(AbilityType.Attack, 1) with { IsFree = true }, MeleeShot);
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        timeline.Press(AbilityType.Attack);
        timeline.Arena.Run(3);
        ref var unit = ref timeline.Arena.Unit(timeline.Hero);
        (unit.PlayerState, unit.StateTime) = (state, Fp.Half);
        // The state lasts 30 ticks and is over by tick 45. The skill can be cast again in tick 46
        // only because the cancelled cast didn't start the cooldown of 8 s.
        timeline.Arena.Run(41);
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        timeline.Arena.Run(10);
        Assert.Equal(expected, timeline.ToString());
    }

    /// <summary>The wind-up takes six ticks.</summary>
    [Theory]
    [InlineData(0)]
    [InlineData(3)]
    public void Recovery_delayed_by_a_stun_is_cast_when_the_stun_ends(int ticksBeforeStun)
    {
        using var timeline = new Timeline(10);
        var healing = CreateAbility(AbilityType.None, 60) with
        {
            IsFree = true, ProjectilePrototype = timeline.AddBlow("healing", -50)
        };
        // Recovery has its own place in the abilities and isn't added through the timeline, so the
        // test sets its ranges itself.
        healing.Data.SkillShot = new() { AttackRange = 4, ViewRange = 4 };
        timeline.Abilities.Recovery = healing;
        timeline.Arena.Run();
        timeline.Arena.Send(0, new OptionSkillCommand { Recovery = true });
        if (ticksBeforeStun > 0) timeline.Arena.Run(ticksBeforeStun);
        timeline.Arena.Unit(timeline.Hero).EnterState(PlayerState.Stunned, (Fp)0.25);
        // One tick less than the stun of 0.25 s, which is 15 ticks. The 20 ticks after that leave
        // enough time for a whole new wind-up.
        timeline.Arena.Run(14);
        Assert.DoesNotContain("fire", timeline.ToString());
        timeline.Arena.Run(20);
        Assert.Contains("fire None 60", timeline.ToString());
    }

    [Fact]
    public void Strengthened_attack_replaces_the_basic_attack()
    {
        using var timeline = new Timeline(1);
        var attack = CreateAbility(AbilityType.Attack, 1);
        // Links the two forms: while StrengthenAttack has a modifier, the order to attack casts
        // this type instead.
        attack.StrengthenAbilityType = AbilityType.Attack_Strengthen;
        timeline.Add(attack, MeleeShot);
        timeline.Add(CreateAbility(AbilityType.Attack_Strengthen, 0), MeleeShot);
        timeline.Arena.Run(2);
        timeline.Arena.Unit(timeline.Hero).BaseStats.StrengthenAttack.Modifier = 1;
        timeline.Abilities.IsAutoAttack = true;
        timeline.Arena.Run(6);
        // Both forms log "fire", but there is only one hit. The strengthened form has no cooldown
        // of its own, so the basic attack's cooldown of 1 s starts along with it and sets the
        // pace.
        Assert.Equal("3 cast Attack_Strengthen; 8 fire Attack_Strengthen 0; 8 fire Attack 1; 8 hit 10",
            timeline.ToString());
    }

    [Fact]
    public void Skill_can_replace_the_skill_object_of_the_next_basic_attack()
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Skill_1) with { IsFree = true, DontWait = true }, StraightShot);
        timeline.Add(CreateAbility(AbilityType.Attack, 0.6) with { IsFree = true }, MeleeShot);
        // The passive waits for a skill. Skill_1 makes the glow appear, and the next basic attack
        // uses the blow of 25 in place of its usual one of 10.
        timeline.Abilities.Passive = new()
        {
            PassiveEffectPrototype = timeline.AddGlow(), ProjectilePrototype = timeline.AddBlow("strong", 25)
        };
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        timeline.Arena.Run(10);
        // Kept in a variable so that the last check asks about this same entity after the attack
        // has used up the passive.
        var glow = timeline.Abilities.Passive.PassiveEffectProjectile;
        Assert.True(timeline.Arena.Frame.Exists(glow));
        timeline.Abilities.IsAutoAttack = true;
        // Ends in tick 36. The cooldown of 0.6 s from tick 18 lasts 36 ticks, so there is no
        // second attack in the log.
        timeline.Arena.Run(25);
        Assert.Equal("2 cast Skill_1; 8 fire Skill_1 8; 12 cast Attack; 18 fire Attack 0.6; 18 hit 25",
            timeline.ToString());
        Assert.False(timeline.Arena.Frame.Exists(glow));
    }

    /// <summary>
    /// A snap arrives at once, within 2 ticks. A jump at speed 10 needs 0.5 s for 5 units, which is
    /// 30 ticks more.
    /// </summary>
    [Theory]
    [InlineData(false, 2)]
    [InlineData(true, 32)]
    public void Jump_ends_where_it_was_aimed(bool isJump, int ticks)
    {
        using var timeline = new Timeline(20);
        timeline.Add(CreateAbility(AbilityType.Skill_1) with
        {
            IsJump = isJump, Drift = new() { IsSnap = !isJump, JumpSpeed = isJump ? 10 : 0 }
        }, new RangeSkill { AttackRange = 6 });
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0), new(5, 0));
        timeline.Arena.Run(ticks);
        Assert.Equal(5, timeline.Arena.Position(timeline.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void Stun_ends_the_object_of_an_interruptible_skill_and_its_sound()
    {
        using var timeline = new Timeline(20);
        timeline.Add(CreateAbility(AbilityType.Skill_1) with
        {
            IsInterruptEntity = true, ProjectilePrototype = timeline.AddGlow()
        }, StraightShot);
        int stoppedSounds = 0;
        timeline.Arena.Events.Subscribe<EventStopSound>(this, _ => stoppedSounds++);
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        // Tick 11 is past the shot in tick 8, so the skill object exists and the stun can't just
        // cancel the wind-up.
        timeline.Arena.Run(10);
        var skillObject = timeline[AbilityType.Skill_1].CurrentProjectile;
        Assert.True(timeline.Arena.Frame.Exists(skillObject));
        ref var unit = ref timeline.Arena.Unit(timeline.Hero);
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, Fp.Half);
        timeline.Arena.Run(5);
        Assert.False(timeline.Arena.Frame.Exists(skillObject));
        Assert.Equal(1, stoppedSounds);
    }

    [Fact]
    public void Broken_shield_ends_its_skill_object()
    {
        using var timeline = new Timeline(20);
        timeline.Add(CreateAbility(AbilityType.Skill_1) with
        {
            IsShield = true, ProjectilePrototype = timeline.AddGlow()
        }, StraightShot);
        // The skill object lives as long as this value is above 0. The test sets it directly, as
        // the glow used here gives no shield.
        timeline.Arena.Unit(timeline.Hero).BaseStats.Shield.Value = 100;
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        // Twice as long as the animation, to show that the object doesn't end with it.
        timeline.Arena.Run(60);
        var shield = timeline[AbilityType.Skill_1].CurrentProjectile;
        Assert.True(timeline.Arena.Frame.Exists(shield));
        timeline.Arena.Unit(timeline.Hero).BaseStats.Shield.Value = 0;
        timeline.Arena.Run(2);
        Assert.False(timeline.Arena.Frame.Exists(shield));
    }

    /// <summary>
    /// None ignores the count and fires one shot. Omni divides the circle, 360 / 3 = 120. Spread
    /// fires straight ahead first and then to both sides, so a count of 2 gives three shots just as
    /// 3 does.
    /// </summary>
    [Theory]
    [InlineData(SpreadType.None, 3, 0, "0")]
    [InlineData(SpreadType.Omni, 3, 0, "0 120 240")]
    [InlineData(SpreadType.Spread, 3, 20, "0 20 340")]
    [InlineData(SpreadType.Spread, 2, 10, "0 10 350")]
    public void Shots_are_fired_in_the_pattern_of_the_ability(SpreadType pattern, byte count, int spread, string angles)
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Skill_1) with
        {
            SpreadType = pattern, ProjectileCount = count, Spread = spread
        }, StraightShot);
        var shots = new List<double>();
        timeline.Arena.Events.Subscribe<EventProjectileDirection>(this, e =>
        {
            Fp degrees = FpVec2.SignedAngle(new(1, 0), e.Direction) * FpMath.Rad2Deg;
            // Turns negative angles into positive ones, such as -20 into 340. Rounding comes
            // before the remainder, so that a tiny error below 0 gives 0 and not 360.
            shots.Add(Math.Round(degrees.ToDouble() + 360) % 360);
        });
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        timeline.Arena.Run(7);
        Assert.Equal(angles, string.Join(' ', shots));
    }

    /// <summary>Cooldown reduction is limited to 0.4. Calm boots only count for cooldowns above 5 s.</summary>
    [Theory]
    [InlineData(10, 0.3, 0.2, 6)]
    [InlineData(5, 0.3, 0.2, 3.5)]
    [InlineData(10, 0.1, 0.2, 7)]
    public void Cooldown_reduction_shortens_the_cooldown_of_skills(double cooldown, double reduction,
        double bootsReduction,
        double expected)
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Skill_1, cooldown), StraightShot);
        ref var stats = ref timeline.Arena.Unit(timeline.Hero).BaseStats;
        stats.CDReduction.Value = (Fp)reduction;
        stats.CalmBoots.Value = (Fp)bootsReduction;
        timeline.Arena.Run();
        timeline.Press(AbilityType.Skill_1, new(1, 0));
        timeline.Arena.Run(7);
        Assert.Equal($"2 cast Skill_1; 8 fire Skill_1 {expected}", timeline.ToString());
    }

    [Fact]
    public void Change_of_attack_speed_adjusts_the_running_cooldown()
    {
        using var timeline = new Timeline(1);
        timeline.Add(CreateAbility(AbilityType.Attack, 1), MeleeShot);
        timeline[AbilityType.Attack].TimeControl.Time = (Fp)0.6;
        timeline.Arena.Unit(timeline.Hero).BaseStats.AttackSpeedAddition.Value = 1;
        timeline.Abilities.RefreshCD(timeline.Arena.Frame, timeline.Hero, 0);
        // The time already waited counts in full: 0.4 of 1 s has passed, and the cooldown is now
        // 0.5 s, so 0.1 s is left. Scaling the rest would give 0.3.
        Assert.Equal(0.1, timeline[AbilityType.Attack].TimeControl.Time.ToDouble(), 3);
    }

    [Fact]
    public void Moving_hero_drops_queued_skills_that_have_waited_too_long()
    {
        using var timeline = new Timeline(1);
        ref var abilities = ref timeline.Abilities;
        var frame = timeline.Arena.Frame;
        // Lets enough ticks pass for the entries below to have tick numbers above 0.
        timeline.Arena.Run(40);
        var queue = frame.Open(abilities.ReleaseAbilityList);
        queue.Add(new() { Type = AbilityType.Skill_1, FrameNumber = frame.Tick - 31 });
        queue.Add(new() { Type = AbilityType.Skill_2, FrameNumber = frame.Tick - 31 });
        queue.Add(new() { Type = AbilityType.Skill_3, FrameNumber = frame.Tick - 30 });
        // The hero stands still, so age doesn't matter and the first entry is returned although it
        // is 31 ticks old.
        Assert.True(abilities.GetReleaseAbilityData(frame, out var entry, out _));
        Assert.Equal(AbilityType.Skill_1, entry.Type);
        abilities.Direction = new(1, 0);
        Assert.True(abilities.GetReleaseAbilityData(frame, out entry, out int index));
        // Once he moves, entries older than 30 ticks are removed from the queue and not just
        // skipped. The one that has waited exactly 30 ticks stays and moves up to index 0.
        Assert.Equal((AbilityType.Skill_3, 0, 1), (entry.Type, index, queue.Count));
    }
}
