using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Simulates a player in their first match. They react once a second, stand still to read, stay in fights too long, use
/// random abilities, and often forget to buy equipment.
/// </summary>
sealed class Newcomer(EntityRef hero, int seed)
{
    const int SightRange = 7;

    readonly Random random = new(seed);
    Input heldInput;
    int ticksUntilDecision;

    /// <summary>Chooses the player's input for the next tick.</summary>
    public SlotTick ChooseNextInput(Frame frame)
    {
        var tick = new SlotTick();
        bool isDecisionDue = ticksUntilDecision <= 0;
        ticksUntilDecision--;
        if (isDecisionDue)
        {
            ticksUntilDecision = random.Next(45, 90);
            Decide(frame);
            tick.Command = ChooseCommand(frame);
        }
        // The attack button is pressed twice a second, a skill button once.
        var currentInput = heldInput;
        if (heldInput.skillId is > 0 and < 4) heldInput.skillId = 0;
        else if (heldInput.skillId == 4 && ticksUntilDecision % 30 != 0) currentInput.skillId = 0;
        tick.Input = Unsafe.BitCast<Input, UInt128>(currentInput);
        return tick;
    }

    void Decide(Frame frame)
    {
        heldInput = default;
        ref var unit = ref frame.Get<CharacterData>(hero);
        if (unit.IsDead) return;
        if (random.Next(6) == 0)
        {
            ticksUntilDecision = random.Next(60, 240);
            return;
        }
        var place = frame.Get<Transform2D>(hero).Position;
        var home = AIUtils.SpawnPoint(frame, hero);
        var health = unit.BaseStats.Health;
        Fp retreatShare = (Fp)(FpVec2.Distance(place, home) < 5 ? 0.8 : 0.25);
        if (health.Value < health.MaxValue * retreatShare)
            Walk(AIUtils.GetDirectionTo(frame, hero, home));
        else if (FindNearestOpponent(frame, place) is { IsNone: false } opponent)
        {
            var aim = frame.Get<Transform2D>(opponent).Position - place;
            bool isHero = frame.Get<CharacterData>(opponent).Type == UnitType.Hero;
            var ability = AbilityType.Attack;
            if (isHero && random.Next(2) == 0) ability = AbilityType.Skill_1 + random.Next(3);
            AIUtils.Cast(ref heldInput, ability, aim);
            if (aim.Length > 3) Walk(aim);
        }
        else Walk(AIUtils.GetDirectionTo(frame, hero, AIUtils.GetFarmCenter(frame, hero)));
    }

    void Walk(FpVec2 direction) => heldInput.Direction = Input.ConvertDirectionSet(direction.Normalized);

    EntityRef FindNearestOpponent(Frame frame, FpVec2 place)
    {
        EntityRef nearestOpponent = default;
        Fp minDistance = SightRange;
        foreach (var entity in frame.With<Transform2D, CharacterData>())
        {
            if (!IsVisibleOpponent(frame, entity)) continue;
            Fp distance = FpVec2.Distance(place, frame.Get<Transform2D>(entity).Position);
            if (distance >= minDistance) continue;
            nearestOpponent = entity;
            minDistance = distance;
        }
        return nearestOpponent;
    }

    unsafe bool IsVisibleOpponent(Frame frame, EntityRef other) => AIUtils.IsVisibleOpponent(frame, hero, other, out _);

    /// <summary>
    /// Returns a command now and then: the player learns a skill or, outside a fight, buys equipment.
    /// </summary>
    INetworkMessage? ChooseCommand(Frame frame) => random.Next(12) switch
    {
        < 2 => new OptionSkillCommand { LevelUpSkillId = random.Next(1, 4) },
        2 when heldInput.skillId == 0 && AIUtils.GetCommodityIndex(frame, hero) is >= 0 and var piece =>
            new ShopCommand { PurchaseEquipment = true, CommodityIndex = piece, EquipmentIndex = -1 },
        _ => null,
    };
}
