using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero's equipment: six slots and what their commodities add to his stats.</summary>
public unsafe partial struct Inventory
{
    /// <summary>The index that an empty slot holds.</summary>
    public const int Empty = -1;

    /// <summary>The commodity whose skill keeps up the magic shield.</summary>
    const int FogCape = 3304;

    public void OnInit(Frame frame)
    {
        foreach (ref var item in frame.Open(Items)) frame.Free(ref item.AbilityCds);
        frame.Free(ref Items);
        Items = frame.NewList<Commodity>(MAX_ITEMS);
        for (int i = 0; i < MAX_ITEMS; i++)
            frame.Open(Items).Add(new() { Index = Empty, AbilityCds = frame.NewList<CooldownBehavior>() });
        SufferDamages = frame.NewList<DamageInfo>();
        CauseDamageFrameNumber = frame.NewList<int>();
        ColdIronTargetInfos = frame.NewList<ColdIronTargetInfo>();
    }

    /// <summary>Puts a commodity into the first empty slot.</summary>
    public void Add(Frame frame, EntityRef owner, int commodityIndex)
    {
        var items = frame.Open(Items);
        int slot = InventorySystem.IndexOf(items, Empty);
        if (slot < 0 || InventorySystem.GetCommodityInfo(frame, commodityIndex) is not { } info) return;
        var boots = Boots(frame);
        items[slot].Index = commodityIndex;
        var timers = frame.Open(items[slot].AbilityCds);
        timers.Clear();
        foreach (var skill in info.EquipSkills) timers.Add(skill.Cd);
        Apply(frame, owner, info);
        ChangeBoots(frame, owner, boots);
        frame.Events.InventoryAction(owner, commodityIndex, InventoryActionType.Purchase);
    }

    public void Drop(Frame frame, EntityRef owner, int slot)
    {
        var items = frame.Open(Items);
        if ((uint)slot >= (uint)items.Count || InventorySystem.GetCommodityInfo(frame, items[slot].Index) is not { } info) return;
        frame.Events.InventoryAction(owner, slot, InventoryActionType.Sell);
        var boots = Boots(frame);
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
        foreach (var row in info.Datas)
            if (!IsBootsSpeed(info, row)) UpdateCharacterData(frame, ref *unit, row, coefficient);
    }

    static bool IsBootsSpeed(CommodityInfo info, in CommodityData row) =>
        info.Type == CommodityType.Move && row.ValueType == StatsType.Speed;

    /// <summary>The boots that count: of several pairs only the first.</summary>
    readonly CommodityInfo? Boots(Frame frame)
    {
        foreach (ref var item in frame.Open(Items))
            if (InventorySystem.GetCommodityInfo(frame, item.Index) is { Type: CommodityType.Move } info) return info;
        return null;
    }

    /// <summary>Takes off the speed of the boots that counted before, and puts on that of those that count now.</summary>
    void ChangeBoots(Frame frame, EntityRef owner, CommodityInfo? before)
    {
        var now = Boots(frame);
        var unit = frame.Find<CharacterData>(owner);
        if (unit == null || now == before) return;
        if (before != null) ChangeSpeed(frame, ref *unit, before, -1);
        if (now != null) ChangeSpeed(frame, ref *unit, now, 1);
    }

    void ChangeSpeed(Frame frame, ref CharacterData unit, CommodityInfo boots, int coefficient)
    {
        foreach (var row in boots.Datas)
            if (IsBootsSpeed(boots, row)) UpdateCharacterData(frame, ref unit, row, coefficient);
    }

    /// <summary>Grants (1) or withdraws (-1) one row of a commodity.</summary>
    public void UpdateCharacterData(Frame frame, ref CharacterData unit, in CommodityData row, int coefficient)
    {
        ref var stats = ref unit.BaseStats;
        Fp change = coefficient * row.Value;
        switch (row.ValueType)
        {
            case StatsType.Health:
                Fp share = Fp.SafeDiv(stats.Health.Value, stats.Health.MaxValue) * change;
                stats.Health.MaxValue += change;
                stats.Health.Value = FpMath.Min(stats.Health.Value + share, stats.Health.MaxValue);        // the share is rounded
                break;
            case StatsType.MagicResistance: Change(ref stats.MagicResistance, change); break;
            case StatsType.PhysicalResistance: Change(ref stats.PhysicalResistance, change); break;
            case StatsType.Speed: Change(ref stats.Speed, change); break;
            case StatsType.HealthRegen: Change(ref stats.HealthRegen, change); break;
            case StatsType.BaseDamage: Change(ref stats.BaseDamage, change); break;
            case StatsType.Shield: Change(ref stats.Shield, change); break;
            case StatsType.MagicDamage: Change(ref stats.MagicDamage, change); break;
            case StatsType.PhysicalDamage: Change(ref stats.PhysicalDamage, change); break;
            case StatsType.AttackSpeedAddition: Refit(frame, ref stats.AttackSpeedAddition, row.ValueType); break;
            case StatsType.CDReduction: Refit(frame, ref stats.CDReduction, row.ValueType); break;
            case StatsType.PhysicalBloodSucking: Refit(frame, ref stats.PhysicalBloodSucking, row.ValueType); break;
            case StatsType.MagicBloodSucking: Refit(frame, ref stats.MagicBloodSucking, row.ValueType); break;
            case StatsType.CriticalHitProbability: Refit(frame, ref stats.CriticalHitProbability, row.ValueType); break;
            case StatsType.CriticalHitEffect: Refit(frame, ref stats.CriticalHitEffectMax, row.ValueType); break;
        }
    }

    static void Change(ref StatsData stat, Fp change)
    {
        stat.Value += change;
        stat.MaxValue += change;
    }

    /// <summary>The hero's own stats have changed, and with them how much of his equipment fits under a cap.</summary>
    internal readonly void Refit(Frame frame, ref CharacterStats stats)
    {
        Refit(frame, ref stats.AttackSpeedAddition, StatsType.AttackSpeedAddition);
        Refit(frame, ref stats.CDReduction, StatsType.CDReduction);
        Refit(frame, ref stats.PhysicalBloodSucking, StatsType.PhysicalBloodSucking);
        Refit(frame, ref stats.MagicBloodSucking, StatsType.MagicBloodSucking);
        Refit(frame, ref stats.CriticalHitProbability, StatsType.CriticalHitProbability);
    }

    /// <summary>A capped stat takes as much of the whole equipment as fits under its cap.</summary>
    readonly void Refit(Frame frame, ref StatsData stat, StatsType type)
    {
        Fp bare = stat.Value - stat.EquipmentValue;
        stat.EquipmentValue = FpMath.Min(GetEquipmentValue(frame, type), stat.MaxValue - bare);
        stat.Value = bare + stat.EquipmentValue;
    }

    /// <summary>What all commodities add to a stat together.</summary>
    public readonly Fp GetEquipmentValue(Frame frame, StatsType type)
    {
        Fp sum = 0;
        foreach (ref var item in frame.Open(Items))
        {
            if (InventorySystem.GetCommodityInfo(frame, item.Index) is not { } info) continue;
            foreach (var row in info.Datas)
                if (row.ValueType == type) sum += row.Value;
        }
        return sum;
    }
}
