/*
 * Checks commodities, the skills they give and the heirlooms, which are separate from the rest.
 * Run first loads all commodities into a dictionary, because the rules compare a commodity with
 * its parts, its neighbors in the shop and the other boots. Check then applies these rules to one
 * commodity at a time, and CheckSkills looks from the other side, whether each skill has a
 * commodity. The JSON nodes are read next to the loaded values so that an error can point to its
 * place in the file.
 */
using System.Reflection;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks the shop's equipment and the heirlooms.</summary>
sealed class EquipmentCheck(DataFolder data)
{
    /// <summary>
    /// The error message lists these too, so a stat added here is both accepted and offered as a
    /// choice.
    /// </summary>
    static readonly StatsType[] AllowedStats =
    [
        StatsType.Health, StatsType.HealthRegen, StatsType.PhysicalResistance, StatsType.MagicResistance,
        StatsType.Speed, StatsType.PhysicalDamage, StatsType.MagicDamage, StatsType.AttackSpeedAddition,
        StatsType.CDReduction, StatsType.PhysicalBloodSucking, StatsType.MagicBloodSucking,
        StatsType.CriticalHitProbability,
    ];

    /// <summary>
    /// Keyed by Index. Run fills it completely before Check and CheckSkills read it.
    /// </summary>
    readonly Dictionary<int, CommodityInfo> infosByIndex = [];

    public void Run()
    {
        var file = data.Read("equipment/commodities.json");
        foreach (var (name, _) in file.Fields)
            if (data.Assets.Find<CommodityInfo>("equipment/" + name) is { } info) infosByIndex[info.Index] = info;
        // The entry's name must be the commodity's Index to bring the two together. Other entries
        // are passed over.
        foreach (var (name, node) in file.Fields)
            if (int.TryParse(name, out int index) && infosByIndex.TryGetValue(index, out var info)) Check(info, node);
        CheckSkills();
        CheckHeirlooms();
    }

    void Check(CommodityInfo info, DataNode node)
    {
        // The Index encodes the place in the shop: 3204 is group 3, column 2, row 4.
        int group = info.Index / 1000;
        int column = info.Index / 100 % 10;
        int row = info.Index % 100;
        if (group is < 1 or > 4 || column is < 1 or > 3 || row == 0)
            ReportError(node, info, "Index must be 1000 x group (1 to 4) + 100 x column (1 to 3) + row");
        // Looks just one row up, so a gap of several rows gives one error, at the first row after
        // it. Row 1 has no predecessor.
        if (row > 1 && !infosByIndex.ContainsKey(info.Index - 1))
            ReportError(node, info, $"rows have no gaps; {info.Index - 1} is missing");
        if (column == 1 && info.Price > 300)
            ReportError(node["Price"], info,
                "the first column may cost 300 at most, because heroes start with no more gold");
        foreach (var bonus in info.Datas)
        {
            var dataNode = node.Find("Datas", bonus.ValueType.ToString());
            bool isAttack = bonus.ValueType is StatsType.PhysicalDamage or StatsType.MagicDamage;
            if (!AllowedStats.Contains(bonus.ValueType))
                ReportError(dataNode, info,
                    $"{bonus.ValueType} can't be used here; choose one of {string.Join(", ", AllowedStats)}");
            // Attack has the opposite sign of all other stats: -20 is a valid attack bonus, while
            // any other stat with -20 or 0 is reported.
            if (bonus.Value > 0 && isAttack)
                ReportError(dataNode, info, $"{bonus.ValueType} is stored negative: more attack is a smaller number");
            if (bonus.Value <= 0 && !isAttack) ReportError(dataNode, info, $"{bonus.ValueType} must be positive");
            if (bonus.ValueType == StatsType.Speed && info.Type != CommodityType.Move)
                ReportError(dataNode, info, "only boots can have Speed");
            // The first Speed in the dictionary is the measure for all others. First finds at
            // least the bonus being checked, since its commodity is in the dictionary too.
            if (bonus.ValueType == StatsType.Speed
                && bonus.Value != infosByIndex.Values.SelectMany(i => i.Datas)
                    .First(d => d.ValueType == StatsType.Speed).Value)
                ReportError(dataNode, info,
                    "all boots must have the same Speed, because two pairs can be sold in any order");
        }
        for (int i = 0; i < info.SynthesisIndexs.Count; i++)
        {
            int index = info.SynthesisIndexs[i];
            var dataNode = node.Find("SynthesisIndexs", i.ToString());
            if (!infosByIndex.TryGetValue(index, out var part))
                ReportError(dataNode, info, $"the part {index} doesn't exist");
            else if (index / 100 != info.Index / 100 - 1)
                ReportError(dataNode, info, $"{index} must be one column to the left in the same group");
            else
                foreach (var partStat in part.Datas)
                {
                    var newStat = info.Datas.FirstOrDefault(d => d.ValueType == partStat.ValueType);
                    // Compares absolute values because attack is negative: a part with -20 and an
                    // upgrade with -15 is a loss, as 15 < 20.
                    if (FpMath.Abs(newStat.Value) < FpMath.Abs(partStat.Value))
                        ReportError(node["Datas"], info,
                            $"an upgrade must not lower a stat, but {index} has more {partStat.ValueType}");
                }
        }
        // A part that is listed twice counts twice, so two parts of 300 need a Price of 600.
        // Missing parts count as 0, as they have their own error.
        if (info.SynthesisIndexs.Sum(part => infosByIndex.GetValueOrDefault(part)?.Price ?? 0) > info.Price)
            ReportError(node["Price"], info, "the Price must be at least the sum of the parts' prices");
        if (info.Index == 3304 && info.EquipSkills.All(s => s.EquipSkillName != EquipSkillName.DenseFog))
            ReportError(node, info, "3304 must have DenseFog, because selling 3304 removes the magic shield");
    }

