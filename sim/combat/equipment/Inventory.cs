using Velmora.Engine;

namespace Velmora.Sim;

// The six equipment slots, and what the equipment adds to the hero's stats.
public unsafe partial struct Inventory
{
    /// <summary>Index of an empty slot.</summary>
    public const int Empty = -1;

    /// <summary>Number of the piece of equipment whose skill restores the magic shield.</summary>
    const int FogCape = 3304;

    public void OnInit(Frame frame)
    {
        foreach (ref var item in frame.Open(Items)) frame.Free(ref item.AbilityCds);
        frame.Free(ref Items);
        Items = frame.NewList<Commodity>(MAX_ITEMS);
        for (int i = 0; i < MAX_ITEMS; i++)
            frame.Open(Items).Add(new() { Index = Empty, AbilityCds = frame.NewList<CooldownBehavior>() });
        SufferDamages = frame.NewList<DamageInfo>();
        SufferDamagesInTick = frame.NewList<DamageInfo>();
        CauseDamages = frame.NewList<DamageInfo>();
        CauseDamageFrameNumber = frame.NewList<int>();
        ColdIronTargetInfos = frame.NewList<ColdIronTargetInfo>();
    }

    /// <summary>Puts a piece of equipment into the first empty slot, if there is one.</summary>
    public void Add(Frame frame, EntityRef owner, int commodityIndex)
    {
        var items = frame.Open(Items);
        int slot = InventorySystem.IndexOf(items, Empty);
        if (slot < 0 || InventorySystem.GetCommodityInfo(frame, commodityIndex) is not { } info) return;
        var boots = FindBoots(frame);
        items[slot].Index = commodityIndex;
        var timers = frame.Open(items[slot].AbilityCds);
        timers.Clear();
        foreach (var skill in info.EquipSkills) timers.Add(skill.Cd);
        Apply(frame, owner, info);
        ChangeBoots(frame, owner, boots);
        frame.Events.InventoryAction(owner, commodityIndex, InventoryActionType.Purchase);
    }

    /// <summary>Removes the piece of equipment in a slot.</summary>
    public void Drop(Frame frame, EntityRef owner, int slot)
    {
        var items = frame.Open(Items);
        if ((uint)slot >= (uint)items.Count) return;
        if (InventorySystem.GetCommodityInfo(frame, items[slot].Index) is not { } info) return;
        frame.Events.InventoryAction(owner, slot, InventoryActionType.Sell);
        var boots = FindBoots(frame);
        items[slot].Index = Empty;
        DeApply(frame, owner, info);
        ChangeBoots(frame, owner, boots);
    }

    void Apply(Frame frame, EntityRef owner, CommodityInfo info) => ChangeStats(frame, owner, info, 1);

    void DeApply(Frame frame, EntityRef owner, CommodityInfo info)
    {
        ChangeStats(frame, owner, info, -1);
        var unit = frame.Find<CharacterData>(owner);
        if (info.Index == FogCape && unit != null) unit->BaseStats.MagicShield.Value = 0;
    }

    void ChangeStats(Frame frame, EntityRef owner, CommodityInfo info, int coefficient)
    {
        var unit = frame.Find<CharacterData>(owner);
        if (unit == null) return;
        foreach (var bonus in info.Datas)
            if (!IsBootsSpeed(info, bonus)) UpdateCharacterData(frame, ref *unit, bonus, coefficient);
    }

    static bool IsBootsSpeed(CommodityInfo info, in CommodityData bonus) =>
        info.Type == CommodityType.Move && bonus.ValueType == StatsType.Speed;

    /// <summary>Returns the hero's first pair of boots, or null. Other pairs have no effect.</summary>
    readonly CommodityInfo? FindBoots(Frame frame)
    {
        foreach (ref var item in frame.Open(Items))
            if (InventorySystem.GetCommodityInfo(frame, item.Index) is { Type: CommodityType.Move } info) return info;
        return null;
    }

    /// <summary>Replaces the speed bonus of the previous boots with the bonus of the current boots.</summary>
    void ChangeBoots(Frame frame, EntityRef owner, CommodityInfo? previousBoots)
    {
        var currentBoots = FindBoots(frame);
        var unit = frame.Find<CharacterData>(owner);
        if (unit == null || currentBoots == previousBoots) return;
        if (previousBoots != null) ChangeSpeed(frame, ref *unit, previousBoots, -1);
        if (currentBoots != null) ChangeSpeed(frame, ref *unit, currentBoots, 1);
    }

