using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The destinations of a bot, see <see cref="FindPlace.Mode"/>.</summary>
public enum FindPlaceMode { Farm, Retreat, Attack, Defend, Call }

/// <summary>
/// Walks to a place that depends on the mode, with random detours, and buys equipment and learns skills on the way.
/// </summary>
public sealed unsafe class FindPlace : BotAction
{
    /// <summary>Probability that a bot steps back while it attacks minions.</summary>
    static readonly Fp SideStepChance = Fp.FromRaw(6552);           // 10 %

    /// <summary>Probability that a bot walks in a random direction, early in the match and later.</summary>
    static readonly Fp EarlyStrayChance = (Fp)0.1, StrayChance = Fp.FromRaw(1965);  // 3 %

    /// <summary>Ticks for which EarlyStrayChance applies.</summary>
    const int EarlyTicks = 1000;

    /// <summary>Ticks after an attack in which the bot moves around its target.</summary>
    const int RecentAttack = 119;

    /// <summary>
    /// The longest random detour, in units. In the mode "Call", the distance from the place at which the bot stops.
    /// </summary>
    public Fp RandomRange = 2;

    /// <summary>
    /// Where the bot goes: to its minions, home, around its target, to a building under attack, or to a player's call.
    /// </summary>
    public FindPlaceMode Mode = FindPlaceMode.Farm;

    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<PlayerData>(entity) || !frame.Has<AiConfig>(entity)) return;
        ref var bot = ref frame.Get<AiConfig>(entity);
        ref var unit = ref frame.Get<CharacterData>(entity);
        ref var player = ref frame.Get<PlayerData>(entity);
        if (bot.CurrentMode != (int)Mode)
        {
            if (bot.CurrentMode == (int)FindPlaceMode.Attack) bot.RNGDirection = FpVec2.Zero;
            (bot.PreviousMode, bot.CurrentMode) = (bot.CurrentMode, (int)Mode);
        }
        var direction = Mode switch
        {
            FindPlaceMode.Farm => Farm(frame, entity, ref bot),
            FindPlaceMode.Retreat => Retreat(frame, entity, ref bot, unit.TeamID),
            FindPlaceMode.Attack => Attack(frame, entity, ref bot, unit),
            FindPlaceMode.Defend => Defend(frame, entity, ref bot, unit.TeamID),
            FindPlaceMode.Call when unit.TeamID is 0 or 1 => ComeToCall(frame, entity,
                frame.Global.Calls[unit.TeamID].Place),
            _ => FpVec2.Zero,
        };
        unit.IsBackToCity = false;
        Fp skill = ChooseSkill(frame, unit);
        int commodity = AIUtils.GetCommodityIndex(frame, entity);
        if (!player.AITakeover) return;
        bot.Input.Clear();
        direction = direction.Normalized;
        // On its way to a player's call, a bot doesn't stop for a team mate who stands in a narrow passage.
        bool isPassing = Mode == FindPlaceMode.Call && FpVec2.Dot(direction, AIUtils.GetSeparation(frame, entity)) < 0;
        AIUtils.Walk(frame, entity, ref bot,
            isPassing ? direction : AIUtils.SteerAroundTeamMates(frame, entity, direction));
        frame.Signals.OptionSkillCommand(player.Player, false, false, skill);
        frame.Signals.ShopCommand(player.Player, commodity != -1, false, commodity, -1);
    }

    FpVec2 Farm(Frame frame, EntityRef entity, ref AiConfig bot)
    {
        if (!AIUtils.CheckDirection(frame, entity, 1) && bot.RNGDirection != FpVec2.Zero) return bot.RNGDirection;
        var direction = AIUtils.GetDirectionTo(frame, entity, AIUtils.GetFarmCenter(frame, entity));
        Fp strayChance = frame.Tick < EarlyTicks ? EarlyStrayChance : StrayChance;
        bool strays = frame.Random.Next(Fp.Zero, 1) < strayChance;
        Fp x;
        if (strays) x = GetRandomOffset(frame);
        else if (direction.X > 0) x = frame.Random.Next(0, RandomRange);
        else x = frame.Random.Next(-RandomRange, 0);
        bot.RNGDirection = new FpVec2(x, GetRandomOffset(frame)) + direction;
        return bot.RNGDirection;
    }

    FpVec2 Retreat(Frame frame, EntityRef entity, ref AiConfig bot, int team)
    {
        var home = AIUtils.SpawnPoint(frame, entity);
        if (AIUtils.CheckDirection(frame, entity, 1) || bot.RNGDirection == FpVec2.Zero)
            bot.RNGDirection = GetRandomOffsetHome(frame, team) + AIUtils.GetDirectionTo(frame, entity, home);
        return FpVec2.Distance(home, frame.Get<Transform2D>(entity).Position) < Fp.Half
            ? FpVec2.Zero : bot.RNGDirection;
    }

    FpVec2 Attack(Frame frame, EntityRef entity, ref AiConfig bot, in CharacterData unit)
    {
        bot.RNGDirection = FpVec2.Zero;
        var randomOffset = new FpVec2(GetRandomOffset(frame), GetRandomOffset(frame));
        var target = frame.Find<CharacterData>(unit.AttackingTarget);
        if (AIUtils.CheckDirection(frame, entity, 1) && target != null
            && frame.Tick - unit.AttackingFrame <= RecentAttack)
        {
            if (target->Type == UnitType.Minion)
            {
                if (AIUtils.IsThereEnemyHero(frame, entity) || frame.Random.Next(Fp.Zero, 1) <= SideStepChance)
                    bot.RNGDirection = GetRandomOffsetHome(frame, unit.TeamID);
            }
            else if (target->Type == UnitType.Hero)
            {
                var place = frame.Get<Transform2D>(entity).Position;
                var toTarget = frame.Get<Transform2D>(unit.AttackingTarget).Position - place;
                if (unit.BaseStats.Health.Value <= target->BaseStats.Health.Value) bot.RNGDirection = -toTarget;
                else if (toTarget.Length > 1) bot.RNGDirection = toTarget;
                bot.RNGDirection += randomOffset.Normalized;
            }
        }
        var pathfinder = frame.Find<NavMeshPathfinder>(entity);
        return pathfinder != null && !pathfinder->IsActive ? bot.RNGDirection : FpVec2.Zero;
    }

    /// <summary>
    /// Walks to the place of a call. If team mates are standing there, the bot stops a little earlier.
    /// </summary>
    FpVec2 ComeToCall(Frame frame, EntityRef entity, FpVec2 place)
    {
        Fp stopDistance = AIUtils.GetSeparation(frame, entity) == FpVec2.Zero ? RandomRange : RandomRange + 1;
        Fp distance = AIUtils.GetWalkingDistance(frame, frame.Get<Transform2D>(entity).Position, place);
        return distance < stopDistance ? FpVec2.Zero : AIUtils.GetDirectionTo(frame, entity, place);
    }

    FpVec2 Defend(Frame frame, EntityRef entity, ref AiConfig bot, int team)
    {
        if (!AIUtils.CheckDirection(frame, entity, (Fp)1.5) && bot.RNGDirection != FpVec2.Zero) return bot.RNGDirection;
        var place = team is 0 or 1 ? frame.Global.DefendLocations[team] : default;
        if (place == default) place = AIUtils.TowerPoint(frame, team);
        bot.RNGDirection = GetRandomOffsetHome(frame, team) + AIUtils.GetDirectionTo(frame, entity, place);
        return bot.RNGDirection;
    }

    Fp GetRandomOffset(Frame frame) => frame.Random.Next(-RandomRange, RandomRange);

    FpVec2 GetRandomOffsetHome(Frame frame, int team)
    {
        Fp x = team == 0 ? frame.Random.Next(-RandomRange, 0) : frame.Random.Next(0, RandomRange);
        return new(x, GetRandomOffset(frame));
    }

    /// <summary>Returns the skill to learn, or -1. The third skill comes first whenever it can be raised.</summary>
    static Fp ChooseSkill(Frame frame, in CharacterData unit)
    {
        if (!unit.HasSkillPoint) return -1;
        GetCurMaxSkillLevel(unit.Level + 1, out int max1, out int max2, out int max3);
        if (unit.InputInfo.Skill3Level < max3) return 3;
        bool first = unit.InputInfo.Skill1Level < max1;
        bool second = unit.InputInfo.Skill2Level < max2;
        if (first && second) return frame.Random.Next(1, 3);
        if (first) return 1;
        return second ? 2 : -1;
    }

    /// <inheritdoc cref="HeroMovementSystem.GetCurMaxSkillLevel"/>
    public static void GetCurMaxSkillLevel(int level, out int skill1, out int skill2, out int skill3) =>
        HeroMovementSystem.GetCurMaxSkillLevel(level, out skill1, out skill2, out skill3);
}