    void CheckSkills()
    {
        // A lookup returns an empty sequence for an unknown key, so a skill that no commodity has
        // yields null below instead of an exception.
        var skillsByName = infosByIndex.Values.SelectMany(info => info.EquipSkills)
            .ToLookup(skill => skill.EquipSkillName);
        var file = data.Read("equipment/skills.json");
        foreach (var name in Enum.GetValues<EquipSkillName>())
        {
            // A skill without an entry in skills.json is reported at the file as a whole.
            var node = file[name.ToString()] ?? file;
            if (skillsByName[name].FirstOrDefault() is not { } skill)
                data.ReportError(node, $"no commodity has {name}; add it to the EquipSkills of one");
            else if (skill.Projectiles.Count < CountSpawns(name))
                data.ReportError(node,
                    $"{name} spawns {CountSpawns(name)} different objects; name them in Projectiles");
        }
    }

    /// <summary>
    /// Finds the rule by its name: each EquipSkillName needs a non-public instance method of the
    /// same name in EquipmentSkillRunner. Renaming one of them alone, or making the method public,
    /// leaves rule null and stops the check with an exception. Without the attribute the count is
    /// 0.
    /// </summary>
    static int CountSpawns(EquipSkillName name)
    {
        const BindingFlags flags = BindingFlags.Instance | BindingFlags.NonPublic;
        var rule = typeof(EquipmentSkillRunner).GetMethod(name.ToString(), flags)!;
        return rule.GetCustomAttribute<SpawnedObjectsAttribute>()?.Count ?? 0;
    }

    void CheckHeirlooms()
    {
        var pieces = data.Assets.All<InheritInfoAsset>().ToDictionary(piece => piece.PieceId);
        var file = data.Read("equipment/heirlooms.json");
        foreach (var type in Enum.GetValues<InheritType>())
            for (var quality = InheritQuality.Ordinary; quality <= InheritQuality.Epic; quality++)
            {
                // A type with the value 2 and a quality with the value 1 give 100 x 3 + 1 = 301.
                // The 1 added to the type makes the ids of the first type start at 100.
                int id = 100 * ((int)type + 1) + (int)quality;
                if (!pieces.ContainsKey(id))
                    data.ReportError(file, $"there is no {quality} heirloom for {type}; it would be {id}");
            }
        foreach (var (id, node) in file.Fields)
        {
            // A name that isn't a number becomes 0. If there is no piece for the number, the loop
            // has nothing to check.
            int number = int.TryParse(id, out int parsed) ? parsed : 0;
            foreach (var attribute in pieces.GetValueOrDefault(number)?.AttributeInfos ?? [])
                if (attribute.Value <= 0 || attribute.GrowthValue < 0
                    || attribute.Type == AttributeType.CriticalHitEffect)
                    data.ReportError(node,
                        $"{attribute.Type} of {id} must be positive, also for attack, and can't be CriticalHitEffect");
        }
    }

    /// <summary>
    /// A field that the commodity doesn't set has no node, so the error then points to the
    /// commodity's own entry.
    /// </summary>
    void ReportError(DataNode? node, CommodityInfo info, string fix) =>
        data.ReportError(node ?? data.Read("equipment/commodities.json")[info.Index.ToString()]!,
            $"{info.Index}: {fix}");
}