    void ChangeSpeed(Frame frame, ref CharacterData unit, CommodityInfo boots, int coefficient)
    {
        foreach (var bonus in boots.Datas)
            if (IsBootsSpeed(boots, bonus)) UpdateCharacterData(frame, ref unit, bonus, coefficient);
    }

    /// <summary>Adds or removes a stat bonus of a piece of equipment.</summary>
    /// <param name="coefficient">1 to add, -1 to remove</param>
    public void UpdateCharacterData(Frame frame, ref CharacterData unit, in CommodityData bonus, int coefficient)
    {
        ref var stats = ref unit.BaseStats;
        Fp change = coefficient * bonus.Value;
        switch (bonus.ValueType)
        {
            case StatsType.Health:
                Fp share = Fp.SafeDiv(stats.Health.Value, stats.Health.MaxValue) * change;
                stats.Health.MaxValue += change;
                // Because of rounding, the sum could exceed the maximum.
                stats.Health.Value = FpMath.Min(stats.Health.Value + share, stats.Health.MaxValue);
                break;
            case StatsType.MagicResistance: Change(ref stats.MagicResistance, change); break;
            case StatsType.PhysicalResistance: Change(ref stats.PhysicalResistance, change); break;
            case StatsType.Speed: Change(ref stats.Speed, change); break;
            case StatsType.HealthRegen: Change(ref stats.HealthRegen, change); break;
            case StatsType.BaseDamage: Change(ref stats.BaseDamage, change); break;
            case StatsType.Shield: Change(ref stats.Shield, change); break;
            case StatsType.MagicDamage: Change(ref stats.MagicDamage, change); break;
            case StatsType.PhysicalDamage: Change(ref stats.PhysicalDamage, change); break;
            // These stats are calculated from all slots, so the slot must have its new content before this call.
            case StatsType.AttackSpeedAddition:
                RecalculateCappedStat(frame, ref stats.AttackSpeedAddition, bonus.ValueType);
                break;
            case StatsType.CDReduction:
                RecalculateCappedStat(frame, ref stats.CDReduction, bonus.ValueType);
                break;
            case StatsType.PhysicalBloodSucking:
                RecalculateCappedStat(frame, ref stats.PhysicalBloodSucking, bonus.ValueType);
                break;
            case StatsType.MagicBloodSucking:
                RecalculateCappedStat(frame, ref stats.MagicBloodSucking, bonus.ValueType);
                break;
            case StatsType.CriticalHitProbability:
                RecalculateCappedStat(frame, ref stats.CriticalHitProbability, bonus.ValueType);
                break;
            case StatsType.CriticalHitEffect:
                RecalculateCappedStat(frame, ref stats.CriticalHitEffectMax, bonus.ValueType);
                break;
        }
    }

    static void Change(ref StatsData stat, Fp change)
    {
        stat.Value += change;
        stat.MaxValue += change;
    }

    /// <summary>Recalculates the equipment's bonuses to capped stats after the hero's own stats have changed.</summary>
    internal readonly void RecalculateCappedStats(Frame frame, ref CharacterStats stats)
    {
        RecalculateCappedStat(frame, ref stats.AttackSpeedAddition, StatsType.AttackSpeedAddition);
        RecalculateCappedStat(frame, ref stats.CDReduction, StatsType.CDReduction);
        RecalculateCappedStat(frame, ref stats.PhysicalBloodSucking, StatsType.PhysicalBloodSucking);
        RecalculateCappedStat(frame, ref stats.MagicBloodSucking, StatsType.MagicBloodSucking);
        RecalculateCappedStat(frame, ref stats.CriticalHitProbability, StatsType.CriticalHitProbability);
    }

    /// <summary>Adds the equipment's bonus to a capped stat, as far as the cap allows.</summary>
    readonly void RecalculateCappedStat(Frame frame, ref StatsData stat, StatsType type)
    {
        Fp baseValue = stat.Value - stat.EquipmentValue;
        stat.EquipmentValue = FpMath.Min(GetEquipmentValue(frame, type), stat.MaxValue - baseValue);
        stat.Value = baseValue + stat.EquipmentValue;
    }

    /// <summary>Returns the equipment's total bonus to a stat.</summary>
    public readonly Fp GetEquipmentValue(Frame frame, StatsType type)
    {
        Fp sum = 0;
        foreach (ref var item in frame.Open(Items))
        {
            if (InventorySystem.GetCommodityInfo(frame, item.Index) is not { } info) continue;
            foreach (var bonus in info.Datas)
                if (bonus.ValueType == type) sum += bonus.Value;
        }
        return sum;
    }
}
