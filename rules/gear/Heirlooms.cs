using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Rules;

/// <summary>What heirlooms add to the hero who wears them.</summary>
public static class Heirlooms
{
    public const int Places = 9;

    /// <summary>One for each place: a piece's number says where it stands, and how fine it is.</summary>
    /// <param name="quality">from 1, the plainest</param>
    public static int[] OfQuality(int quality) => [.. Enumerable.Range(1, Places).Select(place => 100 * place + quality)];

    /// <summary>Better pieces count more. Places without a piece that the player owns add nothing.</summary>
    /// <returns>the level of the set</returns>
    public static int Sum(IReadOnlyList<int> ids, IReadOnlyCollection<InheritInfo> owned,
        IReadOnlyDictionary<int, InheritInfoAsset> pieces, out List<AttributeInfo> totals)
    {
        totals = [];
        int level = 0;
        foreach (int id in ids)
        {
            if (!pieces.TryGetValue(id, out var piece) || owned.FirstOrDefault(own => own.id == id) is not { } own) continue;
            level += own.level * ((int)piece.Quality + 1);
            foreach (var adds in piece.AttributeInfos)
                if (totals.Find(t => t.Type == adds.Type) is { } total) total.Value += adds.At(own.level);
                else totals.Add(new() { Type = adds.Type, Value = adds.At(own.level) });
        }
        return level;
    }

    /// <summary>All fifteen: what the set doesn't give is 0.</summary>
    public static RuntimePlayer Wear(RuntimePlayer player, IReadOnlyList<AttributeInfo> totals)
    {
        Fp Of(AttributeType type) => totals.FirstOrDefault(t => t.Type == type)?.Value ?? 0;
        return player with
        {
            MaxHealth = Of(AttributeType.MaxHealth), HealthRegen = Of(AttributeType.HealthRegen), PhysicalDamage = Of(AttributeType.PhysicalDamage),
            MagicDamage = Of(AttributeType.MagicDamage), PhysicalResistance = Of(AttributeType.PhysicalResistance),
            MagicResistance = Of(AttributeType.MagicResistance),
            Speed = Of(AttributeType.Speed), AttackSpeedAddition = Of(AttributeType.AttackSpeedAddition), CDReduction = Of(AttributeType.CDReduction),
            PhysicalPierceThrough = Of(AttributeType.PhysicalPierceThrough), MagicPierceThrough = Of(AttributeType.MagicPierceThrough),
            CriticalHitProbability = Of(AttributeType.CriticalHitProbability), CriticalHitEffect = Of(AttributeType.CriticalHitEffect),
            PhysicalBloodSucking = Of(AttributeType.PhysicalBloodSucking), MagicBloodSucking = Of(AttributeType.MagicBloodSucking)
        };
    }
}
