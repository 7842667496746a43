/*
 * Turns a list of heirloom ids into one level and a list of attribute sums, and puts such sums on
 * a player. GetInheritPageInfo looks each id up twice: among the game's pieces for quality and
 * attributes, and among the player's own for the level reached. Wear then takes the sums and
 * returns a changed copy of the player.
 */
using Velmora.Simulation;
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>What a set of heirlooms is worth: its level, and what it adds to the hero who wears it.</summary>
public static class GearPage
{
    /// <summary>
    /// Built once from the game's assets; two assets with the same PieceId would make this throw.
    /// </summary>
    static readonly Dictionary<int, InheritInfoAsset> pieces = GameData.Content.Assets.All<InheritInfoAsset>().ToDictionary(piece => piece.PieceId);

    /// <summary>
    /// Returns null for an id that no asset has.
    /// </summary>
    public static InheritInfoAsset? Piece(int id) => pieces.GetValueOrDefault(id);

    /// <summary>Better pieces count more. Places without a piece that the player owns add nothing.</summary>
    public static int GetInheritPageInfo(IReadOnlyList<int> ids, out List<AttributeInfo> totals)
    {
        totals = [];
        int level = 0;
        foreach (int id in ids)
        {
            if (Piece(id) is not { } piece || UserManager.Instance.inheritInfos.Find(own => own.id == id) is not { } own) continue;
            // A piece at level 4 whose quality has the value 2 adds 4 * (2 + 1) = 12. The + 1 lets
            // the lowest quality count too if its value is 0.
            level += own.level * ((int)piece.Quality + 1);
            // Each type gets one entry in the totals. It is a new object, so that later additions
            // don't change the piece's own data.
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
        // The sums replace the player's earlier values of these attributes; they aren't added to
        // them.
        return player with
        {
            MaxHealth = Of(AttributeType.MaxHealth), HealthRegen = Of(AttributeType.HealthRegen), PhysicalDamage = Of(AttributeType.PhysicalDamage),
            MagicDamage = Of(AttributeType.MagicDamage), PhysicalResistance = Of(AttributeType.PhysicalResistance), MagicResistance = Of(AttributeType.MagicResistance),
            Speed = Of(AttributeType.Speed), AttackSpeedAddition = Of(AttributeType.AttackSpeedAddition), CDReduction = Of(AttributeType.CDReduction),
            PhysicalPierceThrough = Of(AttributeType.PhysicalPierceThrough), MagicPierceThrough = Of(AttributeType.MagicPierceThrough),
            CriticalHitProbability = Of(AttributeType.CriticalHitProbability), CriticalHitEffect = Of(AttributeType.CriticalHitEffect),
            PhysicalBloodSucking = Of(AttributeType.PhysicalBloodSucking), MagicBloodSucking = Of(AttributeType.MagicBloodSucking)
        };
    }
}
