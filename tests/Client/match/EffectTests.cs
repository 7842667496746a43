using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class EffectTests : IDisposable
{
    TestMatch match = new();

    public void Dispose() => match.Dispose();

    EntityRef Fire(string prototype, FpVec2 way) =>
        new SkillObject { Owner = match.Me, Direction = way }.Spawn(match.Frame, new(AssetId.Of("heroes/dianmao/" + prototype)));

    [Fact]
    public void A_shot_is_seen_to_its_end_and_its_view_serves_the_next()
    {
        var first = Fire("skill_1", new(1, 0));
        match.Run(.1f);
        var view = (PooledEntityView)match.View(first);
        Assert.Equal((EffectKind.Shot, new Vector2(1, 0)), (view.Kind, view.Way));
        match.Frame.Destroy(first);
        match.Run(.1f);
        Assert.Equal(("out", true), (view.Player!.Sequence, view.Visible));
        match.Run(1);
        Assert.False(view.Visible);

        var second = Fire("skill_1", new(0, 1));
        var third = Fire("skill_1", new(0, 1));
        match.Run(.1f);
        Assert.Same(view, match.View(second));
        Assert.NotSame(view, match.View(third));
        Assert.Equal(new Vector2(0, 1), view.Way);
        Assert.NotEqual("out", view.Player.Sequence);
    }

    [Fact]
    public void What_a_foe_sends_out_is_as_hidden_as_he_is_before_its_first_picture()
    {
        var shot = new SkillObject { Owner = match.Foe, Direction = new(1, 0) }.Spawn(match.Frame, new(AssetId.Of("heroes/dianmao/skill_1")));
        match.Run(.05f);
        var view = match.View(shot);
        foreach (bool isHidden in (bool[])[true, false])
        {
            match.Frame.Get<CharacterData>(match.Foe).Invisible.IsInvisible = isHidden;
            view.OnBound();                                         // it serves anew
            Assert.Equal(isHidden, view.Component<FogOfWarClient>()!.invisible);
        }
    }

    [Fact]
    public void An_area_is_as_large_as_what_it_touches()
    {
        var storm = new SkillObject { Owner = match.Me }.Spawn(match.Frame, new(AssetId.Of("heroes/shuangtang/skill_3")));
        match.Run(.1f);
        var view = (PooledEntityView)match.View(storm);
        float before = view.LookScale;
        match.Run(1);
        Assert.Equal(EffectKind.Area, view.Kind);
        Assert.Equal(match.Frame.Get<PhysicsCollider2D>(storm).Radius.ToFloat(), view.LookScale * 288 / 62, .02f);
        Assert.True(view.LookScale > before);
    }

    [Fact]
    public void What_can_do_nothing_to_somebody_is_not_seen_on_him()
    {
        var tower = EntityRef.None;
        foreach (var building in match.Frame.With<TowerData>()) tower = building;
        foreach (var (prototype, nobody) in ((string, EntityRef)[])[("xianlong/ember", match.Me), ("shidun/drag", tower)])
        {
            EntityRef Send(EntityRef at) =>
                new SkillObject { Owner = match.Me, Target = at, IsOrdinaryAttack = at == match.Me }.Spawn(match.Frame, new(AssetId.Of("heroes/" + prototype)));

            var (vain, other) = (Send(nobody), Send(match.Foe));
            match.Run(.05f);
            Assert.Equal((true, true), (match.Frame.Exists(vain), match.Frame.Exists(other)));
            Assert.Equal((true, false), (EntityViews.Instance!.Find(vain) == null, EntityViews.Instance.Find(other) == null));
        }
    }

    [Fact]
    public void Frost_holds_with_ice_also_who_heals_meanwhile()
    {
        match.Dispose();
        match = new("shuangtang");
        ref var unit = ref match.Frame.Get<CharacterData>(match.Foe);
        unit.CollectAttackedHeroInfo(match.Frame, match.Me);
        match.Tell(new EventChangesHealth { Target = match.Foe, Owner = match.Foe, Amount = 1 });
        match.Run(.05f);
        (unit.PlayerState, unit.StateTime) = (PlayerState.Stunned, 1);
        match.Run(.05f);
        Assert.Contains("fx/frozen", match.View(match.Foe).Effects.Select(static effect => effect.Player!.Look.Name));
    }

    [Fact]
    public void Arcs_come_down_in_their_time()
    {
        var lob = Arc.Over(distance: 10, time: .5f, pull: 1);
        Assert.Equal((35f, -140f), (lob.Power, lob.Gravity));
        Assert.False(Arc.Over(0, 1, 1).IsFlying);

        var rocket = new SkillObject { Owner = match.Me }.Spawn(match.Frame, new(AssetId.Of("heroes/baozhu/skill_3")));
        match.Tell(new EventJumpEvent { Owner = rocket, Speed = 8, Distance = 4 });
        float highest = 0;
        for (int i = 0; i < 28; i++)
        {
            match.Run(1 / 60f);
            highest = Math.Max(highest, match.View(match.Me).Height);
        }
        Assert.Equal(1, highest, .1f);
        match.Run(.1f);
        Assert.Equal(0, match.View(match.Me).Height);
    }
}
