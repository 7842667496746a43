using Velmora.Simulation;

namespace Velmora.Sim.Tests;

public class ContentTests
{
    static readonly Content Content = Content.Load(ContentCheckTests.Data);

    static Frame NewFrame() => new MatchSetup(new MatchRules(), Content.Assets, Content.NewConfig(), 6, Seed: 1).FirstFrame();

    [Fact]
    public void Both_sides_get_the_same_half()
    {
        using var frame = NewFrame();
        var all = new List<(FpVec2 Position, int Team)>();
        foreach (var entity in frame.With<Transform2D, CharacterData>()) all.Add((frame.Get<Transform2D>(entity).Position, frame.Get<CharacterData>(entity).TeamID));
        Assert.Equal(11, all.Count);
        Assert.All(all, unit => Assert.Contains((new FpVec2(-22 - unit.Position.X, unit.Position.Y), unit.Team < 0 ? -1 : 1 - unit.Team), all));

        var nests = new List<(int, LaneType, FpVec2)>();
        foreach (var entity in frame.With<Spawner>())
            nests.Add((frame.Get<Spawner>(entity).TeamID, frame.Get<Spawner>(entity).LaneType, frame.Get<Spawner>(entity).Target));
        Assert.Contains((0, LaneType.Up, new FpVec2(-41, (Fp)7.75)), nests);
        Assert.Contains((1, LaneType.Down, new FpVec2(19, (Fp)2.25)), nests);
    }

    [Fact]
    public void Heroes_made_from_one_prototype_share_nothing()
    {
        using var frame = NewFrame();
        EntityRef first = frame.Create(Content.Heroes[9].Prototype), second = frame.Create(Content.Heroes[9].Prototype);
        frame.Open(frame.Get<Abilities>(first).Abilitys)[1].TimeControl.Cooldown = 99;
        Assert.Equal(7, frame.Open(frame.Get<Abilities>(second).Abilitys)[1].TimeControl.Cooldown);
        Assert.Equal(7, frame.Open(frame.Get<Abilities>(frame.Create(Content.Heroes[9].Prototype)).Abilitys)[1].TimeControl.Cooldown);
    }

    /// <summary>Whoever builds on another prototype keeps what he doesn't name.</summary>
    [Fact]
    public unsafe void Prototypes_build_on_each_other()
    {
        var unit = Content.Assets.Find(Content.Heroes[0].Prototype)!.Find<CharacterData>();
        Assert.Equal((UnitType.Hero, 72, 2000), (unit->Type, unit->BaseStats.PhysicalResistance.Value, unit->BaseStats.PhysicalResistance.MaxValue));
        Assert.Equal((1420, 1420), (unit->BaseStats.Health.Value, unit->BaseStats.Health.MaxValue));
    }

    [Theory]
    [InlineData(9, 0, 400, 46, 7)]         // a spear
    [InlineData(13, 0, 375, 45, 8)]        // two damages of one blow
    [InlineData(4, 0, 350, 44, 6)]         // what the banger leaves behind
    [InlineData(6, 1, 15, 3, 15)]          // a share, in percent
    public void Descriptions_show_the_numbers_of_the_rules(int hero, int skill, int value, int growth, int cooldown)
    {
        var shown = Content.Heroes[hero].Skills[skill];
        Assert.Equal((value, growth, cooldown), (shown.Value, shown.AddPerLevel, shown.Cd));
    }

    [Fact]
    public void Commodities_describe_themselves() => Assert.Equal(
        @"物理攻击+60\攻击速度+30%\暴击率+5%\<size=30>被动-破甲：\屋顶长弓破甲描述</size>\<size=30>被动-晨光：\屋顶长弓晨光描述</size>",
        Content.Assets.Find<CommodityInfo>("equipment/1303")!.Detailed);
}
