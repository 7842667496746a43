/*
 * Turns the hero folders into HeroInfo assets, player records and prototypes, and links them by
 * id. Declare fills the shared list of heroes that ReadFirstMatches and Finish walk, so it has to
 * run first. ReadFirstMatches translates folder names into positions in that list and marks the
 * heroes that can't be drawn. Finish has to wait until the prototypes have their components,
 * because it writes links and bot timing into them and copies cooldowns and numbers out of them
 * for the skill descriptions. Mistakes found here go to data.ReportError, and reading goes on with
 * a skip or a fallback.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Reads heroes/: a folder for each hero, and the list that gives their order.</summary>
sealed unsafe class HeroReader(DataFolder data, PrototypeReader prototypes)
{
    /// <summary>
    /// A hero's position in this list equals its Index. The data node is kept because Finish needs
    /// it to look up a skill's Number and to place errors.
    /// </summary>
    readonly List<(HeroInfo Hero, DataNode Data)> heroes = [];

    /// <summary>
    /// Builds a new array on each access, in the order of Index.
    /// </summary>
    public HeroInfo[] Heroes => [.. heroes.Select(h => h.Hero)];

    public void Declare()
    {
        foreach (var name in data.Read("heroes/order.json").Items)
        {
            string folder = "heroes/" + name.Text;
            if (!data.Has(folder + "/hero.json"))
            {
                data.ReportError(name,
                    $"data/{folder}/hero.json is missing; create it or remove \"{name.Text}\" from the list");
                // A skipped folder takes no number: if the second of three folders is missing, the
                // third hero gets Index 1.
                continue;
            }
            var file = data.Read(folder + "/hero.json");
            var hero = data.Assets.Add(folder + "/info", new HeroInfo { Index = heroes.Count, Folder = name.Text });
            // Has to come before the lines below, which use HeroName and Skins from the file.
            // "Hero" and "Objects" are named here because this method handles them itself.
            AssetFill.Fill(data, hero, file, "Hero", "Objects");
            var player = data.Assets.Add(folder + "/player",
                new PlayerInfo { HeroName = hero.HeroName, Nickname = hero.HeroName });
            hero.Player = new(player.Id);
            heroes.Add((hero, file));
            if (file["Hero"] is not { } unit)
                data.ReportError(file, "a hero file needs \"Hero\": { … }, the hero's prototype");
            else
            {
                hero.Prototype = new(prototypes.Declare(folder, unit).Id);
                // Each skin gets its own prototype from the same data as the plain hero. A folder
                // heroes/x with two skins gives heroes/x, heroes/x_1 and heroes/x_2.
                for (int i = 0; i < hero.Skins.Length; i++)
                    hero.Skins[i].Prototype = new(prototypes.Declare($"{folder}_{i + 1}", unit).Id);
            }
            foreach (var (objectName, value) in file["Objects"]?.Fields ?? [])
                prototypes.Declare($"{folder}/{objectName}", value);
        }
    }

    /// <summary>
    /// Reads <see cref="FirstMatches"/>. The file names heroes by their folders instead of their numbers.
    /// </summary>
    public void ReadFirstMatches()
    {
        var file = data.Read(FirstMatches.File + ".json");
        var firstMatches = data.Assets.Add(FirstMatches.File, new FirstMatches
        {
            Learner = ReadHero("Learner"), Opponent = ReadHero("Opponent"), Friends = ReadHeroes("Friends"),
            Foes = ReadHeroes("Foes"), Later = ReadHeroes("Later"), NotDrawn = ReadHeroes("NotDrawn")
        });
        foreach (var hero in Heroes) hero.CanBeRandom = firstMatches.CanBeRandom(hero.Index);

        int ReadHero(string name) => file[name] is { } node ? GetHeroIndex(node) : ReportMissing(name);
        int[] ReadHeroes(string name) => file[name] is { } heroNames ? [.. heroNames.Items.Select(GetHeroIndex)]
            : [ReportMissing(name)];

        // Lets reading go on with hero 0, the same fallback that GetHeroIndex uses for an unknown
        // folder.
        int ReportMissing(string name)
        {
            data.ReportError(file, $"{name} is missing");
            return 0;
        }

        int GetHeroIndex(DataNode node)
        {
            // The position found is also the hero's Index, since Declare numbers the heroes as it
            // adds them.
            int hero = heroes.FindIndex(hero => hero.Hero.Folder == node.Text);
            if (hero < 0) data.ReportError(node, $"there is no hero {node.Text}; heroes/order.json lists them all");
            return Math.Max(hero, 0);
        }
    }

    /// <summary>Sets everything that is derived from the finished prototypes.</summary>
    /// <param name="firstGank">seconds until the first hero's bot checks whether to hunt enemies or retreat</param>
    /// <param name="gankStep">additional seconds for each further hero</param>
    /// <param name="gankTime">seconds between two of these checks</param>
    public void Finish(Fp firstGank, Fp gankStep, Fp gankTime)
    {
        var damages = data.Assets.Add("heroes/damages", new AiHeroConfig { Heros = [.. Heroes.Select(DamageOf)] });
        foreach (var (hero, file) in heroes)
        {
            // Skins have prototypes of their own, so each one needs the same links and bot values
            // as the plain hero.
            foreach (var id in hero.Skins.Select(skin => skin.Prototype).Prepend(hero.Prototype))
            {
                if (data.Assets.Find(id) is not { } prototype) continue;
                var unit = prototype.Find<CharacterData>();
                if (unit != null) unit->AssetRefPrototype = id;
                var player = prototype.Find<PlayerData>();
                if (player != null) player->Info = hero.Player;
                var bot = prototype.Find<AiConfig>();
                if (bot == null) continue;
                string role = hero.Role.ToString().TrimEnd('s');        // bots.json says "Warrior" and "Assassin"
                bot->AiHeroConfig = new(damages.Id);
                bot->GankTime = gankTime;
                // Spreads the first checks over time: with firstGank 10 and gankStep 0.5, the hero
                // with Index 3 starts at 11.5 seconds.
                bot->GankTimed = firstGank + gankStep * hero.Index;
                bot->BlackboardInitializer = new(AssetId.Of(BotReader.GetAssetName(role)));
            }
            // The limit of 3 leaves out the passive. Adding i to Skill_1 relies on consecutive
            // enum values, and entry i of the file must describe the same skill as hero.Skills[i].
            for (int i = 0; i < Math.Min(3, hero.Skills.Length); i++)
                SetDescriptionValues(hero, hero.Skills[i], AbilityType.Skill_1 + i, file["Skills"]!.Items[i]);
        }
    }

    static AiHeroConfig.Hero DamageOf(HeroInfo hero) => new()
    {
        Name = hero.HeroName, DamageAttack = hero.BotDamage.DamageAttack, DamageSkill1 = hero.BotDamage.DamageSkill1,
        DamageSkill2 = hero.BotDamage.DamageSkill2, DamageSkill3 = hero.BotDamage.DamageSkill3,
    };

    /// <summary>
    /// Looks only at the prototype without a skin, and there at the first ability of the given
    /// type. Without such an ability, the skill keeps its zero values.
    /// </summary>
    void SetDescriptionValues(HeroInfo hero, SkillInfo skill, AbilityType type, DataNode node)
    {
        if (data.Assets.Find(hero.Prototype) is not { } unit) return;
        var abilities = unit.Find<Abilities>();
        if (abilities == null) return;
        foreach (ref var ability in unit.Open(abilities->Abilitys))
        {
            if (ability.Type != type) continue;
            skill.Cd = ability.TimeControl.Cooldown;
            skill.CdAddPerLevel = ability.TimeControl.AddPerLevel;
            // Number takes precedence over the ability's projectile, for skills whose damage,
            // healing or shield sits on another object.
            var objectId = skill.Number.Length > 0
                ? new(data.Resolve(skill.Number, typeof(EntityPrototype), node["Number"]!))
                : ability.ProjectilePrototype;
            if (data.Assets.Find(objectId) is { } skillObject && !FindNumber(skillObject, skill))
                data.ReportError(node,
                    $"{skillObject} has no number to show; set \"Number\" to an object of the skill that has one");
            return;
        }
    }

    /// <summary>
    /// Finds the number to show: the first damage, healing or shield, or else the first other stat. Damage of the same
    /// type is added up.
    /// </summary>
    static bool FindNumber(EntityPrototype prototype, SkillInfo skill)
    {
        var item = prototype.Find<ItemData>();
        if (item == null) return false;
        StatsEffect? shownEffect = null;
        foreach (ref var effect in prototype.Open(item->Active))
        {
            if (effect.Field != EffectData.STATS) continue;
            ref var stats = ref effect.Stats;
            bool isMain = stats.Type is StatsType.Health or StatsType.Shield;
            bool hasMain = shownEffect is { Type: StatsType.Health or StatsType.Shield };
            // An effect gets past this block if it is the first stat effect, or if it is health or
            // shield and the shown one is neither. For example, another stat with 0.3, then health
            // -100 and health -50 of one damage type make the number 30, then 100, then 150.
            if (shownEffect is { } shownStats && (hasMain || !isMain))
            {
                if (stats.Type != shownStats.Type || stats.DamageType != shownStats.DamageType
                    || shownStats.Type != StatsType.Health) continue;
                skill.Value += FpMath.Abs(stats.Value);
                skill.AddPerLevel += FpMath.Abs(stats.AddPerLevel);
                continue;
            }
            shownEffect = stats;
            // Values up to 1 count as shares and are shown as percentages. The base value decides
            // for the growth too, so both have the same unit: 0.25 with growth 0.05 becomes 25 and
            // 5, while 60 with growth 0.5 stays as it is.
            bool isPercent = FpMath.Abs(stats.Value) <= 1;
            skill.Value = ToDisplayed(stats.Value, isPercent);
            skill.AddPerLevel = ToDisplayed(stats.AddPerLevel, isPercent);
            ref var bonus = ref stats.AttributeBonus;
            skill.AttributeBonusType = bonus.Field switch
            {
                AttributeBonus.PHYSICAL => AttributeBonusType.Physical,
                AttributeBonus.MAGIC => AttributeBonusType.Magic,
                AttributeBonus.PHYSICALMAGIC => AttributeBonusType.PhysicalMagic,
                _ => AttributeBonusType.None,
            };
            // Unlike Value, the shares keep their sign, because CalculateNumber subtracts the
            // bonus: share 0.5 of attack -200 is -100, which raises a number of 300 to 400.
            skill.AttributeBonusValue = bonus.Field switch
            {
                AttributeBonus.PHYSICAL => bonus.Physical.Value,
                AttributeBonus.MAGIC => bonus.Magic.Value,
                AttributeBonus.PHYSICALMAGIC => bonus.PhysicalMagic.PhysicalValue,
                _ => 0,
            };
            skill.AttributeBonusValue2 =
                bonus.Field == AttributeBonus.PHYSICALMAGIC ? bonus.PhysicalMagic.MagicValue : 0;
        }
        return shownEffect != null;
    }

    /// <summary>
    /// Drops the sign, so damage and healing both show as positive numbers. Only percentages are
    /// rounded: -0.256 becomes 26.
    /// </summary>
    static Fp ToDisplayed(Fp value, bool isPercent) =>
        isPercent ? (FpMath.Abs(value) * 100).RoundToInt : FpMath.Abs(value);
}
