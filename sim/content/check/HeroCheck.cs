/*
 * Compares each loaded hero with its hero.json: the loaded values are tested, and the JSON node
 * tells where to report. Check goes from the hero's description to its prototype and stops early
 * where later rules would have nothing to read. The name rule is the one that looks at other
 * heroes too, through the shared content.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks heroes as a whole: names, ratings, stats and builds.</summary>
sealed unsafe class HeroCheck(DataFolder data, Content content)
{
    /// <summary>Minimum number of heroes.</summary>
    const int MinHeroes = 21;

    public void Run()
    {
        var order = data.Read("heroes/order.json");
        if (content.Heroes.Length < MinHeroes)
            data.ReportError(order, $"matches need {MinHeroes} heroes; there are only {content.Heroes.Length}");
        foreach (var hero in content.Heroes) Check(hero, data.Read($"heroes/{hero.Folder}/hero.json"));
    }

    void Check(HeroInfo hero, DataNode node)
    {
        if (hero.HeroName.Length is 0 or > 31) ReportAt("a name must have 1 to 31 letters", "HeroName");
        // The first hero with a name keeps it, and later ones are reported, so two heroes with one
        // name give one error.
        var firstWithName = content.Heroes.First(h => h.HeroName == hero.HeroName);
        if (firstWithName != hero) ReportAt($"{firstWithName.Folder} already has this name", "HeroName");
        foreach (int mark in new[] { hero.Marks.Difficulty, hero.Marks.Damage, hero.Marks.Survival, hero.Marks.Assist })
            if (mark is < 1 or > 5) ReportAt("Marks must be from 1 to 5", "Marks");
        if (hero.Skills.Length != 4) ReportAt("a hero needs three skills and a passive", "Skills");
        if (data.Assets.Find(hero.Prototype) is not { } prototype) return;
        var unit = prototype.Find<CharacterData>();
        var inventory = prototype.Find<Inventory>();
        // The stats and the build below are read through these pointers, so the check can't go on
        // without them.
        if (unit == null || inventory == null)
        {
            ReportAt("a hero must be based on shared/hero", "Hero");
            return;
        }
        ref var stats = ref unit->BaseStats;
        if (stats.PhysicalDamage.Value >= 0)
            ReportAt("attack is stored negative: -180 hits for 180", "Hero", "CharacterData", "BaseStats",
                "PhysicalDamage");
        if (unit->LevelUpStats.BaseDamageAdd > 0)
            ReportAt("attack is stored negative: -10 adds 10 with each level", "Hero", "CharacterData", "LevelUpStats");
        if (stats.Health.Value <= 0) ReportAt("a hero needs Health", "Hero", "CharacterData", "BaseStats");
        if (stats.Speed.Value < (Fp)0.75 || stats.Speed.Value > 10)
            ReportAt("Speed must be from 0.75 to 10", "Hero", "CharacterData", "BaseStats", "Speed");
        // Collects just pieces that exist and aren't repeated. A wrong entry therefore also leaves
        // the count below MAX_ITEMS, unless there are enough others.
        var build = new HashSet<int>();
        foreach (int index in prototype.Open(inventory->Preset))
            if (data.Assets.Find<CommodityInfo>($"equipment/{index}") == null)
                ReportAt($"the shop has no {index}", "Hero", "Inventory", "Preset");
            else if (!build.Add(index))
                ReportAt($"{index} is listed twice, but bots never buy a second one", "Hero", "Inventory", "Preset");
        if (build.Count != Inventory.MAX_ITEMS)
            ReportAt($"a build needs {Inventory.MAX_ITEMS} different pieces", "Hero", "Inventory", "Preset");
        // Field is 0 as long as no kind of passive is chosen.
        if (prototype.Find<PassiveAbility>()->Passive.Field == 0)
            ReportAt("a hero needs a passive", "Hero", "PassiveAbility");

        // If hero.json doesn't contain the path, the error points to the hero as a whole.
        void ReportAt(string fix, params ReadOnlySpan<string> path) =>
            data.ReportError(node.Find(path) ?? node, $"{hero.Folder}: {fix}");
    }
}
