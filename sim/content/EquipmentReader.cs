/*
 * Reads the equipment data in two phases. Declare announces the prototypes in objects.json and
 * must run before the prototype reader fills them; Read runs later and builds the shop and the
 * heirlooms as assets. Read collects the skills first, because pieces of equipment refer to them
 * by name, then gives each piece its stats, skills and panel text, and ends with ReadHeirlooms.
 * Wrong entries are reported without stopping, so that one load can list many errors.
 */
using System.Globalization;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Reads equipment/: the shop's equipment, its skills and skill objects, and the heirlooms.</summary>
sealed class EquipmentReader(DataFolder data, PrototypeReader prototypes)
{
    /// <summary>An equipment skill in the data file. Pieces of equipment refer to the skill by its name.</summary>
    sealed class Skill
    {
        public string Passive { get; set; } = "";
        public Fp Cooldown { get; set; }
        public List<AssetRefEntityPrototype> Projectiles { get; set; } = [];
    }

    public void Declare()
    {
        foreach (var (name, value) in data.Read("equipment/objects.json").Fields)
            prototypes.Declare("equipment/" + name, value);
    }

    public void Read()
    {
        var skills = new Dictionary<string, Skill>();
        // IDs by passive. The first skill in the file with a passive decides: if skills numbered 3
        // and 7 share one, both get 3.
        var ids = new Dictionary<string, int>();
        foreach (var (name, value) in data.Read("equipment/skills.json").Fields)
        {
            // A skill without a rule is reported but still stored, so that equipment with this
            // skill isn't reported as well.
            if (!Enum.TryParse<EquipSkillName>(name, out var number))
                data.ReportError(value, $"there is no rule called {name}; "
                    + $"choose one of {string.Join(", ", Enum.GetNames<EquipSkillName>())}");
            var skill = AssetFill.Fill(data, new Skill(), value);
            skills[name] = skill;
            // Skills with the same passive share an ID, because only one of them has an effect.
            ids.TryAdd(skill.Passive, (int)number);
        }
        // Content.NewConfig refers to the shop by this name, so the two must match.
        var shop = data.Assets.Add("equipment/shop", new ShopInfo());
        foreach (var (index, value) in data.Read("equipment/commodities.json").Fields)
        {
            int number = int.TryParse(index, out int parsed) ? parsed : 0;      // 1000 x group + 100 x column + row
            // The integer division drops column and row: 2103 gives 2 - 1 = 1 as the value of the
            // type.
            var info = data.Assets.Add("equipment/" + index,
                new CommodityInfo { Index = number, Type = (CommodityType)(number / 1000 - 1) });
            AssetFill.Fill(data, info, value, "Datas", "EquipSkills", "IsSmallPieces");
            foreach (var (stat, amount) in value["Datas"]?.Fields ?? [])
                if (Enum.TryParse<StatsType>(stat, out var type) && amount.IsNumber)
                    info.Datas.Add(new() { ValueType = type, Value = Fp.Parse(amount.Text) });
                else
                    data.ReportError(amount, $"\"{stat}\": {amount.Text} must be a stat with a number; "
                        + $"stats are {string.Join(", ", Enum.GetNames<StatsType>())}");
            foreach (var name in value["EquipSkills"]?.Items ?? [])
            {
                if (!skills.TryGetValue(name.Text, out var skill))
                {
                    data.ReportError(name,
                        $"equipment/skills.json has no {name.Text}; it has {string.Join(", ", skills.Keys)}");
                    continue;
                }
                // The missing rule was already reported while the skills were read.
                if (!Enum.TryParse<EquipSkillName>(name.Text, out var rule)) continue;
                // SkillId is shared by skills with the same passive, but EquipSkillName stays the
                // skill's own. IsSmallPieces depends on whether the field is present, not on its
                // value.
                info.EquipSkills.Add(new()
                {
                    SkillId = ids[skill.Passive], IsUnique = true, IsSmallPieces = value["IsSmallPieces"] != null,
                    EquipSkillName = rule, Cd = new() { Cooldown = skill.Cooldown },
                    TriggerType = EquipSkillTriggerType.Passive, Projectiles = skill.Projectiles,
                });
            }
            var passives = value["EquipSkills"]?.Items.Select(s => skills.GetValueOrDefault(s.Text)?.Passive);
            info.Detailed = Describe(info, passives ?? []);
            shop.ShopInfos.Add(new(info.Id));
        }
        ReadHeirlooms();
    }

