using Velmora.Client.Match;
using Velmora.Running;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class OverlayTests : IDisposable
{
    TestMatch match = new();

    public void Dispose() => match.Dispose();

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
        Assert.Empty(match.TakeTrace("number"));
        match.Run(.4f);
        Assert.Equal(["MagicDamage -30"], match.TakeTrace("number"));
        Hurt(match.Opponent, (Fp)(-0.6));
        Hurt(match.Opponent, 50);
        Hurt(match.Opponent, -70, type: DamageType.Physical);
        match.Run(.1f);
        Hurt(match.Opponent, -30, type: DamageType.Physical);                 // two quick hits are combined, too
        match.Run(.1f);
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
            Assert.Equal(2, numbers.Count);
            Assert.All(numbers, n => Assert.InRange(n.Bounds.Middle.Y - bar.Bottom, 12, 150));
        }
    }

    [Fact]
    public void Local_hero_damage_adds_up_and_low_health_reddens_the_screen()
    {
        var plate = match.Scene.Root.Find<Widget>("taken");
        var edge = match.Scene.Root.Find("danger");
        ref var health = ref match.Frame.Get<CharacterData>(match.Me).BaseStats.Health;
        Hurt(match.Me, -70);
        match.Run(.2f);
        Hurt(match.Me, -30);
        match.Run(.2f);
        Assert.Equal((true, "-100"), (plate.Visible, plate.Text));
        Assert.False(edge.Visible);
        Assert.Empty(match.TakeTrace("number"));
        health.Value = health.MaxValue / 10;
        match.Run(2);
        Assert.Equal((false, true), (plate.Visible, edge.Visible));
        health.Value = health.MaxValue;
        match.Run(5);
        Assert.False(edge.Visible);
    }

    [Fact]
    public void Hero_state_runs_down_above_the_health_bar_and_fits_in_every_language()
    {
        match.Frame.Get<Transform2D>(match.Opponent).Position = new(-47, 5);
        foreach (var hero in (EntityRef[])[match.Me, match.Opponent])
        {
            ref var unit = ref match.Frame.Get<CharacterData>(hero);
            unit.PlayerState = PlayerState.SlowDown;
            unit.StateTime = 2;
            unit.Held.Whole = 2;
            match.Run(1);
            var bar = match.Component<CharacterUIMain>(hero).Bar!;
            var lasting = bar.Find("lasting");
            var left = bar.Find<Widget>("left");
            var what = bar.Find<Widget>("what");
            Assert.True(lasting.IsShown);
            Assert.InRange(left.Fill, .4f, .6f);
            Assert.InRange(lasting.Bounds.Right, bar.Bounds.X, bar.Bounds.Right + 1);
            foreach (string language in TextTable.Languages)
            {
                match.App.Texts.Language = language;
                foreach (string state in Enum.GetNames<PlayerState>().Skip(1).Append("Recall"))
                {
                    what.Text = MenuManager.Localization(state);
                    Assert.True(what.FitsText(), $"{what.Text} is wider than its bar");
                }
            }
            match.Run(1.5f);
            Assert.Equal((false, false), (lasting.IsShown, bar.Find<Widget>("State").Text == ""));
        }
    }

    [Fact]
    public void Health_bars_in_a_crowd_stay_readable_and_mark_the_attacker()
    {
        var own = match.Frame.Get<Transform2D>(match.Me).Position;
        foreach (var hero in match.Heroes.Where(h => h != match.Me))
        {
            match.Frame.Get<Transform2D>(hero).Position =
                own + new FpVec2((Fp)0.75 * (match.Heroes.IndexOf(hero) - 3), 0);
            match.Frame.Get<CharacterData>(hero).ForceTeleport();
        }
        match.Run(1);
        match.RaiseEvent(new EventChangesHealth
            { Target = match.Me, Owner = match.Opponent, Amount = -100, DamageType = DamageType.Physical });
        match.Run(.5f);
        var bars = match.Heroes.ConvertAll(h => (Hero: h, Place: match.Component<CharacterUIMain>(h).Seen));
        foreach (var (hero, place) in bars)
        {
            Assert.DoesNotContain(bars,
                other => other.Hero != hero && !other.Place.Shrink(2, 2, 2, 2).Intersect(place).IsEmpty);
            Assert.InRange(match.View(hero).BarRoom.Length(), 0, hero == match.Me ? 0 : 75);             // half a bar
            foreach (var face in match.Heroes.ConvertAll(other => ((CharacterEntityView)match.View(other)).Face))
            {
                var covered = face.Intersect(place);
                if (hero != match.Me && !covered.IsEmpty) Assert.InRange(covered.Height, 0, face.Height / 3);
            }
            var mark = match.Component<CharacterUIMain>(hero).Bar!.FindOrNull("strikes");
            Assert.Equal(hero == match.Opponent, mark is { Visible: true });
        }
        match.Run(1);
        Assert.False(match.Component<CharacterUIMain>(match.Opponent).Bar!.Find("strikes").Visible);
    }

    [Fact]
    public void Health_bars_never_overlap_while_heroes_walk_past_each_other()
    {
        var own = match.Frame.Get<Transform2D>(match.Me).Position;
        EntityRef[] others = [.. match.Heroes.Where(h => h != match.Me)];
        for (int frame = 0; frame < 240; frame++)
        {
            for (int i = 0; i < others.Length; i++)
            {
                float distance = (frame / 240f * 12 - 6) * (i % 2 == 0 ? 1 : -1) + i * .4f;
                match.Frame.Get<Transform2D>(others[i]).Position =
                    own + new FpVec2((Fp)(double)distance, (Fp)0.4 * (i - 2));
            }
            match.Run(1 / 60f);
            var bars = match.Heroes.ConvertAll(hero => match.Component<CharacterUIMain>(hero))
                .FindAll(static over => over.Bar is { IsShown: true, Alpha: > 0 })
                .ConvertAll(static over => over.Seen);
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
        var at = match.Scene.World.ToGround(new(map.Middle.X, map.Bottom + 110));
        match.Frame.Get<Transform2D>(match.Opponent).Position = new((Fp)(double)at.X, (Fp)(double)at.Y);
        match.Frame.Get<CharacterData>(match.Opponent).ForceTeleport();
        match.Run(1);
        var bar = match.Component<CharacterUIMain>(match.Opponent).Bar!.Bounds;
        Assert.True(bar.Intersect(map).IsEmpty && bar.Intersect(opponent.Face).IsEmpty, $"{bar} {map} {opponent.Face}");
        Assert.InRange(Vector2.Distance(bar.Middle, opponent.Face.Middle), 0, 200);
    }

    [Fact]
    public void Heroes_in_a_bush_show_their_heads_only_when_opponents_meet_there()
    {
        var bushes = new List<FpVec2>();
        foreach (var bush in match.Frame.With<Sim.Grass, Transform2D>())
            bushes.Add(match.Frame.Get<Transform2D>(bush).Position);
        var leaves = bushes.MinBy(bush => (bush - match.Frame.Get<Transform2D>(match.Me).Position).SqrLength);
        foreach (bool meet in (bool[])[false, true, false])
        {
            foreach (var hero in (EntityRef[])[match.Me, match.Opponent])
            {
                match.Frame.Get<Transform2D>(hero).Position =
                    leaves + new FpVec2(meet || hero == match.Me ? 0 : 20, 0);
                match.Frame.Get<CharacterData>(hero).ForceTeleport();
            }
            match.Run(2);
            Assert.Equal(meet ? 1f : 0, match.View(match.Me).HeadAlpha);
            Assert.True(match.View(match.Me).ClipPlayer!.Alpha < 1);
            Assert.Equal(meet ? 1f : 0, match.View(match.Opponent).HeadAlpha);
        }
    }

    [Fact]
    public void Hero_that_has_grown_is_drawn_farther_away_from_others()
    {
        match.Dispose();
        match = new("shidun");
        float small = DistanceWith(health: 1500);
        float large = DistanceWith(health: 6000);
        Assert.InRange(small, .5f, large - .2f);

        float DistanceWith(Fp health)
        {
            match.Frame.Get<CharacterData>(match.Me).BaseStats.Health = new() { MaxValue = health, Value = health };
            var own = match.Frame.Get<Transform2D>(match.Me).Position;
            match.Frame.Get<Transform2D>(match.Opponent).Position = own + new FpVec2(1, 0);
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
        foreach (Fp away in (Fp[])[0, 6, 0])
        {
            for (int i = 0; i < 10; i++)
            {
                ref var unit = ref match.Frame.Get<CharacterData>(minion);
                unit.BaseStats.Health.Value = unit.BaseStats.Health.MaxValue / 2;
                var place = match.Frame.Get<Transform2D>(minion).Position;
                match.Frame.Get<Transform2D>(match.Me).Position = place + new FpVec2(away, (Fp)(-0.5));
                match.Frame.Get<CharacterData>(match.Me).ForceTeleport();
                match.Run(.1f);
            }
            Assert.True(bar.IsShown);
            Assert.Equal(away != 0, bar.Bounds.Intersect(hero.Face).IsEmpty);
            Assert.Equal(away == 0 ? 0 : 1, bar.Alpha);
        }

        EntityRef FindMinion()
        {
            foreach (var unit in match.Frame.With<CharacterData>())
                if (match.Frame.Get<CharacterData>(unit).Type == UnitType.Minion) return unit;
            return default;
        }
    }

    [Fact]
    public void Hit_reaction_starts_at_once_and_is_stronger_for_harder_hits()
    {
        var view = match.View(match.Opponent);
        var max = match.Frame.Get<CharacterData>(match.Opponent).BaseStats.Health.MaxValue;
        float light = Strike((Fp)0.01);
        float hard = Strike((Fp)0.08);
        Assert.InRange(light, .2f, hard - .2f);

        float Strike(Fp share)
        {
            match.Run(1);
            Assert.Equal((0f, null), (view.HitStrength, view.ClipPlayer!.Face));
            Hurt(match.Opponent, -max * share);
            match.Run(2 / 60f);
            Assert.Equal("face_hurt", view.ClipPlayer.Face);
            Assert.True(view.Flash > 0);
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
