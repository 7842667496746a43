using Velmora.Engine;

namespace Velmora.Sim.Tests;

/// <summary>Casts against a foe, tick by tick. A wind-up of 0.1 s takes 7 ticks, the first of which is that of the cast.</summary>
public sealed class AbilityTests
{
    static readonly SkillShot Melee = new() { IsAttackFollow = true, AttackRange = 2, ViewRange = 8 };
    static readonly SkillShot Straight = new() { Directional = true, AttackRange = 6, ViewRange = 6 };

    static Ability Make(AbilityType type, double cooldown = 8) => new()
    {
        Type = type, TimeControl = new() { Cooldown = (Fp)cooldown },
        AnimationTime = Fp.Half, MinAnimationTime = (Fp)0.25, DelayInstantiateProjectile = (Fp)0.1,
    };

    [Fact]
    public void Attack_speed_shortens_wind_up_and_cooldown()
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Attack, 1), Melee);
        line.Abilities.IsAutoAttack = true;
        line.Arena.Run(70);
        line.Arena.Unit(line.Hero).BaseStats.AttackSpeedAddition.Value = 1;
        line.Arena.Run(50);
        Assert.Equal("2 cast Attack; 8 fire Attack 1; 8 hit 10; 70 cast Attack; 76 fire Attack 0.5; 76 hit 10; "
            + "108 cast Attack; 111 fire Attack 0.5; 111 hit 10", line.ToString());
    }

    [Fact]
    public void A_melee_hero_walks_up_to_his_target_first()
    {
        using var line = new Timeline(5);
        line.Add(Make(AbilityType.Attack, 1), Melee);
        line.Arena.Run();
        line.Press(AbilityType.Attack);
        line.Arena.Run(80);
        Assert.Equal("48 cast Attack; 54 fire Attack 1; 54 hit 10", line.ToString());
        Assert.Equal(3, line.Arena.Position(line.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void Who_has_felled_the_foe_he_chose_turns_to_the_next()
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Attack, 1), Melee with { IsAutoFind = true });
        var minion = line.Arena.Minion(1, 0, 1);
        line.Arena[0] = new() { skillId = 4, LockHeroId = 2 };
        line.Arena.Run(3);
        line.Arena[0] = default;
        line.Arena.Run(60);
        Assert.Equal(1000, line.Arena.Unit(minion).BaseStats.Health.Value);
        line.Arena.Hit(line.Foe, EntityRef.None, 5000);
        line.Arena.RunSeconds(12);
        Assert.True(line.Arena.Unit(minion).BaseStats.Health.Value < 900);
        Assert.False(line.Arena.Unit(line.Foe).IsDead);
        Assert.Equal(0, line.Arena.Position(line.Hero).X.ToDouble(), 1);
    }

    [Theory]
    [InlineData(0, true, true)]
    [InlineData(0, false, false)]
    [InlineData(2, false, true)]      // chosen by his portrait
    public void A_foe_who_hides_or_gets_away_is_let_go(byte locked, bool hides, bool isAnotherNear)
    {
        using var line = new Timeline(7);
        line.Add(Make(AbilityType.Attack, 1), Melee with { IsAutoFind = true });
        line.Arena[0] = new() { skillId = 4, LockHeroId = locked };
        line.Arena.Run(2);
        line.Arena[0] = default;
        line.Arena.Run(10);
        Assert.True(line.Arena.Position(line.Hero).X > 0);

        var minion = isAnotherNear ? line.Arena.Minion(1, 0, 2) : default;
        if (hides) (line.Arena.Unit(line.Foe).PlayerState, line.Arena.Unit(line.Foe).StateTime) = (PlayerState.Disappear, 60);
        else line.Arena.Frame.Get<Transform2D>(line.Foe).Position = new(30, 0);
        line.Arena.RunSeconds(3);
        Assert.True(line.Arena.Position(line.Hero).X < 2);
        if (isAnotherNear) Assert.True(line.Arena.Unit(minion).BaseStats.Health.Value < 1000);
    }

    /// <summary>He steps away as fast as he is followed.</summary>
    [Fact]
    public void A_foe_who_runs_away_is_chased_a_little_way_with_each_press()
    {
        using var line = new Timeline(4);
        line.Add(Make(AbilityType.Attack, 1), Melee with { IsAutoFind = true, ViewRange = 5 });
        double place = 0;
        for (int press = 0; press < 2; press++)
        {
            line.Arena[0] = new() { skillId = 4 };
            line.Arena.Run(2);
            line.Arena[0] = default;
            for (int tick = 0; tick < 600; tick++)
            {
                line.Arena.Frame.Get<Transform2D>(line.Foe).Position = line.Arena.Position(line.Hero) + new FpVec2(4, 0);
                line.Arena.Run();
            }
            Assert.InRange(line.Arena.Position(line.Hero).X.ToDouble() - place, 4.5, 5.5);
            place = line.Arena.Position(line.Hero).X.ToDouble();
        }
    }

    [Fact]
    public void Whom_a_skill_serves_is_decided_by_each_cast()
    {
        using var line = new Timeline(30);
        var heal = line.AddBlow("heal", -50);
        line.Add(Make(AbilityType.Skill_1, 1) with { SameTeamProjectile = new() { IsEnabled = true, SameTeamProjectilePrototype = heal } },
            new SkillShot { IsAutoFind = true, AttackRange = 7, ViewRange = 7 });
        line.Arena.Unit(line.Arena.Hero(2, 3)).BaseStats.Health.Value = 500;
        line.Arena.Run();
        line.Press(AbilityType.Skill_1);
        line.Arena.Run(3);
        ref var unit = ref line.Arena.Unit(line.Hero);
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, Fp.Half);
        line.Arena.Run(60);
        line.Arena.Frame.Get<Transform2D>(line.Foe).Position = new(4, 0);
        line.Arena.Run();
        line.Arena[0] = new() { skillId = 1, LockHeroId = 2 };
        line.Arena.Run(30);
        Assert.Equal(990, line.Arena.Unit(line.Foe).BaseStats.Health.Value);
    }

    [Fact]
    public void A_skill_that_follows_its_target_serves_friends_too()
    {
        using var line = new Timeline(30);
        line.Add(Make(AbilityType.Skill_1) with
        {
            SameTeamProjectile = new() { IsEnabled = true, SameTeamProjectilePrototype = line.AddBlow("heal", -50) },
        }, Melee);
        var friend = line.Arena.Hero(2, 1);
        line.Arena.Unit(friend).BaseStats.Health.Value = 500;
        line.Arena.Run();
        line.Press(AbilityType.Skill_1);
        line.Arena.Run(10);
        Assert.Equal(550, line.Arena.Unit(friend).BaseStats.Health.Value);
    }

    [Theory]
    [InlineData(AbilityType.Attack)]
    [InlineData(AbilityType.Attack_Strengthen)]
    public void Both_forms_of_the_attack_go_by_the_players_last_choice(AbilityType chosenBefore)
    {
        using var line = new Timeline(30);
        line.Add(Make(AbilityType.Attack, 1) with { StrengthenAbilityType = AbilityType.Attack_Strengthen }, Melee with { IsAutoFind = true });
        line.Add(Make(AbilityType.Attack_Strengthen, 1), Melee with { IsAutoFind = true });
        line.Arena.Minion(1, 0, 1);
        line[chosenBefore].Data.SkillShot.Target = line.Foe;
        bool isStrengthened = chosenBefore == AbilityType.Attack;
        for (int tick = 0; tick < 240; tick++)
        {
            // One form takes the order, then the other goes on by itself.
            line.Arena.Unit(line.Hero).BaseStats.StrengthenAttack.Modifier = isStrengthened == tick < 60 ? 1 : 0;
            line.Arena[0] = tick == 5 ? new() { skillId = 4 } : default;
            line.Arena.Run();
        }
        Assert.Equal(0, line.Arena.Position(line.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void A_dash_ends_two_short_of_its_target()
    {
        using var line = new Timeline(6);
        line.Add(Make(AbilityType.Skill_1), new SkillShot { IsAttackShift = true, AttackRange = 8, ViewRange = 8 });
        line.Arena.Run();
        line.Press(AbilityType.Skill_1);
        line.Arena.Run(20);
        Assert.Equal("2 cast Skill_1; 8 fire Skill_1 8; 8 hit 10", line.ToString());
        Assert.Equal(4, line.Arena.Position(line.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void An_area_without_an_aim_goes_toward_the_target_as_far_as_it_may()
    {
        using var line = new Timeline(7);
        line.Add(Make(AbilityType.Skill_3), new RangeSkill { AttackRange = 6, SkillRange = 4, IsCancelIfNoTarget = true });
        line.Arena.Run();
        line.Press(AbilityType.Skill_3);
        line.Arena.Run();
        Assert.Equal(new(6, 0), line[AbilityType.Skill_3].AbilityPosition);
        line.Arena.Run(10);
        Assert.Equal("2 cast Skill_3; 8 fire Skill_3 8; 8 hit 10", line.ToString());
    }

    [Theory]
    [InlineData(40, "22 fire Skill_2 8")]
    [InlineData(5, "16 fire Skill_2 8")]        // stunned in the middle of it
    public void An_animation_of_three_parts_starts_the_cooldown_when_its_loop_ends(int ticks, string expected)
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Skill_2) with
        {
            StrengthenAbilityType = AbilityType.Skill_2_Strengthen,
            CompositeAnimation = new() { IsEnabled = true, StartAnimationTime = (Fp)0.1, LoopAnimationTime = (Fp)0.2, EndAnimationTime = (Fp)0.1 },
        }, Straight);
        line.Arena.Run();
        line.Press(AbilityType.Skill_2, new(1, 0));
        line.Arena.Run(8);
        Assert.Equal(CompositeAnimationState.Loop, line[AbilityType.Skill_2].CompositeAnimation.State);
        line.Arena.Run(ticks);
        line.Arena.Unit(line.Hero).Enter(PlayerState.Stunned, 1);
        line.Arena.Run(10);
        Assert.Equal(expected, line.ToString());
    }

    [Fact]
    public void A_skill_waits_for_the_locked_part_of_another_and_cuts_the_rest()
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Skill_1), Straight);
        line.Add(Make(AbilityType.Skill_2), Straight);
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(3);
        line.Press(AbilityType.Skill_2, new(1, 0));
        line.Arena.Run(40);
        Assert.Equal("2 cast Skill_1; 8 fire Skill_1 8; 19 cut; 19 cast Skill_2; 25 fire Skill_2 8", line.ToString());
    }

    [Theory]
    [InlineData(PlayerState.Stunned, "2 cast Skill_1; 2 cast Attack; 46 cast Skill_1; 52 fire Skill_1 8")]
    [InlineData(PlayerState.Silenced, "2 cast Skill_1; 2 cast Attack; 8 fire Attack 1; 8 hit 10; 46 cast Skill_1; 52 fire Skill_1 8")]
    public void Control_stops_a_cast_without_its_cooldown(PlayerState state, string expected)
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Skill_1) with { IsFree = true }, Straight);
        line.Add(Make(AbilityType.Attack, 1) with { IsFree = true }, Melee);
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Press(AbilityType.Attack);
        line.Arena.Run(3);
        ref var unit = ref line.Arena.Unit(line.Hero);
        (unit.PlayerState, unit.StateTime) = (state, Fp.Half);
        line.Arena.Run(41);
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(10);
        Assert.Equal(expected, line.ToString());
    }

    /// <summary>Its wind-up takes six ticks.</summary>
    [Theory]
    [InlineData(0)]
    [InlineData(3)]
    public void Healing_that_a_stun_holds_up_comes_after_it(int ticksBefore)
    {
        using var line = new Timeline(10);
        var healing = Make(AbilityType.None, 60) with { IsFree = true, ProjectilePrototype = line.AddBlow("healing", -50) };
        healing.Data.SkillShot = new() { AttackRange = 4, ViewRange = 4 };
        line.Abilities.Recovery = healing;
        line.Arena.Run();
        line.Arena.Send(0, new OptionSkillCommand { Recovery = true });
        if (ticksBefore > 0) line.Arena.Run(ticksBefore);
        line.Arena.Unit(line.Hero).Enter(PlayerState.Stunned, (Fp)0.25);
        line.Arena.Run(14);
        Assert.DoesNotContain("fire", line.ToString());
        line.Arena.Run(20);
        Assert.Contains("fire None 60", line.ToString());
    }

    [Fact]
    public void A_strengthened_attack_strikes_in_place_of_the_plain_one()
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Attack, 1) with { StrengthenAbilityType = AbilityType.Attack_Strengthen }, Melee);
        line.Add(Make(AbilityType.Attack_Strengthen, 0), Melee);
        line.Arena.Run(2);
        line.Arena.Unit(line.Hero).BaseStats.StrengthenAttack.Modifier = 1;
        line.Abilities.IsAutoAttack = true;
        line.Arena.Run(6);
        Assert.Equal("3 cast Attack_Strengthen; 8 fire Attack_Strengthen 0; 8 fire Attack 1; 8 hit 10", line.ToString());
    }

    [Fact]
    public void A_skill_may_ready_another_shot_for_the_next_basic_attack()
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Skill_1) with { IsFree = true, DontWait = true }, Straight);
        line.Add(Make(AbilityType.Attack, 0.6) with { IsFree = true }, Melee);
        line.Abilities.Passive = new() { PassiveEffectPrototype = line.AddGlow(), ProjectilePrototype = line.AddBlow("strong", 25) };
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(10);
        var glow = line.Abilities.Passive.PassiveEffectProjectile;
        Assert.True(line.Arena.Frame.Exists(glow));
        line.Abilities.IsAutoAttack = true;
        line.Arena.Run(25);
        Assert.Equal("2 cast Skill_1; 8 fire Skill_1 8; 12 cast Attack; 18 fire Attack 0.6; 18 hit 25", line.ToString());
        Assert.False(line.Arena.Frame.Exists(glow));
    }

    [Theory]
    [InlineData(false, 2)]
    [InlineData(true, 32)]
    public void A_leap_ends_where_it_was_aimed(bool isJump, int ticks)
    {
        using var line = new Timeline(20);
        line.Add(Make(AbilityType.Skill_1) with { IsJump = isJump, Drift = new() { IsSnap = !isJump, JumpSpeed = isJump ? 10 : 0 } },
            new RangeSkill { AttackRange = 6 });
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0), new(5, 0));
        line.Arena.Run(ticks);
        Assert.Equal(5, line.Arena.Position(line.Hero).X.ToDouble(), 1);
    }

    [Fact]
    public void A_stun_breaks_off_a_whirl_and_silences_it()
    {
        using var line = new Timeline(20);
        line.Add(Make(AbilityType.Skill_1) with { IsInterruptEntity = true, ProjectilePrototype = line.AddGlow() }, Straight);
        int silenced = 0;
        line.Arena.Events.Subscribe<EventStopSound>(this, _ => silenced++);
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(10);
        var whirl = line[AbilityType.Skill_1].CurrentProjectile;
        Assert.True(line.Arena.Frame.Exists(whirl));
        ref var unit = ref line.Arena.Unit(line.Hero);
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, Fp.Half);
        line.Arena.Run(5);
        Assert.False(line.Arena.Frame.Exists(whirl));
        Assert.Equal(1, silenced);
    }

    [Fact]
    public void A_broken_shield_ends_its_skill_object()
    {
        using var line = new Timeline(20);
        line.Add(Make(AbilityType.Skill_1) with { IsShield = true, ProjectilePrototype = line.AddGlow() }, Straight);
        line.Arena.Unit(line.Hero).BaseStats.Shield.Value = 100;
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(60);
        var shield = line[AbilityType.Skill_1].CurrentProjectile;
        Assert.True(line.Arena.Frame.Exists(shield));
        line.Arena.Unit(line.Hero).BaseStats.Shield.Value = 0;
        line.Arena.Run(2);
        Assert.False(line.Arena.Frame.Exists(shield));
    }

    [Theory]
    [InlineData(SpreadType.None, 3, 0, "0")]
    [InlineData(SpreadType.Omni, 3, 0, "0 120 240")]
    [InlineData(SpreadType.Spread, 3, 20, "0 20 340")]
    [InlineData(SpreadType.Spread, 2, 10, "0 10 350")]
    public void Shots_leave_in_a_pattern(SpreadType pattern, byte count, int spread, string angles)
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Skill_1) with { SpreadType = pattern, ProjectileCount = count, Spread = spread }, Straight);
        var shots = new List<double>();
        line.Arena.Events.Subscribe<EventProjectileDirection>(this, e =>
            shots.Add(Math.Round((FpVec2.SignedAngle(new(1, 0), e.Direction) * FpMath.Rad2Deg).ToDouble() + 360) % 360));
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(7);
        Assert.Equal(angles, string.Join(' ', shots));
    }

    /// <summary>Reductions add up to 0.4 at most; calm counts for cooldowns above 5 s only.</summary>
    [Theory]
    [InlineData(10, 0.3, 0.2, 6)]
    [InlineData(5, 0.3, 0.2, 3.5)]
    [InlineData(10, 0.1, 0.2, 7)]
    public void Reductions_shorten_a_skill(double cooldown, double reduction, double calm, double expected)
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Skill_1, cooldown), Straight);
        ref var stats = ref line.Arena.Unit(line.Hero).BaseStats;
        (stats.CDReduction.Value, stats.CalmBoots.Value) = ((Fp)reduction, (Fp)calm);
        line.Arena.Run();
        line.Press(AbilityType.Skill_1, new(1, 0));
        line.Arena.Run(7);
        Assert.Equal($"2 cast Skill_1; 8 fire Skill_1 {expected}", line.ToString());
    }

    [Fact]
    public void A_changed_attack_speed_changes_the_rest_of_the_cooldown()
    {
        using var line = new Timeline(1);
        line.Add(Make(AbilityType.Attack, 1), Melee);
        line[AbilityType.Attack].TimeControl.Time = (Fp)0.6;
        line.Arena.Unit(line.Hero).BaseStats.AttackSpeedAddition.Value = 1;
        line.Abilities.RefreshCD(line.Arena.Frame, line.Hero, 0);
        Assert.Equal(0.1, line[AbilityType.Attack].TimeControl.Time.ToDouble(), 3);
    }

    [Fact]
    public void A_moving_hero_forgets_what_has_waited_too_long()
    {
        using var line = new Timeline(1);
        ref var abilities = ref line.Abilities;
        var frame = line.Arena.Frame;
        line.Arena.Run(40);
        var queue = frame.Open(abilities.ReleaseAbilityList);
        queue.Add(new() { Type = AbilityType.Skill_1, FrameNumber = frame.Tick - 31 });
        queue.Add(new() { Type = AbilityType.Skill_2, FrameNumber = frame.Tick - 31 });
        queue.Add(new() { Type = AbilityType.Skill_3, FrameNumber = frame.Tick - 30 });
        Assert.True(abilities.GetReleaseAbilityData(frame, out var entry, out _));
        Assert.Equal(AbilityType.Skill_1, entry.Type);
        abilities.Direction = new(1, 0);
        Assert.True(abilities.GetReleaseAbilityData(frame, out entry, out int index));
        Assert.Equal((AbilityType.Skill_3, 0, 1), (entry.Type, index, queue.Count));
    }
}