    /// <summary>
    /// Writes the text that the shop's panel parses: a line for each stat, then a heading and a description key for
    /// each passive.
    /// </summary>
    static string Describe(CommodityInfo info, IEnumerable<string?> passives)
    {
        var lines = new List<string>();
        foreach (var row in info.Datas)
            if (row.ValueType != StatsType.Speed) lines.Add(Describe(row));
        // Speed is shown as a passive, so it needs a pass of its own after the other stats. A
        // piece with only Speed 0.05 gets three lines: 移动速度+5, the heading, and 移动速度+5 again with
        // the closing tag.
        foreach (var row in info.Datas)
        {
            if (row.ValueType != StatsType.Speed) continue;
            string speed = "移动速度+" + MultiplyByHundred(row.Value);
            // Quick-buy buttons show the lines before the first passive.
            if (lines.Count == 0) lines.Add(speed);
            AddPassive("神速", speed);
        }
        foreach (string? passive in passives) AddPassive(passive, $"{info.Name}{passive}描述");
        return string.Join('\\', lines);

        // The size tag opens in the heading and closes after the text, so the two lines must stay
        // together in this order.
        void AddPassive(string? passive, string text) => lines.AddRange($"<size=30>被动-{passive}：", text + "</size>");
    }

    /// <summary>
    /// Damage bonuses are stored as negative numbers, like the damage in
    /// Spawner.InitMinionBaseStats, so -40 is shown as +40. Shares such as 0.15 are shown as 15%.
    /// Speed doesn't get here, because the caller leaves it out.
    /// </summary>
    static string Describe(CommodityData bonus) => bonus.ValueType switch
    {
        StatsType.PhysicalDamage => $"物理攻击+{-bonus.Value}",
        StatsType.MagicDamage => $"法术攻击+{-bonus.Value}",
        StatsType.Health => $"最大生命+{bonus.Value}",
        StatsType.PhysicalResistance => $"物理防御+{bonus.Value}",
        StatsType.MagicResistance => $"法术防御+{bonus.Value}",
        StatsType.HealthRegen => $"每秒回血+{bonus.Value}",
        StatsType.PhysicalBloodSucking => $"物理吸血+{MultiplyByHundred(bonus.Value)}%",
        StatsType.MagicBloodSucking => $"法术吸血+{MultiplyByHundred(bonus.Value)}%",
        StatsType.AttackSpeedAddition => $"攻击速度+{MultiplyByHundred(bonus.Value)}%",
        StatsType.CriticalHitProbability => $"暴击率+{MultiplyByHundred(bonus.Value)}%",
        StatsType.CDReduction => $"冷却缩减+{MultiplyByHundred(bonus.Value)}%",
        _ => $"{bonus.ValueType}+{bonus.Value}",
    };

    /// <summary>
    /// Rounding to one decimal hides the inexactness of fixed-point numbers: a value stored as
    /// 0.14999 still gives 15. The invariant culture keeps the decimal point the same whatever the
    /// computer's language is.
    /// </summary>
    static string MultiplyByHundred(Fp value) =>
        Math.Round(value.ToDouble() * 100, 1).ToString(CultureInfo.InvariantCulture);

    void ReadHeirlooms()
    {
        var heirlooms = data.Assets.Add("equipment/heirlooms", new InheritConfig());
        foreach (var (id, value) in data.Read("equipment/heirlooms.json").Fields)
        {
            int number = int.TryParse(id, out int parsed) ? parsed : 0;         // 100 x slot + rarity
            // For example, 302 gives 3 - 1 = 2 as the value of the type, and the remainder 2 as
            // the quality.
            var piece = data.Assets.Add("equipment/heirloom/" + id, new InheritInfoAsset
            {
                PieceId = number, Type = (InheritType)(number / 100 - 1), Quality = (InheritQuality)(number % 100),
                Title = value["Name"]?.Text ?? "",
            });
            foreach (var (name, numbers) in value["AttributeInfos"]?.Fields ?? [])
            {
                // The pattern accepts exactly two numbers: [10, 1.5] means an initial value of 10
                // and a growth of 1.5. Another entry is reported and left out, and the piece keeps
                // its other attributes.
                if (!Enum.TryParse<AttributeType>(name, out var type)
                    || numbers.Items is not [{ IsNumber: true } initialValue, { IsNumber: true } growth])
                {
                    data.ReportError(numbers, $"\"{name}\" must be one of "
                        + $"{string.Join(", ", Enum.GetNames<AttributeType>())} with [value, growth]");
                    continue;
                }
                piece.AttributeInfos.Add(new()
                {
                    Type = type, Value = Fp.Parse(initialValue.Text), GrowthValue = Fp.Parse(growth.Text)
                });
            }
            heirlooms.InheritInfos.Add(new(piece.Id));
        }
    }
}
