using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>The attributes that heirlooms give a hero.</summary>
public static class Heirlooms
{
    public const int SlotCount = 9;

    /// <summary>
    /// Returns the IDs of all heirlooms of a quality, one for each slot. An ID is 100 times the slot, plus the quality.
    /// </summary>
    /// <param name="quality">from 1, the lowest</param>
    public static int[] GetIdsOfQuality(int quality) =>
        [.. Enumerable.Range(1, SlotCount).Select(slot => 100 * slot + quality)];

    public static InheritQuality GetQuality(int id) => (InheritQuality)(id % 100);

    /// <summary>Returns the slot that an heirloom fits, from 1.</summary>
    public static int GetSlot(int id) => id / 100;

    /// <summary>Adds up the attributes of a set. Heirlooms that the player doesn't own are ignored.</summary>
    /// <returns>the level of the set: the sum of its heirlooms' levels, weighted by quality</returns>
    public static int SumAttributes(IReadOnlyList<int> ids, IReadOnlyCollection<InheritInfo> ownedHeirlooms,
        IReadOnlyDictionary<int, InheritInfoAsset> heirloomsById, out List<AttributeInfo> totals)
    {
        totals = [];
        int level = 0;
        foreach (int id in ids)
        {
            if (!heirloomsById.TryGetValue(id, out var heirloom)) continue;
            if (ownedHeirlooms.FirstOrDefault(info => info.id == id) is not { } info) continue;
            level += info.level * ((int)heirloom.Quality + 1);
            foreach (var attribute in heirloom.AttributeInfos)
                if (totals.Find(total => total.Type == attribute.Type) is { } total)
                    total.Value += attribute.GetValueAt(info.level);
                else
                    totals.Add(new() { Type = attribute.Type, Value = attribute.GetValueAt(info.level) });
        }
        return level;
    }

    /// <summary>
    /// Returns the player with all fifteen attributes set. Attributes that the heirlooms don't raise are 0.
    /// </summary>
    public static RuntimePlayer ApplyTo(RuntimePlayer player, IReadOnlyList<AttributeInfo> totals)
    {
        Fp GetTotal(AttributeType type) => totals.FirstOrDefault(t => t.Type == type)?.Value ?? 0;
        return player with
        {
            MaxHealth = GetTotal(AttributeType.MaxHealth),
            HealthRegen = GetTotal(AttributeType.HealthRegen),
            PhysicalDamage = GetTotal(AttributeType.PhysicalDamage),
            MagicDamage = GetTotal(AttributeType.MagicDamage),
            PhysicalResistance = GetTotal(AttributeType.PhysicalResistance),
            MagicResistance = GetTotal(AttributeType.MagicResistance),
            Speed = GetTotal(AttributeType.Speed),
            AttackSpeedAddition = GetTotal(AttributeType.AttackSpeedAddition),
            CDReduction = GetTotal(AttributeType.CDReduction),
            PhysicalPierceThrough = GetTotal(AttributeType.PhysicalPierceThrough),
            MagicPierceThrough = GetTotal(AttributeType.MagicPierceThrough),
            CriticalHitProbability = GetTotal(AttributeType.CriticalHitProbability),
            CriticalHitEffect = GetTotal(AttributeType.CriticalHitEffect),
            PhysicalBloodSucking = GetTotal(AttributeType.PhysicalBloodSucking),
            MagicBloodSucking = GetTotal(AttributeType.MagicBloodSucking)
        };
    }
}
