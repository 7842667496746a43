/*
 * Spawns skill objects and raises events directly in the frame of a TestMatch, without any input,
 * and checks how the client draws them. Views follow when the match runs, so the tests let it run
 * for a moment before they look. The checks read the views: their clip, scale, height, visibility
 * and attached effects. Where another hero is needed, the match is replaced or a second one is
 * created.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class EffectTests : IDisposable
{
    TestMatch match = new();

    public void Dispose() => match.Dispose();

    EntityRef Fire(string prototype, FpVec2 direction) =>
        new SkillObject { Owner = match.Me, Direction = direction }.Spawn(match.Frame,
            new(AssetId.Of("heroes/dianmao/" + prototype)));

    [Fact]
    public void Shot_plays_its_last_clip_before_its_view_is_reused()
    {
        var firstShot = Fire("skill_1", new(1, 0));
        match.Run(.1f);
        var view = (PooledEntityView)match.View(firstShot);
        Assert.Equal((EffectKind.Shot, new Vector2(1, 0)), (view.Kind, view.Direction));
        match.Frame.Destroy(firstShot);
        match.Run(.1f);
        // The entity is gone, but its view stays for the clip out and is hidden after that.
        Assert.Equal(("out", true), (view.ClipPlayer!.ClipName, view.Visible));
        match.Run(1);
        Assert.False(view.Visible);

        var secondShot = Fire("skill_1", new(0, 1));
        var thirdShot = Fire("skill_1", new(0, 1));
        match.Run(.1f);
        // One view is free, so the first shot takes it and the other gets a new one. Direction and
        // clip must be those of the new shot.
        Assert.Same(view, match.View(secondShot));
        Assert.NotSame(view, match.View(thirdShot));
        Assert.Equal(new Vector2(0, 1), view.Direction);
        Assert.NotEqual("out", view.ClipPlayer.ClipName);
    }

    [Fact]
    public void Shot_of_an_invisible_opponent_is_hidden_from_its_first_frame()
    {
        var shot = new SkillObject { Owner = match.Opponent, Direction = new(1, 0) }.Spawn(match.Frame,
            new(AssetId.Of("heroes/dianmao/skill_1")));
        match.Run(.05f);
        var view = match.View(shot);
        foreach (bool isHidden in (bool[])[true, false])
        {
            match.Frame.Get<CharacterData>(match.Opponent).Invisible.IsInvisible = isHidden;
            view.OnBound();                                         // as when the view is reused
            // Checked with no Run in between, so the shot cannot flash up for a frame before it is
            // hidden.
            Assert.Equal(isHidden, view.GetComponent<FogOfWarClient>()!.invisible);
        }
    }

    [Fact]
    public void Area_effect_is_as_large_as_its_collider()
    {
        var storm = new SkillObject { Owner = match.Me }.Spawn(match.Frame,
            new(AssetId.Of("heroes/shuangtang/skill_3")));
        match.Run(.1f);
        var view = (PooledEntityView)match.View(storm);
        // Read early, since the effect grows with its collider during the next second.
        float initialScale = view.LookScale;
        match.Run(1);
        Assert.Equal(EffectKind.Area, view.Kind);
        Assert.Equal(match.Frame.Get<PhysicsCollider2D>(storm).Radius.ToFloat(), view.LookScale * 288 / 62, .02f);
        Assert.True(view.LookScale > initialScale);
    }

    /// <summary>Otherwise the pictures would be drawn in the middle of a fight.</summary>
    [Fact]
    public void Pickups_are_shown_in_the_size_for_which_their_pictures_are_prepared()
    {
        foreach (string pickup in (string[])["honey_drop", "light_feather"])
        {
            var entity = new SkillObject { Owner = match.Me }.Spawn(match.Frame, new(AssetId.Of("map/" + pickup)));
            match.Run(.05f);
            var view = match.View(entity);
            Assert.Equal((view.ClipPlayer!.Puppet.Name, view.LookScale),
                PooledEntityViewUpdater.FindMapDrawing(view.Prototype!, match.App.PuppetFiles));
        }
    }

    [Fact]
    public void Effect_is_not_shown_on_units_that_it_cannot_affect()
    {
        var tower = EntityRef.None;
        foreach (var building in match.Frame.With<TowerData>()) tower = building;
        foreach (var (prototype, immuneUnit) in new[] { ("xianlong/ember", match.Me), ("shidun/drag", tower) })
        {
            var uselessEffect = Send(prototype, immuneUnit);
            var usefulEffect = Send(prototype, match.Opponent);
            match.Run(.05f);
            // Both exist in the simulation, so a missing view means that the client left the
            // effect out.
            Assert.Equal((true, true), (match.Frame.Exists(uselessEffect), match.Frame.Exists(usefulEffect)));
            Assert.Null(EntityViews.Instance!.Find(uselessEffect));
            Assert.NotNull(EntityViews.Instance.Find(usefulEffect));
        }

        EntityRef Send(string prototype, EntityRef target)
        {
            // Counts as an ordinary attack on the own hero and as a skill on the other targets.
            var effect = new SkillObject
                { Owner = match.Me, Target = target, IsOrdinaryAttack = target == match.Me };
            return effect.Spawn(match.Frame, new(AssetId.Of("heroes/" + prototype)));
        }
    }

    [Fact]
    public void Hero_stunned_by_frost_is_shown_in_ice_even_while_it_heals()
    {
        match.Dispose();
        match = new("shuangtang");
        ref var unit = ref match.Frame.Get<CharacterData>(match.Opponent);
        // Attack first, heal second: the heal is then the latest event when the stun begins and
        // must not hide the frost.
        unit.CollectAttackedHeroInfo(match.Frame, match.Me);
        match.RaiseEvent(new EventChangesHealth { Target = match.Opponent, Owner = match.Opponent, Amount = 1 });
        match.Run(.05f);
        unit.PlayerState = PlayerState.Stunned;
        unit.StateTime = 1;
        match.Run(.05f);
        var effects = match.View(match.Opponent).Effects;
        Assert.Contains("fx/frozen", effects.Select(static effect => effect.ClipPlayer!.Puppet.Name));
    }

    [Fact]
    public void Effect_on_a_hero_grows_evenly_while_the_hero_changes_its_form()
    {
        // Hides the field of the same name; Dispose still ends the match in the field.
        using var match = new TestMatch("rongrong");
        var effect = PooledEntityViewUpdater.Instance!.ShowEffect("slow", match.View(match.Me));
        match.RaiseEvent(new EventPlayCompositeAnimation
        {
            Owner = match.Me, Type = AbilityType.Skill_3, State = CompositeAnimationState.Start,
            AnimationTime = Fp.Half
        });
        float lastSize = effect.ShownSize, largestStep = 1;
        for (int frame = 0; frame < 60; frame++)
        {
            match.Frame.Get<CharacterData>(match.Me).IsSecondForm = frame >= 30;
            match.Run(1 / 60f);
            // Ratio to the previous frame. Growing by half in a single frame would give 1.5 and
            // fail against the limit of 1.2.
            largestStep = Math.Max(largestStep, effect.ShownSize / lastSize);
            lastSize = effect.ShownSize;
        }
        Assert.Equal(match.View(match.Me).LookScale, lastSize, .01f);
        // Makes sure that the hero did grow, as an unchanged size would pass the check of the
        // steps.
        Assert.InRange(lastSize, EntityView.HeroScale * 1.5f, 1);
        Assert.InRange(largestStep, 1, 1.2f);
    }

    [Fact]
    public void Arc_comes_down_in_the_given_time()
    {
        var arc = Arc.CreateThrow(distance: 10, time: .5f, gravityFactor: 1);
        // A power of 35 and a gravity of -140 bring the height back to zero after .5 seconds: 35 *
        // .5 - 140 / 2 * .25 = 17.5 - 17.5.
        Assert.Equal((35f, -140f), (arc.Power, arc.Gravity));
        Assert.False(Arc.CreateThrow(0, 1, 1).IsFlying);

        var rocket = new SkillObject { Owner = match.Me }.Spawn(match.Frame, new(AssetId.Of("heroes/baozhu/skill_3")));
        match.RaiseEvent(new EventJumpEvent { Owner = rocket, Speed = 8, Distance = 4 });
        float maxHeight = 0;
        // Distance 4 at speed 8 takes .5 seconds. 28 frames are about .47, so the hero is still in
        // the air, and the .1 seconds after them bring it down.
        for (int i = 0; i < 28; i++)
        {
            match.Run(1 / 60f);
            maxHeight = Math.Max(maxHeight, match.View(match.Me).Height);
        }
        Assert.Equal(1, maxHeight, .1f);
        match.Run(.1f);
        Assert.Equal(0, match.View(match.Me).Height);
    }
}
