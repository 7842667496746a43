/*
 * Checks what is drawn over the heroes in a running match: damage numbers, health bars, state
 * timers, hit reactions and the red screen frame. The tests write positions and health straight
 * into the simulation frame or raise a health event, let the match run for a while, and then read
 * widgets, views or the "number" trace. Without a call to Run between the change and the check,
 * the display has had no time to follow. Time is given in seconds, so the lengths of the runs are
 * part of what is tested.
 */
using Velmora.Client.Match;
using Velmora.Running;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class OverlayTests : IDisposable
{
    /// <summary>
    /// Not readonly, because some tests dispose of this match and put one with another hero in its
    /// place. Dispose then ends the replacement.
    /// </summary>
    TestMatch match = new();

    public void Dispose() => match.Dispose();

    /// <summary>
    /// A negative amount is damage and a positive one is healing: -10 is traced as "MagicDamage
    /// -10" if it stands alone, and 50 as "Health 50". The local hero is the owner in each case,
    /// even when it is also the target.
    /// </summary>
    void Hurt(EntityRef target, Fp amount, EffectFlags flags = 0, DamageType type = DamageType.Magic) =>
        match.RaiseEvent(new EventChangesHealth
            { Target = target, Owner = match.Me, Amount = amount, Flags = flags, DamageType = type });

    [Fact]
    public void Damage_numbers_combine_continuous_and_quick_damage()
    {
        match.Frame.Get<Transform2D>(match.Opponent).Position = new(-48, 5);
        match.Run(.1f);
        for (int i = 0; i < 3; i++)
        {
            Hurt(match.Opponent, -10, EffectFlags.Continuous);
            match.Run(.1f);
        }
        // After .3 seconds of continuous damage, nothing has been shown yet. The sum, 3 * -10 =
        // -30, must come as a single number once the hits have stopped.
        Assert.Empty(match.TakeTrace("number"));
        match.Run(.4f);
        Assert.Equal(["MagicDamage -30"], match.TakeTrace("number"));
        // This hit is below one point and must leave no number of its own, so the list below has
        // no entry for it.
        Hurt(match.Opponent, (Fp)(-0.6));
        Hurt(match.Opponent, 50);
        Hurt(match.Opponent, -70, type: DamageType.Physical);
        match.Run(.1f);
        Hurt(match.Opponent, -30, type: DamageType.Physical);                 // two quick hits are combined, too
        match.Run(.1f);
        // The second physical hit comes .1 seconds after the first and raises its number from -70
        // to -100. Both values are traced, while healing keeps a number of its own.
        Assert.Equal(["Health 50", "PhysicalDamage -70", "PhysicalDamage -100"], match.TakeTrace("number"));
    }

    [Fact]
    public void Damage_numbers_stay_readable_below_the_health_bar_until_they_fade()
    {
        match.Frame.Get<Transform2D>(match.Opponent).Position = new(-48, 5);
        match.Run(.1f);
        Hurt(match.Opponent, -70);
        Hurt(match.Opponent, -30, type: DamageType.Physical);
        for (int i = 0; i < 40; i++)
        {
            match.Run(1 / 60f);
            var bar = match.Component<CharacterUIMain>(match.Opponent).Bar!.Bounds;
            var numbers = match.Scene.Root.FindAll<Widget>("floatingTextPrefab").FindAll(static n => n.IsShown);
            // Both numbers must stay on screen in each of the 40 frames, which is about .67
            // seconds. Y grows downwards, so a positive difference to the bottom of the bar means
            // that the number is below it.
            Assert.Equal(2, numbers.Count);
            Assert.All(numbers, n => Assert.InRange(n.Bounds.Middle.Y - bar.Bottom, 12, 150));
        }
    }

    [Fact]
    public void Local_hero_damage_adds_up_and_low_health_reddens_the_screen()
    {
        var damageText = match.Scene.Root.Find<Widget>("taken");
        var redFrame = match.Scene.Root.Find("danger");
        // A reference into the frame, so the assignments below change the health that the
        // simulation and the screen read.
        ref var health = ref match.Frame.Get<CharacterData>(match.Me).BaseStats.Health;
        Hurt(match.Me, -70);
        match.Run(.2f);
        Hurt(match.Me, -30);
        match.Run(.2f);
        Assert.Equal((true, "-100"), (damageText.Visible, damageText.Text));
        Assert.False(redFrame.Visible);
        // Damage to the local hero goes into the running total, -70 - 30 = -100, and makes no
        // floating number.
        Assert.Empty(match.TakeTrace("number"));
        // A tenth of the health is low enough for the red frame. The two seconds that follow are
        // also long enough for the damage total to disappear.
        health.Value = health.MaxValue / 10;
        match.Run(2);
        Assert.Equal((false, true), (damageText.Visible, redFrame.Visible));
        health.Value = health.MaxValue;
        match.Run(5);
        Assert.False(redFrame.Visible);
    }

    [Fact]
    public void Hero_state_and_its_remaining_time_are_shown_above_the_health_bar_in_every_language()
    {
        match.Frame.Get<Transform2D>(match.Opponent).Position = new(-47, 5);
        foreach (var hero in (EntityRef[])[match.Me, match.Opponent])
        {
            ref var unit = ref match.Frame.Get<CharacterData>(hero);
            unit.PlayerState = PlayerState.SlowDown;
            // Two of two seconds are left at first. After the run of one second, half of the time
            // is left, so the bar must be filled to about .5.
            unit.StateTime = 2;
            unit.ControlTimes.FullDuration = 2;
            match.Run(1);
            var bar = match.Component<CharacterUIMain>(hero).Bar!;
            var stateTimer = bar.Find("lasting");
            var timeBar = bar.Find<Widget>("left");
            var stateLabel = bar.Find<Widget>("what");
            Assert.True(stateTimer.IsShown);
            Assert.InRange(timeBar.Fill, .4f, .6f);
            Assert.InRange(stateTimer.Bounds.Right, bar.Bounds.X, bar.Bounds.Right + 1);
            foreach (string language in TextTable.Languages)
            {
                match.App.Texts.Language = language;
                // The first state is skipped, and "Recall" is added by hand because it has to fit
                // into the same label. The language is set before the texts are looked up, so each
                // text is measured in that language.
                foreach (string state in Enum.GetNames<PlayerState>().Skip(1).Append("Recall"))
                {
                    stateLabel.Text = MenuManager.Localization(state);
                    Assert.True(stateLabel.FitsText(), $"{stateLabel.Text} is wider than its bar");
                }
            }
            // Now 2.5 seconds have passed, more than the state lasts. The timer must be gone, and
            // the "State" text must not be empty.
            match.Run(1.5f);
            Assert.Equal((false, false), (stateTimer.IsShown, bar.Find<Widget>("State").Text == ""));
        }
    }

    [Fact]
    public void Health_bars_in_a_crowd_stay_readable_and_mark_the_attacker()
    {
        var ownPosition = match.Frame.Get<Transform2D>(match.Me).Position;
        foreach (var hero in match.Heroes.Where(h => h != match.Me))
        {
            // Puts the heroes in a row, .75 ground units apart, so close that their bars would
            // collide if they were not moved. The hero with index 1, for example, stands at .75 *
            // (1 - 3) = -1.5 from the local hero.
            match.Frame.Get<Transform2D>(hero).Position =
                ownPosition + new FpVec2((Fp)0.75 * (match.Heroes.IndexOf(hero) - 3), 0);
            match.Frame.Get<CharacterData>(hero).ForceTeleport();
        }
        match.Run(1);
        match.RaiseEvent(new EventChangesHealth
            { Target = match.Me, Owner = match.Opponent, Amount = -100, DamageType = DamageType.Physical });
        match.Run(.5f);
        var bars = match.Heroes.ConvertAll(h => (Hero: h, Place: match.Component<CharacterUIMain>(h).VisibleArea));
        foreach (var (hero, barBounds) in bars)
        {
            // Shrinking one of the two bars by 2 units on each side allows them to touch or
            // overlap slightly at the edges.
            Assert.DoesNotContain(bars,
                other => other.Hero != hero && !other.Place.Shrink(2, 2, 2, 2).Intersect(barBounds).IsEmpty);
            // The bar of the local hero must stay where it is, so the others have to make way for
            // it.
            Assert.InRange(match.View(hero).BarOffset.Length(), 0, hero == match.Me ? 0 : 75);             // half a bar
            foreach (var face in match.Heroes.ConvertAll(other => ((CharacterEntityView)match.View(other)).Face))
            {
                var coveredArea = face.Intersect(barBounds);
                // Bars of other heroes may cover up to a third of the height of a face. The bar of
                // the local hero is exempt, as it may not move.
                if (hero != match.Me && !coveredArea.IsEmpty) Assert.InRange(coveredArea.Height, 0, face.Height / 3);
            }
            var mark = match.Component<CharacterUIMain>(hero).Bar!.FindOrNull("strikes");
            Assert.Equal(hero == match.Opponent, mark is { Visible: true });
        }
        // The mark of the attacker has to vanish within 1.5 seconds of the hit.
        match.Run(1);
        Assert.False(match.Component<CharacterUIMain>(match.Opponent).Bar!.Find("strikes").Visible);
    }

    [Fact]
    public void Health_bars_never_overlap_while_heroes_walk_past_each_other()
    {
        var ownPosition = match.Frame.Get<Transform2D>(match.Me).Position;
        EntityRef[] otherHeroes = [.. match.Heroes.Where(h => h != match.Me)];
        for (int frame = 0; frame < 240; frame++)
        {
            for (int i = 0; i < otherHeroes.Length; i++)
            {
                // Even and odd heroes walk in opposite directions. Hero 0 goes from -6 to nearly 6
                // in four seconds, and hero 1 from 6.4 to about -5.6, so they pass each other near
                // the local hero.
                float distance = (frame / 240f * 12 - 6) * (i % 2 == 0 ? 1 : -1) + i * .4f;
                match.Frame.Get<Transform2D>(otherHeroes[i]).Position =
                    ownPosition + new FpVec2((Fp)(double)distance, (Fp)0.4 * (i - 2));
            }
            match.Run(1 / 60f);
            var bars = match.Heroes.ConvertAll(hero => match.Component<CharacterUIMain>(hero))
                .FindAll(static overlay => overlay.Bar is { IsShown: true, Alpha: > 0 })
                .ConvertAll(static overlay => overlay.VisibleArea);
            for (int i = 0; i < bars.Count; i++)
                for (int k = 0; k < i; k++)
                    Assert.True(bars[i].Shrink(1, 1, 1, 1).Intersect(bars[k]).IsEmpty,
                        $"frame {frame}: {bars[i]} on {bars[k]}");
        }
    }

    [Fact]
    public void Health_bar_at_the_upper_edge_stays_clear_of_the_minimap()
    {
        match.Scene.Root.Find("minimap").Visible = true;
        var map = match.Scene.Root.Find("minimap").Bounds;
        var opponent = (CharacterEntityView)match.View(match.Opponent);
        // Works back from the screen to the ground: the opponent is placed where it appears 110
        // units below the minimap, so its bar would normally reach towards the map.
        var position = match.Scene.World.ToGround(new(map.Middle.X, map.Bottom + 110));
        match.Frame.Get<Transform2D>(match.Opponent).Position = new((Fp)(double)position.X, (Fp)(double)position.Y);
        match.Frame.Get<CharacterData>(match.Opponent).ForceTeleport();
        match.Run(1);
        var bar = match.Component<CharacterUIMain>(match.Opponent).Bar!.Bounds;
        Assert.True(bar.Intersect(map).IsEmpty && bar.Intersect(opponent.Face).IsEmpty, $"{bar} {map} {opponent.Face}");
        // Keeps the bar from escaping the map by moving so far that it no longer seems to belong
        // to the hero.
        Assert.InRange(Vector2.Distance(bar.Middle, opponent.Face.Middle), 0, 200);
    }

    [Fact]
    public void Heroes_in_a_bush_show_their_heads_only_when_opponents_meet_there()
    {
        var bushes = new List<FpVec2>();
        foreach (var bush in match.Frame.With<Sim.Grass, Transform2D>())
            bushes.Add(match.Frame.Get<Transform2D>(bush).Position);
        var nearestBush = bushes.MinBy(bush => (bush - match.Frame.Get<Transform2D>(match.Me).Position).SqrLength);
        // The third round repeats the first, so it also checks that the heads disappear again
        // after the opponent has left.
        foreach (bool isOpponentThere in (bool[])[false, true, false])
        {
            foreach (var hero in (EntityRef[])[match.Me, match.Opponent])
            {
                // The local hero stands in the bush in each round. The opponent joins it there or
                // stands 20 units beside it.
                match.Frame.Get<Transform2D>(hero).Position =
                    nearestBush + new FpVec2(isOpponentThere || hero == match.Me ? 0 : 20, 0);
                match.Frame.Get<CharacterData>(hero).ForceTeleport();
            }
            match.Run(2);
            Assert.Equal(isOpponentThere ? 1f : 0, match.View(match.Me).HeadAlpha);
            Assert.True(match.View(match.Me).ClipPlayer!.Alpha < 1);
            Assert.Equal(isOpponentThere ? 1f : 0, match.View(match.Opponent).HeadAlpha);
        }
    }

    [Fact]
    public void Hero_that_has_grown_is_drawn_farther_away_from_others()
    {
        // The first match is ended before another one starts. Dispose of this class ends the
        // second.
        match.Dispose();
        match = new("shidun");
        float smallDistance = GetDistance(health: 1500);
        float largeDistance = GetDistance(health: 6000);
        // Checks two things at once: the small hero keeps at least .5 from the opponent, and the
        // large one stands at least .2 farther away than that.
        Assert.InRange(smallDistance, .5f, largeDistance - .2f);

        float GetDistance(Fp health)
        {
            match.Frame.Get<CharacterData>(match.Me).BaseStats.Health = new() { MaxValue = health, Value = health };
            var ownPosition = match.Frame.Get<Transform2D>(match.Me).Position;
            // The simulated distance is 1 in both measurements. The difference comes from the
            // views, whose ground positions are compared below.
            match.Frame.Get<Transform2D>(match.Opponent).Position = ownPosition + new FpVec2(1, 0);
            match.Frame.Get<CharacterData>(match.Opponent).ForceTeleport();
            match.Run(2);
            return Vector2.Distance(match.View(match.Me).Ground, match.View(match.Opponent).Ground);
        }
    }

    [Fact]
    public void Minion_health_bar_disappears_while_it_would_cross_a_heros_face()
    {
        match.Dispose();
        match = new("shidun");
        // Heroes grow with their health. At this size, minions reach up to the chin of the hero.
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue = 9000;
        match.RunUntil(() => !FindMinion().IsNone);
        var minion = FindMinion();
        var (hero, bar) = ((CharacterEntityView)match.View(match.Me), match.Component<CharacterUIMain>(minion).Bar!);
        // The hero stands at the minion, then 6 units away, then at the minion again, so the bar
        // has to fade out, return and fade out once more.
        foreach (Fp distance in (Fp[])[0, 6, 0])
        {
            // Short steps, because the minion may walk or lose health meanwhile. Each step puts
            // the hero back at the same distance and the minion back to half its health.
            for (int i = 0; i < 10; i++)
            {
                ref var unit = ref match.Frame.Get<CharacterData>(minion);
                unit.BaseStats.Health.Value = unit.BaseStats.Health.MaxValue / 2;
                var position = match.Frame.Get<Transform2D>(minion).Position;
                match.Frame.Get<Transform2D>(match.Me).Position = position + new FpVec2(distance, (Fp)(-0.5));
                match.Frame.Get<CharacterData>(match.Me).ForceTeleport();
                match.Run(.1f);
            }
            // The bar hides by its alpha alone. It stays shown, so its bounds can still be
            // compared with the face.
            Assert.True(bar.IsShown);
            Assert.Equal(distance != 0, bar.Bounds.Intersect(hero.Face).IsEmpty);
            Assert.Equal(distance == 0 ? 0 : 1, bar.Alpha);
        }

        EntityRef FindMinion()
        {
            foreach (var unit in match.Frame.With<CharacterData>())
                if (match.Frame.Get<CharacterData>(unit).Type == UnitType.Minion) return unit;
            // The default reference counts as none, which keeps RunUntil waiting until a minion
            // has appeared.
            return default;
        }
    }

    [Fact]
    public void Hit_reaction_starts_at_once_and_is_stronger_for_harder_hits()
    {
        var view = match.View(match.Opponent);
        var maxHealth = match.Frame.Get<CharacterData>(match.Opponent).BaseStats.Health.MaxValue;
        float lightHit = MeasureReaction((Fp)0.01);
        float hardHit = MeasureReaction((Fp)0.08);
        Assert.InRange(lightHit, .2f, hardHit - .2f);

        float MeasureReaction(Fp share)
        {
            // Gives the reaction to the previous hit time to end. Otherwise, the second
            // measurement would include the rest of the first.
            match.Run(1);
            Assert.Equal((0f, null), (view.HitStrength, view.ClipPlayer!.Face));
            Hurt(match.Opponent, -maxHealth * share);
            // Two frames are all the time that the reaction has to become visible.
            match.Run(2 / 60f);
            Assert.Equal("face_hurt", view.ClipPlayer.Face);
            Assert.True(view.Flash > 0);
            // Taken before the next run, while the reaction is still going on. The sign is dropped
            // because only the strength is compared.
            float strength = Math.Abs(view.HitStrength);
            match.Run(.1f);
            Assert.Equal(0, view.Flash);                                     // the hero's own colours are visible again
            return strength;
        }
    }

    [Fact]
    public void Health_bar_shows_the_remaining_health_and_makes_room_for_a_shield()
    {
        var bar = match.Scene.Root.Find("HealthBarPrefab");
        ref var stats = ref match.Frame.Get<CharacterData>(match.Me).BaseStats;
        // Without this, the hero would heal during the next second and the bar would show more
        // than half.
        stats.HealthRegen.Value = 0;
        stats.Health.Value = stats.Health.MaxValue / 2;
        match.Run(1);
        Assert.Equal(.5f, bar.Find<Widget>("Health").Fill, .02f);
        Assert.False(bar.Find("Shield").Visible);
        stats.Health.Value = stats.Health.MaxValue;
        stats.Shield.Value = stats.Shield.MaxValue = stats.Health.MaxValue / 4;
        match.Run(.1f);
        Assert.Equal((true, 1f), (bar.Find("Shield").Visible, bar.Find<Widget>("Shield").Fill));
        Assert.Equal(.75f, bar.Find<Widget>("Health").Fill, .3f);
    }
}
