/*
 * Checks what comes out of loading the game's data: the symmetry of the map, the independence of
 * heroes made from one prototype, inherited values, and the numbers and texts of descriptions.
 * Expected hero numbers come straight from hero.json through ReadHero and GetNumber, so retuning a
 * hero in its file doesn't break these tests. The loaded content is shared with other tests, so
 * changes go only into frames from NewFrame, which the caller disposes.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public class ContentTests
{
    static readonly Content Content = GameContent.Content;

    static Frame NewFrame() =>
        new MatchSetup(new MatchRules(), Content.Assets, Content.NewConfig(), 6, Seed: 1).FirstFrame();

    [Fact]
    public void Both_halves_of_the_map_mirror_each_other()
    {
        using var frame = NewFrame();
        var units = new List<(FpVec2 Position, int Team)>();
        foreach (var entity in frame.With<Transform2D, CharacterData>())
            units.Add((frame.Get<Transform2D>(entity).Position, frame.Get<CharacterData>(entity).TeamID));
        foreach (var entity in frame.With<Transform2D, Spawner>())
            units.Add((frame.Get<Transform2D>(entity).Position, frame.Get<Spawner>(entity).TeamID));
        Assert.Equal(3 + 3 + 4 + 5, units.Count);   // buildings, and the spawners of minions and creatures
        Assert.All(units, unit =>
        {
            // The mirror axis is x = -11: a unit at x = -41 needs a partner at -22 + 41 = 19 with
            // the same y. Teams 0 and 1 swap, while a negative team stays -1.
            var mirrored = new FpVec2(-22 - unit.Position.X, unit.Position.Y);
            int otherTeam = unit.Team < 0 ? -1 : 1 - unit.Team;
            Assert.Contains((mirrored, otherTeam), units);
        });

        var lanes = new List<(int, LaneType, FpVec2)>();
        foreach (var entity in frame.With<Spawner>())
        {
            var spawner = frame.Get<Spawner>(entity);
            lanes.Add((spawner.TeamID, spawner.LaneType, spawner.Target));
        }
        Assert.Contains((0, LaneType.Up, new FpVec2(-41, (Fp)7.75)), lanes);
        Assert.Contains((1, LaneType.Down, new FpVec2(19, (Fp)2.25)), lanes);
    }

    [Fact]
    public void Heroes_with_the_same_prototype_share_no_data()
    {
        using var frame = NewFrame();
        var prototype = Content.Heroes[9].Prototype;
        var first = frame.Create(prototype);
        var second = frame.Create(prototype);
        // CooldownOf returns a reference, so this writes into the first hero's own list. The third
        // hero is created after the write to show that the prototype didn't change either.
        CooldownOf(first) = 99;
        Assert.NotEqual(99, CooldownOf(second));
        var third = frame.Create(prototype);
        Assert.NotEqual(99, CooldownOf(third));

        ref Fp CooldownOf(EntityRef hero) =>
            ref frame.Open(frame.Get<Abilities>(hero).Abilitys)[1].TimeControl.Cooldown;
    }

    [Fact]
    public unsafe void Prototype_inherits_the_values_that_it_doesnt_set()
    {
        var unit = Content.Assets.Find(Content.Heroes[0].Prototype)!.Find<CharacterData>();
        ref var stats = ref unit->BaseStats;
        Fp GetOwnValue(string stat) => GetNumber(ReadHero(0), "Hero", "CharacterData", "BaseStats", stat, "Value");
        // The resistance must equal the one in the hero's file, while the maximum of 2000 is
        // expected from inheritance.
        Assert.Equal((UnitType.Hero, GetOwnValue("PhysicalResistance"), 2000),
            (unit->Type, stats.PhysicalResistance.Value, stats.PhysicalResistance.MaxValue));
        Assert.Equal((GetOwnValue("Health"), stats.Health.Value), (stats.Health.Value, stats.Health.MaxValue));
    }

    [Theory]
    [InlineData(9, 0, "skill_1", 1, 0)]        // a spear
    [InlineData(13, 0, "skill_1", 1, 1, 2)]    // two types of damage in one hit
    [InlineData(4, 0, "bang", 1, 0)]           // the object that the firecracker leaves behind
    [InlineData(6, 1, "skill_2", 100, 0)]      // a share, in percent
    public void Skill_descriptions_show_the_numbers_from_the_data(int hero, int skill, string objectName, int factor,
        params int[] effects)
    {
        var data = ReadHero(hero);
        // Values can be negative in the data, hence Abs. For hero 13 effects 1 and 2 are added up;
        // for hero 6 the factor 100 turns a share into percent.
        Fp Sum(string name)
        {
            Fp sum = 0;
            foreach (int i in effects)
                sum += FpMath.Abs(GetNumber(data, "Objects", objectName, "ItemData", "Active", $"{i}", "STATS", name));
            return factor * sum;
        }
        var description = Content.Heroes[hero].Skills[skill];
        Assert.Equal((Sum("Value").RoundToInt, Sum("AddPerLevel").RoundToInt),
            (description.Value.RoundToInt, description.AddPerLevel.RoundToInt));
        // Skill 0 has its cooldown in entry 1 of Abilitys, so the index is shifted by one.
        Assert.Equal(GetNumber(data, "Hero", "Abilities", "Abilitys", $"{skill + 1}", "TimeControl", "Cooldown"),
            description.Cd);
    }

    static DataNode ReadHero(int hero)
    {
        string path = $"heroes/{Content.Heroes[hero].Folder}/hero.json";
        return DataNode.Parse(path, File.ReadAllBytes(Path.Combine(ContentCheckTests.DataRoot, path)));
    }

    /// <summary>
    /// A path that isn't in the data gives 0, so an effect without the named field adds nothing to
    /// a sum.
    /// </summary>
    static Fp GetNumber(DataNode data, params string[] path) => data.Find(path) is { } value ? Fp.Parse(value.Text) : 0;

    /// <summary>
    /// The string is verbatim: its backslashes are characters of the text, not escapes.
    /// </summary>
    [Fact]
    public void Equipment_description_lists_stats_and_passives() => Assert.Equal(
        @"物理攻击+60\攻击速度+30%\暴击率+5%\<size=30>被动-破甲：\屋顶长弓破甲描述</size>\<size=30>被动-晨光：\屋顶长弓晨光描述</size>",
        Content.Assets.Find<CommodityInfo>("equipment/1303")!.Detailed);
}
