/*
 * Checks how the views of skill objects move, look and sound, by running a match and reading the
 * resulting views. Fire spawns an object in the simulation frame and returns its view. FireWith
 * does the same with a view that has already served another shot and carries a given component,
 * while GetTrail finds the loose pieces that effects leave behind. Fire itself runs the match for
 * .05 s, which counts towards the times measured after it. xUnit creates a new instance, and so a
 * new match, for each test case.
 */
using Velmora.Client.Match;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class LookComponentTests : IDisposable
{
    readonly TestMatch match = new();

    public void Dispose() => match.Dispose();

    /// <summary>
    /// Without an owner the shot belongs to match.Me. The parameter is nullable so that this
    /// differs from passing an empty EntityRef.
    /// </summary>
    PooledEntityView Fire(string prototype, FpVec2 direction = default, FpVec2 goal = default,
        EntityRef target = default, EntityRef? owner = null)
    {
        var shot = new SkillObject
            { Owner = owner ?? match.Me, Direction = direction, SkillPosition = goal, Target = target };
        var entity = shot.Spawn(match.Frame, new(AssetId.Of("heroes/" + prototype)));
        match.Run(.05f);
        return (PooledEntityView)match.View(entity);
    }

    /// <summary>
    /// Fires a shot whose view also has this component. The view has been used for another shot before, as most views
    /// have.
    /// </summary>
    PooledEntityView FireWith(LookComponent component, FpVec2 direction = default, EntityRef target = default)
    {
        var view = Fire("dianmao/skill_1", new(1, 0));
        view.Attach(component);
        // The component is attached while the first shot exists. Destroying that shot and waiting
        // a second frees the view, and Assert.Same proves that the second shot got the same view,
        // without which the component wouldn't be tested at all.
        match.Frame.Destroy(view.Entity);
        match.Run(1);
        Assert.Same(view, Fire("dianmao/skill_1", direction, target: target));
        return view;
    }

    /// <summary>
    /// Pieces of a trail are visible views without an entity, so the shot that leaves them isn't
    /// counted.
    /// </summary>
    PooledEntityView[] GetTrail(string look) =>
        [.. match.Scene.World.Children.OfType<PooledEntityView>()
            .Where(v => v.Visible && v.Entity.IsNone && v.ClipPlayer!.Puppet.Name == "fx/" + look)];

    [Fact]
    public void Effect_drawings_only_use_known_components()
    {
        var looks = Directory.EnumerateFiles(DataPath.Combine(""), "*.json", SearchOption.AllDirectories)
            .Where(file => Path.GetFileName(Path.GetDirectoryName(file)) == "fx")
            .Select(file => match.App.PuppetFiles.Get("fx/" + Path.GetFileNameWithoutExtension(file))).ToArray();
        // A component in a drawing for which CreateFor yields nothing makes the two counts differ.
        Assert.All(looks, puppet => Assert.Equal(puppet.Components.Count, LookComponent.CreateFor(puppet).Count()));
        Assert.Contains(looks.SelectMany(LookComponent.CreateFor),
            component => component is ItemTrail { trailPrototype: "smoke_puff", interval: .05f });
    }

    [Fact]
    public void Lobbed_shell_leaves_smoke_and_lands_at_its_target()
    {
        var shell = Fire("baozhu/skill_1", new(1, 0), new(6, 0));
        match.Run(.4f);
        Assert.True(shell.Height > 1);
        var trail = GetTrail("smoke_puff");
        Assert.InRange(trail.Length, 4, 9);
        Assert.All(trail, piece => Assert.True(piece.Ground.X < shell.Ground.X));
        match.Run(.45f);
        Assert.InRange(shell.Height, 0, 1.7f);
        match.Run(2);
        Assert.Empty(GetTrail("smoke_puff"));
    }

    [Fact]
    public void Dense_trail_has_a_piece_in_every_frame_at_low_frame_rates()
    {
        // The interval of .02 s is shorter than a frame of .05 s, yet only one piece is expected
        // per frame: four frames add 4, not .2 / .02 = 10. The exact sum also requires that no
        // earlier piece vanishes meanwhile.
        FireWith(new ItemTrail { trailPrototype = "smoke_puff", interval = .02f, startInterval = .01f }, new(1, 0));
        match.App.Update(.05f);
        int before = GetTrail("smoke_puff").Length;
        for (int i = 0; i < 4; i++) match.App.Update(.05f);
        Assert.Equal(before + 4, GetTrail("smoke_puff").Length);
    }

    [Fact]
    public void Falling_object_comes_to_rest_on_the_ground()
    {
        var view = FireWith(new ItemFall { height = 7, power = -20 });
        // The bounds fit a fall of 20 units per second from 7: at most 6 after the .05 s of Fire,
        // at most 4 after .15 s, and the ground by .35 s. Exactly 0 at the end means that the
        // object doesn't sink below it.
        Assert.InRange(view.Height, 4.5f, 6);
        match.Run(.1f);
        Assert.InRange(view.Height, 2.5f, 4);
        match.Run(.2f);
        Assert.Equal(0, view.Height);
    }

    [Fact]
    public void Private_effect_is_only_visible_to_its_owner()
    {
        var teamMate = match.Heroes.First(hero => hero != match.Me && match.Frame.Get<CharacterData>(hero).TeamID == 0);
        Assert.True(Fire("huamulan/ready", owner: match.Me).LookAlpha > 0);
        Assert.Equal(0, Fire("huamulan/ready", owner: teamMate).LookAlpha);
    }

    [Theory]
    [InlineData(HeightPosition.HealthBarUpper, .5f)]
    [InlineData(HeightPosition.HealthBarLower, -.4f)]
    public void Effect_can_float_above_or_below_the_health_bar_of_its_target(HeightPosition position, float offset)
    {
        var view = FireWith(new ItemHeight { heightPosition = position }, target: match.Me);
        // BarTop is divided by the world's unit to compare it with Height. The last argument is
        // the tolerance.
        Assert.Equal(match.View(match.Me).BarTop / view.World.Unit + offset, view.Height, .01f);
    }

    [Fact]
    public void Effect_plays_its_clips_in_order_until_its_object_disappears()
    {
        var view = FireWith(new ItemSwitchAnimation { animNames = ["loop", "in"], animTimes = [.3f, .3f] });
        Assert.Equal("loop", view.ClipPlayer!.ClipName);
        // This is .32 s after the shot, just past the .3 s of the first clip. The second would
        // last until .6 s, so "out" at .42 s must come from the destroyed entity and not from the
        // clip times.
        match.Run(.27f);
        Assert.Equal("in", view.ClipPlayer.ClipName);
        match.Frame.Destroy(view.Entity);
        match.Run(.1f);
        Assert.Equal("out", view.ClipPlayer.ClipName);

        var hook = Fire("diaosou/skill_1", new(1, 0));
        match.RaiseEvent(new EventSwitchImage { Owner = hook.Entity });
        match.Run(.05f);
        Assert.Equal("caught", hook.ClipPlayer!.ClipName);
    }

    [Fact]
    public void Effect_is_mirrored_when_its_skill_or_hero_goes_left()
    {
        var view = FireWith(new ItemSyncDirectionX(), new(-1, 0));
        Assert.Equal(-1, view.Stretch.X);
        match.Frame.Destroy(view.Entity);
        // The wait lets the view be used again. If the next shot gets it, a leftover stretch of -1
        // would show here.
        match.Run(1);
        Assert.Equal(1, Fire("dianmao/skill_1", new(1, 1)).Stretch.X);

        // The wind of a fast hero blows behind it.
        var wind = PooledEntityViewUpdater.Instance!.ShowEffect("speed", match.View(match.Me));
        foreach (bool isRight in (bool[])[true, false])
        {
            match.Frame.Get<KCC>(match.Me).FaceRight = isRight;
            match.Run(.1f);
            Assert.Equal(isRight ? 1 : -1, wind.Stretch.X);
        }
    }

    [Fact]
    public void Shield_effect_disappears_when_the_shield_breaks()
    {
        var ring = Fire("jieling/skill_2", target: match.Me);
        match.Run(.2f);
        Assert.Equal(1, ring.ClipPlayer!.Alpha);
        // Only the shield is set to 0. The entity must still exist afterwards, which shows that
        // the effect faded because of the shield and not because its object was gone.
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Shield.Value = 0;
        match.Run(.3f);
        Assert.Equal((true, 0f), (match.Frame.Exists(ring.Entity), ring.ClipPlayer.Alpha));
    }

    [Fact]
    public void Explosion_only_shakes_the_screen_of_players_whose_heroes_it_reaches()
    {
        // MeasureShake takes the current centre as its resting point, so a camera that is still
        // moving would be measured as shaking.
        match.Run(3);
        float shakeNearby = MeasureShake(match.Frame.Get<Transform2D>(match.Me).Position);
        Assert.True(shakeNearby > .02f);
        float shakeFarAway = MeasureShake(new(20, 5));
        Assert.Equal(0, shakeFarAway, .005f);

        float MeasureShake(FpVec2 position)
        {
            var explosion = new SkillObject { Owner = match.Opponent, Position = position, HasFeedback = true };
            var entity = explosion.Spawn(match.Frame, new(AssetId.Of("heroes/baozhu/boom")));
            match.RaiseEvent(new EventPlayMMFeedback { Item = entity });
            float maxOffset = 0, restingY = match.Scene.World.Center.Y;
            // These 15 frames last .25 s. The largest offset among them is returned, and the
            // camera must be back at rest by their end.
            for (int i = 0; i < 15; i++)
            {
                match.Run(1 / 60f);
                maxOffset = Math.Max(maxOffset, Math.Abs(match.Scene.World.Center.Y - restingY));
            }
            Assert.Equal(restingY, match.Scene.World.Center.Y, .01f);
            return maxOffset;
        }
    }

    [Fact]
    public void Hero_speaks_when_its_skill_object_appears()
    {
        match.LoadSound("heroes/dianmao/kill");
        FireWith(new ItemPlayVoiceover { clips = ["heroes/dianmao/kill"] });
        match.Run(.1f);
        Assert.Contains(match.TakeTrace("sound"), line => line.Contains("heroes/dianmao/kill"));
    }

    [Fact]
    public void Fishing_line_is_pulled_in_from_its_newest_piece()
    {
        var hook = Fire("diaosou/skill_1", new(1, 0));
        match.Run(.45f);
        var line = GetTrail("fishing_line").OrderBy(piece => piece.Ground.X).ToArray();
        Assert.InRange(line.Length, 8, 12);
        for (int i = 1; i < line.Length; i++) Assert.InRange(line[i].Ground.X - line[i - 1].Ground.X, .2f, 1.2f);
        match.Run(.35f);
        var remainingLine = GetTrail("fishing_line").OrderBy(piece => piece.Ground.X).ToArray();
        Assert.InRange(remainingLine.Length, 2, line.Length - 2);
        // The hook flies to the right, so sorting by X puts the oldest pieces first. What remains
        // must equal the start of the earlier array: of 10 pieces, 2 to 8 may be left, and they
        // are the ones with the smallest X.
        Assert.Equal(line[..remainingLine.Length], remainingLine);
        match.Run(.5f);
        Assert.Empty(GetTrail("fishing_line"));
        Assert.False(match.Frame.Exists(hook.Entity));
    }

    [Fact]
    public void Effect_can_be_followed_by_another_effect_or_end_early()
    {
        var view = FireWith(new EffectOnDestroy { effect = "smoke_puff" });
        view.Attach(new ScaleWithCollider { Factor = 2 });
        match.Run(.1f);
        Assert.Equal(match.Frame.Get<PhysicsCollider2D>(view.Entity).Radius.ToFloat() * 2, view.LookScale, .001f);
        Assert.Empty(GetTrail("smoke_puff"));
        match.Frame.Destroy(view.Entity);
        match.Run(.1f);
        Assert.Equal(view.Ground, Assert.Single(GetTrail("smoke_puff")).Ground);

        var shortEffect = Fire("huamulan/skill_3");
        // The timeout has to count from the next use of the view: the reused effect is still
        // opaque after .25 s and gone after .45 s, although its entity hasn't been destroyed.
        shortEffect.Attach(new Destroy { Timeout = .3f });
        match.Frame.Destroy(shortEffect.Entity);
        match.Run(1);
        Assert.Same(shortEffect, Fire("huamulan/skill_3"));
        match.Run(.2f);
        Assert.Equal(1, shortEffect.ClipPlayer!.Alpha);
        match.Run(.2f);
        Assert.Equal(0, shortEffect.ClipPlayer.Alpha);
    }
}
