using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

// With some equipment, each skill charges the next basic attack with additional damage. The charge expires after 5
// seconds. Charges of different types add up.
public unsafe partial struct Inventory
{
    /// <summary>Seconds until a charge expires.</summary>
    const int ChargeTime = 5;

    /// <summary>Returns the charge of a type.</summary>
    [UnscopedRef]
    internal ref StrikeHardData Charge(StrikeHardType type) => ref StrikeHards[(int)type - 1];

    /// <summary>
    /// Uses up the charges if the hero has hit a unit with a basic attack, and removes expired charges.
    /// </summary>
    public void UpdateStrikeHard(Frame frame, EntityRef owner)
    {
        Fp minTick = frame.Tick - frame.TicksOf(ChargeTime);
        var target = FindBasicTarget(frame);
        for (var type = StrikeHardType.Magic; type <= StrikeHardType.Warrior; type++)
        {
            ref var charge = ref Charge(type);
            if (charge.Type == StrikeHardType.No) continue;
            if (charge.FrameNumber <= minTick) charge = default;
            else if (!target.IsNone)
            {
                var damageObject = TryInstantiateProjectile(frame, owner, target, charge.Prototype);
                var item = frame.Find<ItemData>(damageObject);
                if (item != null) item->SetDamage(frame, DamageOf(charge, frame.Get<CharacterData>(owner)));
                var slowObject = TryInstantiateProjectile(frame, owner, target, charge.WarriorSpeedPrototype);
                Slow(frame, owner, slowObject);
                charge = default;
            }
        }
    }

    /// <summary>Returns a unit that the hero has hit with a basic attack in this tick, or none.</summary>
    readonly EntityRef FindBasicTarget(Frame frame)
    {
        foreach (ref var hit in frame.Open(CauseDamages))
            if (hit.IsOrdinaryAttack) return hit.Target;
        return EntityRef.None;
    }

    /// <summary>
    /// Removes the charge of a piece of equipment that is sold. If the piece becomes part of a better one, the charge
    /// stays.
    /// </summary>
    internal void Discharge(CommodityInfo info)
    {
        foreach (var skill in info.EquipSkills)
            if (skill.EquipSkillName == EquipSkillName.StrikeHard) Charge(StrikeHardType.Physics) = default;
            else if (skill.EquipSkillName == EquipSkillName.MagicStrikeHard) Charge(StrikeHardType.Magic) = default;
            else if (skill.EquipSkillName == EquipSkillName.WarriorStrikeHard) Charge(StrikeHardType.Warrior) = default;
    }

    static Fp DamageOf(in StrikeHardData charge, in CharacterData unit)
    {
        Fp physical = unit.BaseStats.PhysicalDamage.ModifiedViewValue;
        Fp magic = unit.BaseStats.MagicDamage.ModifiedViewValue;
        return charge.Type switch
        {
            StrikeHardType.Warrior => -(20 * unit.Level + 160),
            StrikeHardType.Physics =>
                (unit.BaseStats.BaseDamage.ModifiedViewValue + physical) * Fp.FromRaw(52429),   // 80 %
            StrikeHardType.Magic when charge.IsSmallPieces =>
                magic * EquipmentSkillRunner.ThirtyPercent + physical * Fp.Half,
            StrikeHardType.Magic => magic * (Fp)0.7 + physical * EquipmentSkillRunner.ThirtyPercent,
            _ => 0,
        };
    }

    static void Slow(Frame frame, EntityRef owner, EntityRef slowObject)
    {
        var item = frame.Find<ItemData>(slowObject);
        if (item == null) return;
        Fp slow = IsRemoteHero(frame, owner) ? -(Fp)0.2 : -(Fp)0.3;
        foreach (ref var effect in frame.Open(item->Active))
            if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Speed) effect.Stats.Value = slow;
    }
}
