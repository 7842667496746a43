using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Tests.Match;

public sealed class OverlayTests : IDisposable
{
    readonly TestMatch match = new();

    public void Dispose() => match.Dispose();

    void Hurt(EntityRef target, Fp amount, EffectFlags flags = 0, DamageType type = DamageType.Magic) =>
        match.Tell(new EventChangesHealth { Target = target, Owner = match.Me, Amount = amount, Flags = flags, DamageType = type });

    [Fact]
    public void Beats_of_one_effect_become_one_number()
    {
        for (int i = 0; i < 3; i++)
        {
            Hurt(match.Me, -10, EffectFlags.Continuous);
            match.Run(.1f);
        }
        Assert.Empty(match.Told("number"));
        match.Run(.4f);
        Assert.Equal(["MagicDamage -30"], match.Told("number"));
        Hurt(match.Me, (Fp)(-0.6));
        Hurt(match.Me, 50);
        Hurt(match.Me, -70, type: DamageType.Physical);
        match.Run(.1f);
        Assert.Equal(["Health 50", "PhysicalDamage -70"], match.Told("number"));
    }

    [Fact]
    public void A_bar_runs_to_the_health_that_is_left_and_makes_room_for_a_shield()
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
