/*
 * Checks single decisions of the bots by calling one action or helper directly and reading what it
 * wrote. Most tests place heroes and buildings with the base class, call Update once and inspect
 * the input in the bot's AiConfig, where a skillId of 0 means no cast and a Direction of 0 means
 * no walking. Others look at skill levels, the place to farm or the next purchase. Directions are
 * bytes in steps of two degrees, starting with 1 for up.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class ActionTests : BotTestBase
{
    /// <summary>
    /// Returns a reference into the component, so tests see what an action has just written and can
    /// also reset it by assignment.
    /// </summary>
    ref Input Input(EntityRef hero) => ref Frame.Get<AiConfig>(hero).Input;

    [Fact]
    public void Bots_attack_buildings_first_and_cast_at_the_nearest_hero()
    {
        var hero = AddHero(0);
        Arena.AddMinion(1, 1);
        AddHero(1, 0, 3);
        AddHero(3, 0, -2);
        Arena.AddTower(1, 4);
        new AttackClosestEnemy().Update(Frame, hero);
        // The tower at distance 4 is the farthest of the four enemies, yet the basic attack,
        // skillId 4, goes there. The skill below ignores it and the minion, and aims at the hero 2
        // units down instead of the one 3 units up.
        Assert.Equal((4, 90, 4), (Input(hero).skillId, ToDegrees(Input(hero).AbilityDirection),
            (int)Input(hero).AbilityDistance));
        new AttackClosestEnemy { AbilityType = AbilityType.Skill_2 }.Update(Frame, hero);
        Assert.Equal((2, 180, 2), (Input(hero).skillId, ToDegrees(Input(hero).AbilityDirection),
            (int)Input(hero).AbilityDistance));
    }

    [Fact]
    public void Gank_attacks_another_enemy_if_the_target_is_too_far_away()
    {
        EntityRef hero = AddHero(0), prey = AddHero(1, 20), other = AddHero(3, 0, 3);
        HFSM.SetEntity(Frame, hero, "Target", prey);
        new Gank().Update(Frame, hero);
        // The prey is 20 units away and the other enemy 3, within the attack range of 4 that
        // AddHero sets. The bot attacks without walking.
        Assert.Equal((4, 0), (Input(hero).skillId, Input(hero).Direction));
        Frame.Get<Transform2D>(other).Position = new(0, 9);
        // Searches use the positions from the start of a tick, so the move only counts after
        // another tick.
        Arena.Run();
        new Gank().Update(Frame, hero);
        // The other enemy is too far away to attack, so the bot walks towards it.
        Assert.Equal((0, 1), (Input(hero).skillId, Input(hero).Direction));
        // Turning to another enemy must not replace the stored target.
        Assert.Equal(prey, HFSM.GetEntity(Frame, hero, "Target"));
    }

    /// <summary>A bot that keeps changing its target would run back and forth between two buildings.</summary>
    [Fact]
    public void Bots_attack_the_nearest_building()
    {
        const int Right = 136;
        // Starting at x 1 breaks the tie: the right tower is 9 away and the left one 11.
        var hero = AddHero(0, 1);
        Arena.AddTower(1, -10);
        Arena.AddTower(1, 10);
        Arena.Run();
        new PushTowerOrBase().Update(Frame, hero);
        Assert.Equal(Right, Input(hero).Direction);
    }

    /// <summary>A bot that keeps trying an unsuitable skill would hardly get away.</summary>
    [Fact]
    public unsafe void Bots_only_flee_with_a_skill_that_moves_them_away_now()
    {
        var hero = AddHero(0, 9);
        foreach (var (isSuitable, state, isJump, dash) in new (bool, AbilityState, bool, DriftData)[]
        {
            (true, AbilityState.Ready, false, new() { Distance = 4 }),
            (true, AbilityState.Ready, false, new() { IsSnap = true }),
            (true, AbilityState.Ready, true, default), (false, AbilityState.Ready, false, default),
            (false, AbilityState.Ready, false, new() { Direction = new(4, 0) }),    // left over from a dash at a target
            (false, AbilityState.Cooldown, true, default),          // not ready, because the skill's object exists
        })
        {
            // SetSkill reuses the same ability and makes it ready, so the state must be set
            // afterwards. It doesn't reset the jump flag or the drift, so each case assigns both.
            ref var skill = ref SetSkill(hero, AbilityType.Skill_1, 6);
            skill.State = state;
            skill.IsJump = isJump;
            skill.Drift = dash;
            // Without this, the skillId of 1 from a suitable case would remain and make the next
            // unsuitable case fail.
            Input(hero) = default;
            new Drift { Mode = FindPlaceMode.Retreat }.Update(Frame, hero);
            // The decision and the action must agree. If HasDrift said yes where Drift casts
            // nothing, the bot would be stuck in fleeing without a skill.
            Assert.Equal((isSuitable, isSuitable ? 1 : 0), (new HasDrift().Decide(Frame, hero), Input(hero).skillId));
        }
        // The last case left the first skill in cooldown, so only this one could make the decision
        // true. Keep an unsuitable case at the end of the list.
        SetSkill(hero, AbilityType.Skill_2, 6).IsJump = true;   // not learnt yet
        Assert.False(new HasDrift().Decide(Frame, hero));
    }

    [Fact]
    public void Bots_walk_with_the_second_foremost_minion()
    {
        var hero = AddHero(0, -20);
        var tower = Arena.Lanes.Sides[0].TowerPoints[2];
        Assert.Equal(tower, AIUtils.GetFarmCenter(Frame, hero));
        // The foremost own minion is now at 5 and the second at -30, and the bot still stays at
        // the tower. The enemy minion isn't counted. With another one at 9, the second foremost is
        // the one at 5.
        Arena.AddMinion(0, 5);
        Arena.AddMinion(0, -30);
        Arena.AddMinion(1, 0);
        Assert.Equal(tower, AIUtils.GetFarmCenter(Frame, hero));
        Arena.AddMinion(0, 9);
        Assert.Equal(new FpVec2(5, 0), AIUtils.GetFarmCenter(Frame, hero));
    }

    /// <summary>
    /// In each row the levels after the update add up to level + 1. For example, level 7 allows 8
    /// points and 4 + 2 + 1 = 7 are spent, so one is left; level 3 allows 4 and 2 + 2 are spent.
    /// </summary>
    [Theory]
    [InlineData(7, "4 2 1", "4 2 2")]   // the third skill comes first
    [InlineData(12, "6 6 0", "6 6 1")]
    [InlineData(2, "2 0 0", "2 1 0")]
    [InlineData(14, "6 6 3", "6 6 3")]
    [InlineData(3, "2 2 0", "2 2 0")]   // no skill points left
    public void Bots_learn_the_skills_that_their_level_allows(int level, string before, string after)
    {
        var hero = AddHero(0);
        Arena.Run();
        ref var unit = ref Arena.Unit(hero);
        ref var skills = ref unit.InputInfo;
        unit.Level = level;
        int[] levels = [.. before.Split(' ').Select(int.Parse)];
        skills.Skill1Level = levels[0];
        skills.Skill2Level = levels[1];
        skills.Skill3Level = levels[2];
        Frame.Get<PlayerData>(hero).AITakeover = true;
        new FindPlace().Update(Frame, hero);
        Assert.Equal(after, $"{skills.Skill1Level} {skills.Skill2Level} {skills.Skill3Level}");
    }

    [Fact]
    public void Bots_buy_the_next_piece_of_their_build_or_a_part_of_it()
    {
        // Piece 3 is made of pieces 1 and 2. The preset asks for 4 and then 3, and 4 is already
        // owned, so the bot is saving for 3.
        var shop = Frame.Assets.Find<ShopInfo>("shop")!;
        (int, int, int[])[] pieces = [(1, 100, []), (2, 150, []), (3, 400, [1, 2]), (4, 50, [])];
        foreach (var (index, price, parts) in pieces)
        {
            var piece = new CommodityInfo { Index = index, Price = price, SynthesisIndexs = [.. parts] };
            shop.ShopInfos.Add(new(Frame.Assets.Add($"piece {index}", piece).Id));
        }
        var hero = AddHero(0);
        ref var inventory = ref Frame.Get<Inventory>(hero);
        if (inventory.Preset.IsNone) inventory.Preset = Frame.NewList<int>();
        foreach (int pieceIndex in (int[])[4, 3]) Frame.Open(inventory.Preset).Add(pieceIndex);
        Frame.Open(inventory.Items)[0].Index = 4;

        int[] GetPossiblePurchases(int coins)
        {
            Arena.Unit(hero).Coins = coins;
            // The answer can differ between calls with the same coins, so many calls are made and
            // the distinct results compared. -1 means that nothing is bought.
            return [.. Enumerable.Range(0, 100).Select(_ => AIUtils.GetCommodityIndex(Frame, hero)).Distinct().Order()];
        }
        // Piece 4 would be affordable at 99 coins but isn't bought twice. Below 400 coins the bot
        // may buy an affordable part or wait; from 400 on it always takes the whole piece.
        Assert.Equal([-1], GetPossiblePurchases(99));
        Assert.Equal([-1, 1], GetPossiblePurchases(149));
        Assert.Equal([-1, 1, 2], GetPossiblePurchases(399));
        Assert.Equal([3], GetPossiblePurchases(400));
    }

    /// <summary>
    /// Gives the angle from straight up, without telling left from right: 136 becomes 270 and then
    /// 90, just like 46. Expects a direction of at least 1, as 0 would give -2.
    /// </summary>
    static int ToDegrees(byte direction)
    {
        int degrees = (direction - 1) * 2;
        return degrees > 180 ? 360 - degrees : degrees;
    }
}
